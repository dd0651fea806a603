#pragma once

namespace QvPersistence {

class QvArchive;
class QvFile;

/// Makes a file the archive's current one for as long as this guard lives, so that code deep inside the body can give
/// the file work for later. The guard shares the ownership of the file, and would destroy one that no other QvSmartPtr
/// holds.
class FileStackHelper
{
public:
    /// Null, or a file that is being destroyed, makes "no file" the current one.
    FileStackHelper(QvArchive& archive, QvFile* file);
    FileStackHelper(FileStackHelper const&) = delete;
    FileStackHelper& operator=(FileStackHelper const&) = delete;
    ~FileStackHelper();

private:
    QvArchive& m_archive;
};

} // namespace QvPersistence
