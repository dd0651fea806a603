/*
 * Feeds arbitrary input to the reader of whole files and checks that no section is left alive
 * afterwards. The seeds are files with two sections, written with three different flags.
 */
#include "../files/NoteSection.h"
#include "FuzzTarget.h"
#include "Qv/QvSmartPtr.h"

#include <cstdlib>
#include <sstream>
#include <stdexcept>

namespace {

using QvPersistence::QvFile;

std::string write(int flags)
{
    Qv::QvSmartPtr<QvFile> const file(new QvFile);
    file->setFileType(QvFile::eObject);
    for (char const* const text : {"a", "b"}) {
        // Handed over to the file; the count of living sections in read shows whether the file
        // lets go of them.
        auto* const section = new NoteSection;
        section->text = text;
        file->addSection(section);
    }
    std::ostringstream stream;
    file->save(stream, "x", flags);
    return stream.str();
}

void read(std::string const& input)
{
    std::istringstream stream(input);
    Qv::QvSmartPtr<QvFile> file(new QvFile);
    bool const isLoaded = file->load(stream, "x", 0);
    // Drops the file before the sections are counted, since it holds them.
    file = nullptr;
    // Static, so the list would otherwise grow with each input.
    NoteSection::sCalls.clear();
    if (NoteSection::sAlive != 0) {
        std::abort();
    }
    if (!isLoaded) {
        // Thrown only after the count, so that inputs that fail to load are checked for leftover
        // sections too.
        throw std::runtime_error("not loaded");
    }
}

FuzzTarget const sFile(
    "file",
    [] {
        using QvPersistence::QvArchive;
        return std::vector<std::string>{write(0), write(QvArchive::eJson), write(QvArchive::eXml)};
    },
    &read);

} // namespace
