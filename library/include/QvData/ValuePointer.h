#pragma once

#include "objects/QvContentReference.h"

namespace QvData {

class FieldBase;

template <class T>
class ValuePointer;

/// The value of an extension-pointer field: it follows its extension as that leaves and comes back, and tells the
/// field's observers whenever it points at another one. Called on the thread that changes the content.
template <>
class ValuePointer<QvSim::QvExtension> : public QvSim::QvContentReference
{
public:
    ValuePointer(FieldBase* owner, QvSim::QvExtension* extension);
    ValuePointer(ValuePointer const&) = delete;
    ValuePointer& operator=(ValuePointer const&) = delete;
    ~ValuePointer() override;

    using QvSim::QvContentReference::operator=;

    FieldBase const& getOwner() const { return *m_owner; }

    void onExtensionRegistered(QvSim::QvExtension* extension) override;
    void onExtensionIDChanged(QvSim::QvExtension* extension, QvSim::QvContentID const& oldID) override;
    void onExtensionUnregistered(QvSim::QvExtension* extension) override;
    void onIgnoreChanged(QvSim::QvExtension* extension, bool ignored) override;
    void onExtensionReplaced(QvSim::QvExtension* oldExtension, QvSim::QvExtension* newExtension) override;

private:
    template <class Event>
    void tellOwnerOfChange(Event event);

    FieldBase* m_owner;
};

} // namespace QvData
