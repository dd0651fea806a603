/*
 * Makes a folder with a unique name below the system's temporary one and removes it in the
 * destructor. Tests put files into it with write(), which returns the file made.
 */
#pragma once

#include "QvPlatform/Directory.h"
#include "QvPlatform/Filesystem.h"

#include <cstdlib>
#include <fstream>
#include <stdexcept>

/// An empty folder that goes with all it holds when the test is over.
class TemporaryFolder
{
public:
    TemporaryFolder()
    {
        // mkdtemp() overwrites the six X in place, so it needs a writable string, which then holds
        // the real path.
        std::string path = QvPlatform::Directory(QvPlatform::Directory::kTemporary).toNativePath() + "platformXXXXXX";
        if (!::mkdtemp(path.data())) {
            throw std::runtime_error("no temporary folder");
        }
        m_directory = QvPlatform::Directory(path);
    }

    ~TemporaryFolder() { QvPlatform::Filesystem::remove(m_directory); }

    QvPlatform::Directory const& directory() const { return m_directory; }

    QvPlatform::File write(std::string const& name, std::string const& text = "")
    {
        QvPlatform::File const file = m_directory.file(name);
        // Creates the file's own folder first, so a name such as "first/Twice.qvp" works.
        QvPlatform::Filesystem::create(QvPlatform::Directory(file));
        // The stream is a temporary and closes at the end of this statement, so the text is in the
        // file before the caller gets it.
        std::ofstream(file.toNativePath()) << text;
        return file;
    }

private:
    QvPlatform::Directory m_directory;
};
