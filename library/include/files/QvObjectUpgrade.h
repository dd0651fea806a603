#pragma once

#include "files/QvFile.h"

#include <string>
#include <vector>

namespace QvSim {

class QvObject;

/// Brings files of earlier releases of this library up to date: reads them and writes them again under the same name.
/// Leaves out files in which only the content of plug-ins is older: that is upgraded at each load until the file is
/// saved. Holds nothing; never instantiated. Runs where objects may be saved, see QvObjectSerializer.
class QvObjectUpgrade
{
public:
    /// What is known of one file.
    struct ObjectFileInfo
    {
        std::string fileName;
        int fileType = QvPersistence::QvFile::eUnknown;
        // The release that wrote it.
        int majorVersion = 0;
        int minorVersion = 0;
        std::string marketingName;
        /// Why the file cannot be used or brought up to date. Empty when nothing is wrong.
        std::string errorMessage;
        /// A setup in the former format.
        bool isJSONSetup = false;
    };

    using Files = std::vector<ObjectFileInfo>;

    QvObjectUpgrade() = delete;

    /// Empty when this release reads files of that version, else the message that says why not.
    static std::string validateVersion(unsigned int major, unsigned int minor, std::string const& filename);

    /// The files on which the object depends, each once: its own, those of the definitions in it and those of the
    /// materials.
    static Files getFiles(QvObject* object);
    /// The same for the object in a file; the file itself when it holds none.
    static Files getFiles(std::string const& fileName);

    /// Answers what has become of each file that was not up to date. Files with an error are not changed.
    static Files upgradeFiles(Files const& files);
    static Files upgradeFiles(std::vector<std::string> const& fileNames);

    // All files on which the object depends.
    static Files upgradeObject(QvObject* object);
    static Files upgradeObject(std::string const& fileName);
};

} // namespace QvSim
