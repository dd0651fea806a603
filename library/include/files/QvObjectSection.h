#pragma once

#include "Qv/QvSmartPtr.h"
#include "files/ExtensionData.h"
#include "files/QvFileSection.h"
#include "objects/QvObject.h"

namespace QvSim {

/// The section of an object file that holds the object, with everything below it. The file owns it.
///
/// While the object is written it is taken out of its owner, except in a running application. After reading it has no
/// owner; its values and the private data of implementations follow when the whole file has been read.
class QvObjectSection : public QvPersistence::QvFileSection
{
public:
    /// Null for a section that will be read.
    explicit QvObjectSection(QvObject* object = nullptr);

    char const* getClassName() const override { return "QvObjectSection"; }

    void declareReferencableObjects(QvPersistence::QvFile* file) override;
    void prepareBeforeSaving(QvPersistence::QvFile* file, int flags) override;

    QvObject* getObject() const { return m_object.get(); }

    /// The definitions of other files that the object needed when it was read.
    ExtensionData::Definitions const& getReferencedDefinitions() const { return m_data.referencedDefinitions; }

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

private:
    void finishLoading();
    void takeObject();

    Qv::QvSmartPtr<QvObject> m_object;
    ExtensionData m_data;
};

} // namespace QvSim
