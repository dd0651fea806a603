#pragma once

#include "JsonText.h"

#include "archives/Storable.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <sstream>
#include <string>

/// What a file holds of a value that is written as the member "v".
struct StoredForms
{
    std::string binary; // in hexadecimal digits, without the archive's header
    std::string xml;    // without prologue, line breaks and tabs
    std::string json;
};

template <class T>
StoredForms store(T const& value, std::string const& path = "")
{
    auto const write = [&](auto& archive) {
        archive.setCurrentPath(path);
        archive << boost::serialization::make_nvp("v", value);
    };
    StoredForms forms;
    std::ostringstream stream;
    {
        QvPersistence::BinaryOutArchive archive(
            stream, 0, QvPersistence::BinaryOutArchive::eNormal, boost::archive::no_header);
        write(archive);
    }
    for (unsigned char const byte : stream.str()) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02x", byte);
        forms.binary += digits;
    }
    stream.str("");
    {
        QvPersistence::XmlOutArchive archive(stream, 0, boost::archive::no_header);
        write(archive);
    }
    forms.xml = stream.str();
    std::erase_if(forms.xml, [](char c) { return c == '\n' || c == '\t'; });
    forms.json = toJson(write);
    return forms;
}

/// Writes with `write(archive)` and reads that with `read(archive)`: in binary and in XML.
template <class Write, class Read>
void throughBinaryAndXml(Write write, Read read)
{
    {
        SCOPED_TRACE("binary");
        std::stringstream stream;
        QvPersistence::BinaryOutArchive out(stream, 0);
        write(out);
        QvPersistence::BinaryInArchive in(stream, 0);
        read(in);
    }
    {
        SCOPED_TRACE("XML");
        std::stringstream stream;
        {
            QvPersistence::XmlOutArchive out(stream, 0, 0);
            write(out);
        }
        QvPersistence::XmlInArchive in(stream, 0, 0);
        read(in);
    }
}

/// The same in every form that files have: in JSON with pointers, too.
template <class Write, class Read>
void throughFiles(Write write, Read read)
{
    throughBinaryAndXml(write, read);
    SCOPED_TRACE("JSON");
    fromJson(toJson(write, JsonForm::eObjects), read, JsonForm::eObjects);
}

/// Writes the value and reads it back with binary, XML and both forms of JSON archives, each into a copy of `start`.
/// The path is that of the file that is written, the other one its path when it is read.
template <class T>
std::vector<T> storeAndRead(
    T const& value, T const& start, std::string const& path = "", std::string const& laterPath = "")
{
    std::vector<T> copies;
    auto const write = [&](auto& archive) {
        archive.setCurrentPath(path);
        archive << boost::serialization::make_nvp("v", value);
    };
    auto const read = [&](auto& archive) {
        archive.setCurrentPath(laterPath);
        archive >> boost::serialization::make_nvp("v", copies.emplace_back(start));
    };
    throughFiles(write, read);
    fromJson(toJson(write), read);
    return copies;
}
