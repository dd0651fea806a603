#include "objects/HeldInApplication.h"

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

/// Takes the extension out of its application, after all that is below it. An extension with a HeldInApplication of its
/// own stays there, with all that is below it.
void leaveApplication(QvExtension* extension)
{
    auto const leave = [](QvExtension* leaving) {
        Qv::QvInputOutputContainer& fields = *leaving->getFieldsContainer();
        bool const leaves = fields.mHoldCount == 0;
        if (leaves) {
            fields._setApplicationContext(ApplicationContext());
        }
        return leaves;
    };
    visitChildren(extension, leave, false);
    leave(extension);
}

} // namespace

HeldInApplication::HeldInApplication(QvExtension* extension)
    : m_extension(extension)
{
    if (m_extension) {
        ++extension->getFieldsContainer()->mHoldCount;
    }
}

HeldInApplication::~HeldInApplication()
{
    if (m_extension && --m_extension->getFieldsContainer()->mHoldCount == 0 && isInApplication(m_extension.get()) &&
        !isInApplication(m_extension->getOwner())) {
        leaveApplication(m_extension.get());
    }
}

} // namespace QvSim
