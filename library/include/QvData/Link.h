#pragma once

#include "QvData/Reference.h"
#include "extensions/MissingFields.h"
#include "objects/QvContentReference.h"

#include <functional>
#include <string>

namespace QvData {

/// Names a field by its extension and its path inside it, and keeps the name resolved to the live field while
/// extensions and fields come and go. The owner hears of every change of the resolved field through one callback.
///
/// A link that waits for its path is told when the extension gets fields; a resolved one costs nothing. One thread at a
/// time uses a link.
class Link
{
public:
    Link();
    Link(QvSim::QvContentReference const& reference, std::string const& path);
    explicit Link(FieldBase const* field);
    /// Resolves by itself and has no owner callback.
    Link(Link const& other);
    /// Takes the resolved field and the owner callback as they are and calls nobody: arrays move links this way.
    Link& operator=(Link const& other);
    ~Link();

    void link(QvSim::QvContentReference const& reference, std::string const& path);
    /// Null clears the link.
    void link(FieldBase const* field);

    std::string toString() const;

    /// The resolved field, or null.
    FieldBase* getField() const { return m_field.get(); }

    QvSim::QvContentReference const& getReference() const { return m_reference; }

    /// Where the resolved field is now or, without one, where the link looks for it.
    std::string getFieldPath() const;

    void setOnChanged(std::function<void(Link*)> onChanged) { m_onChanged = std::move(onChanged); }

    /// Forgets the resolved field without telling the owner; the address stays.
    void _clearField() { setField(nullptr); }

    void _updateField();
    void _onUpdateExtension(FieldBase const& field);
    void _onFieldInvalid();

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

private:
    void bindCallbacks();
    std::string findPathIn(QvSim::QvExtension const* extension) const;
    void setField(FieldBase* field);
    void followField();
    /// The extension, kept alive by the result. Null also for an extension that nobody owns yet.
    Qv::QvSmartPtr<QvSim::QvExtension> liveExtension() const;
    /// For a link whose field may be under destruction: a search now would still find it, so this waits until it has
    /// left.
    void searchAtNextChange();
    /// The owner may destroy the link: nothing of it is touched after this call.
    void tellOwner();

    QvSim::QvContentReference m_reference;
    std::string m_fieldPath;
    Reference<FieldBase> m_field;
    /// Tells that the resolved field has got another name or another extension.
    DelegateConnection m_placeObserver;
    /// Set while the extension lacks the field.
    QvSim::MissingFields::Waiter m_waiter;
    std::function<void(Link*)> m_onChanged;
};

} // namespace QvData
