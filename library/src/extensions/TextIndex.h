#pragma once

#include "QvData/Field.h"
#include "QvData/FieldArray.h"

#include <cstddef>
#include <string>
#include <unordered_set>

namespace QvSim {

/// Tells whether a long list of errors or information texts has a text already. Texts that were appended join when
/// somebody asks; any other change of the list has all of them read anew.
///
/// The root of the extension's fields owns it and reports the changes. Used under the lock of the list.
class TextIndex
{
public:
    using Texts = QvData::FieldArray<QvData::Field<std::string>>;

    explicit TextIndex(Texts& texts);

    bool contains(std::string const& text);
    /// `changed` is the list or a child of it.
    void onChanged(QvData::FieldBase const& changed);

private:
    bool isInStep() const;
    void clear();

    Texts& m_texts;
    std::unordered_set<std::string> m_known;
    /// The first texts of the list are known, up to this one.
    std::size_t m_count = 0;
    QvData::FieldBase const* m_last = nullptr;
};

} // namespace QvSim
