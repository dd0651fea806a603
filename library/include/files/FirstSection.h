#pragma once

#include "files/QvFile.h"
#include "files/QvFileSection.h"

#include <memory>

namespace QvPersistence {

/// The first section of a file says what the file holds. Null when that is of another class, or missing.
template <class Section>
Section* getFirstSection(QvFile const& file)
{
    return file.isValid() ? dynamic_cast<Section*>(file.getSections().front()) : nullptr;
}

/// Puts the section before the others, in the place of those of its class. The file owns it from now on.
template <class Section>
void setFirstSection(QvFile& file, std::unique_ptr<Section> section)
{
    Qv::QvArray<QvFileSection*> const former(file.getSections());
    for (QvFileSection* const other : former) {
        file.removeSection(other);
    }
    file.addSection(section.release());
    for (QvFileSection* const other : former) {
        if (dynamic_cast<Section*>(other)) {
            delete other;
        } else {
            file.addSection(other);
        }
    }
}

} // namespace QvPersistence
