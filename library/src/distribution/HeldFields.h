#pragma once

#include "QvData/FieldBase.h"
#include "QvData/Reference.h"
#include "QvPlatform/QvUuid.h"

#include <unordered_map>
#include <vector>

namespace QvSim {

class QvExtension;

/// Fields that belong to a process until another one changes them, however long ago that process has changed them
/// itself: the levers of its devices, and what its local extensions show. No frame of the master brings them another
/// value on that process. The master remembers as well which process holds which lever.
///
/// Few extensions have such fields. So the reader of a frame asks once for each extension, not for each field. Belongs
/// to the simulation thread.
class HeldFields
{
public:
    void hold(QvData::FieldBase const& field, QvUuid const& owner);
    void release(QvData::FieldBase const& field);
    void releaseAll(QvExtension const& extension) { m_extensions.erase(&extension); }
    void clear() { m_extensions.clear(); }

    bool contains(QvData::FieldBase const& field) const;
    /// Whether any field of the extension is held.
    bool concern(QvExtension const* extension) const
    {
        return !m_extensions.empty() && m_extensions.contains(extension);
    }

    std::vector<QvData::Reference<QvData::FieldBase const>> findFieldsOf(QvUuid const& owner) const;

private:
    struct Held
    {
        /// Tells whether the field lives: another one may have its address by now.
        QvData::Reference<QvData::FieldBase const> field;
        QvUuid owner = QvUuid::NullUuid();
    };

    std::unordered_map<QvExtension const*, std::unordered_map<QvData::FieldBase const*, Held>> m_extensions;
};

} // namespace QvSim
