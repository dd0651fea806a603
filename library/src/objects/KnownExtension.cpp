#include "objects/KnownExtension.h"

#include "application/ApplicationContext.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/ExtensionTree.h"
#include "objects/QvObject.h"

namespace QvSim {
namespace {

bool isInApplication(QvExtension const* extension)
{
    return extension && extension->getFieldsContainer()->getApplicationContext().isInApplication();
}

/// Takes the extension out of its application, after all that is below it. An extension with a KnownExtension of its
/// own stays there, with all that is below it.
void leaveApplication(QvExtension* extension)
{
    auto const leave = [](QvExtension* leaving) {
        Qv::QvInputOutputContainer& fields = *leaving->getFieldsContainer();
        bool const isUnknown = fields.mKnownCount == 0;
        if (isUnknown) {
            fields._setApplicationContext(ApplicationContext());
        }
        return isUnknown;
    };
    visitChildren(extension, leave, false);
    leave(extension);
}

} // namespace

KnownExtension::KnownExtension(QvExtension* extension)
    : m_extension(extension)
{
    if (m_extension) {
        ++extension->getFieldsContainer()->mKnownCount;
    }
}

KnownExtension::~KnownExtension()
{
    if (m_extension && --m_extension->getFieldsContainer()->mKnownCount == 0 && isInApplication(m_extension.get()) &&
        !isInApplication(m_extension->getOwner())) {
        leaveApplication(m_extension.get());
    }
}

} // namespace QvSim
