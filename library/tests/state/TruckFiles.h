/*
 * Writes a truck and a sign as object files into a temporary folder, so that tests can load them
 * or look at their bytes. The TruckFiles object owns the folder, so it has to live as long as the
 * files are used.
 */
#pragma once

#include "TemporaryFolder.h"
#include "extensions/RegisterType.h"
#include "files/QvObjectSerializer.h"
#include "objects/IMobile.h"
#include "objects/IObject.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <string>

/// A mechanism: pools accept no other type.
class Truck : public QvSim::IObject, public QvSim::IMobile
{
public:
    static inline QvSim::QvFactoryKey const kKey{
        QvSim::QvUuid("A1925E56-1A20-4056-A71F-0C9044E65102"), "Dynamics", "Mechanism", ""};

    explicit Truck(QvSim::QvObject* proxy)
        : IObject(proxy, 1)
        , IMobile(proxy)
    {
    }
};

/// An object that is no mechanism.
class Sign : public QvSim::IObject
{
public:
    static inline QvSim::QvFactoryKey const kKey{
        QvSim::QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7c01"), "Test", "Sign", ""};

    explicit Sign(QvSim::QvObject* proxy)
        : IObject(proxy, 1)
    {
    }
};

/// Object files to load.
class TruckFiles
{
public:
    TruckFiles()
    {
        save<Truck>("truck", "Truck");
        save<Sign>("sign", "Sign");
    }

    // Registers the type on first use, since an earlier instance may have done so already, then
    // creates an object by its key and saves it.
    template <class Type>
    void save(char const* file, char const* name) const
    {
        using QvSim::QvExtensionFactory;
        if (!QvExtensionFactory::isValid(Type::kKey)) {
            QvSim::registerType<QvSim::QvObject, Type>(Type::kKey);
        }
        Qv::QvSmartPtr<QvSim::QvExtension> const object = QvExtensionFactory::create(Type::kKey);
        object->setName(name);
        EXPECT_TRUE(QvSim::QvObjectSerializer(object->toObject()).save(path(file), 0));
    }

    std::string path(std::string const& name) const { return m_folder.directory().file(name).toNativePath(); }

    // Reads in binary mode, so line ends stay as they are. A file that cannot be opened gives an
    // empty string.
    static std::string read(std::string const& path)
    {
        std::ifstream stream(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(stream), {}};
    }

private:
    TemporaryFolder m_folder;

public:
    // Declared after m_folder, because path() needs the folder when these members are initialized.
    std::string const truck = path("truck");
    std::string const sign = path("sign");
};
