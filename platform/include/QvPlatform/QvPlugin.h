#pragma once

/// Opens the one function that a plug-in must define. The plug-in manager calls it once, right after loading the file;
/// it registers the plug-in's types:
///
///     QV_PLUGIN_INITIALIZE()
///     {
///         QvSim::QvExtensionFactory::_registerType(...);
///     }
///
/// It does nothing else. A function that makes an extension, or waits for another thread, can hang for ever: that
/// thread may be making a type that waits for this very plug-in. An exception that leaves the function makes the load
/// fail.
#define QV_PLUGIN_INITIALIZE() extern "C" __attribute__((visibility("default"))) void QvPluginInitialize()
