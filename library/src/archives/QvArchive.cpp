/*
 * Tracks which file an archive is working on, as a stack that FileStackHelper pushes to and pops
 * from.
 */
#include "archives/QvArchive.h"

#include "archives/FileStackHelper.h"
#include "files/QvFile.h"

#include <utility>

namespace QvPersistence {

namespace {

/// Later than the functions that resolve references between objects, which have priority 0.
constexpr int kPostProcessPriority = 1000;

} // namespace

QvArchive::QvArchive(unsigned int flags)
    : m_flags(flags)
{
    // The bottom entry stands for having no file.
    m_fileStack.push_back(nullptr);
}

QvArchive::~QvArchive() = default;

void QvArchive::addPostProcess(std::function<void()> function)
{
    // Without a current file the function is dropped, not called.
    if (QvFile* const file = getCurrentFile()) {
        file->addPostProcess(std::move(function), kPostProcessPriority);
    }
}

FileStackHelper::FileStackHelper(QvArchive& archive, QvFile* file)
    : m_archive(archive)
{
    m_archive.m_fileStack.push_back(file);
}

FileStackHelper::~FileStackHelper()
{
    // Removes whatever is on top, so helpers must end in reverse order.
    m_archive.m_fileStack.pop_back();
}

} // namespace QvPersistence
