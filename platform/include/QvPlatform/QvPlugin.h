#pragma once

/// Opens the one function that a plug-in must define. The plug-in manager calls it once, right after loading the file;
/// it registers the plug-in's types:
///
///     QV_PLUGIN_INITIALIZE()
///     {
///         QvSim::QvExtensionFactory::_registerType(...);
///     }
///
/// An exception that leaves it makes the load fail. It should make no extensions: a type that another thread is using
/// may be waiting for this very plug-in.
#define QV_PLUGIN_INITIALIZE() extern "C" __attribute__((visibility("default"))) void QvPluginInitialize()
