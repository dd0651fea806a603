#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvSmartPtr.h"

#include <functional>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

namespace QvSim {
class QvObject;
}

namespace QvPersistence {

class QvFile;

/// What all archives offer to the code that stores and loads objects: the path of the file, the object whose data it
/// is, and work to be done when the whole file is read. An archive serves one thread and one file body.
class QvArchive
{
public:
    /// Bits of the flags that decide about the form of a file. The file container passes them to the archive.
    enum Flags : unsigned int
    {
        eOneByteClassVersions = 0x10,
        eJson = 0x20,
        eXml = 0x40
    };

    QvArchive(QvArchive const&) = delete;
    QvArchive& operator=(QvArchive const&) = delete;
    virtual ~QvArchive() = 0;

    /// Runs the function when the innermost file in progress has been read or written completely. Without such a file
    /// the function never runs. See whenLoaded() for functions that work on a field.
    void addPostProcess(std::function<void()> function);

    /// The absolute path of the file whose body is read or written; file names inside are stored relative to it.
    std::string const& getCurrentPath() const { return m_currentPath; }

    void setCurrentPath(std::string const& path)
    {
        m_currentPath = path;
        m_convertedFilenames.clear();
    }

    /// File names that serializeFilename() has converted already, with the results.
    std::unordered_map<std::string, std::string>& getConvertedFilenames() { return m_convertedFilenames; }

    /// A copy that lives as long as the archive, see serializeCopy().
    template <class T>
    T const& keep(T const& value)
    {
        auto const copy = std::make_shared<T const>(value);
        m_kept.push_back(copy);
        return *copy;
    }

    unsigned int getFlags() const { return m_flags; }

    /// The object whose data is read or written, or null. Not owned.
    QvSim::QvObject* getCurrentObject() const { return m_currentObject; }

    void setCurrentObject(QvSim::QvObject* object) { m_currentObject = object; }

    /// The innermost file in progress, or null.
    QvFile* getCurrentFile() const { return m_fileStack.back().get(); }

protected:
    explicit QvArchive(unsigned int flags);

private:
    friend class FileStackHelper;

    std::string m_currentPath;
    unsigned int m_flags;
    QvSim::QvObject* m_currentObject = nullptr;
    // The null entry at the bottom stands for "no file".
    Qv::QvArray<Qv::QvSmartPtr<QvFile>> m_fileStack;
    std::unordered_map<std::string, std::string> m_convertedFilenames;
    std::vector<std::shared_ptr<void const>> m_kept;
};

} // namespace QvPersistence
