#pragma once

namespace QvPersistence {

class QvArchive;
class QvFile;

/// Makes a file the archive's current one for as long as it lives, so that code deep inside the body can leave work to
/// it. It shares the ownership meanwhile: a file that no QvSmartPtr holds would go with this guard.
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
