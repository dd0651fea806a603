#include "files/QvObjectSection.h"

#include "files/QvFile.h"

namespace QvSim {

QvObjectSection::QvObjectSection(QvObject* object)
    : m_object(object)
{
}

void QvObjectSection::declareReferencableObjects(QvPersistence::QvFile* file)
{
    file->registerReferencableObject(m_object.get());
}

void QvObjectSection::prepareBeforeSaving(QvPersistence::QvFile* file, int)
{
    if (m_object && !file->getCurrentFilename().empty()) {
        m_object->_setDefinitionFileName(file->getCurrentFilename());
    }
}

void QvObjectSection::finishLoading()
{
    m_data._loadImplementation();
    takeObject();
}

/// Called again when the whole file has been read, because an obsolete object may have been replaced or removed.
void QvObjectSection::takeObject()
{
    QvExtension* const extension = m_data.getExtension();
    m_object = extension ? extension->toObject() : nullptr;
}

} // namespace QvSim
