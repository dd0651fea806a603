#pragma once

/// Opens the one function that a plug-in must define. The plug-in manager calls it once, right after loading the file;
/// it registers the plug-in's types:
///
///     QV_PLUGIN_INITIALIZE()
///     {
///         QvSim::QvExtensionFactory::_registerType(...);
///     }
///
/// It does nothing else. To make an extension there, or to wait for another thread, can hang for ever: a type that
/// another thread is making may be waiting for this very plug-in. An exception that leaves it makes the load fail.
#define QV_PLUGIN_INITIALIZE() extern "C" __attribute__((visibility("default"))) void QvPluginInitialize()
