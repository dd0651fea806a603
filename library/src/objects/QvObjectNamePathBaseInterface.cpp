#include "Qv/QvNamePathBaseInterfaceRegistry.h"
#include "objects/QvObject.h"

namespace QvSim {
namespace {

/// Lets object paths pass through objects: up to the owner, down to the children.
class QvObjectNamePathBaseInterface : public Qv::QvNamePathBaseInterface
{
public:
    Qv::QvBase* getParent(Qv::QvBase* object) override
    {
        auto const* const extension = dynamic_cast<QvExtension const*>(object);
        return extension ? extension->getOwner() : nullptr;
    }

    void getChildren(Qv::QvBase* node, Qv::QvArray<Qv::QvBase*>& children) override
    {
        auto const* const object = dynamic_cast<QvObject const*>(node);
        for (std::size_t i = 0; object && i < object->getExtensionCount(); ++i) {
            children.push_back(object->getExtension(i));
        }
    }
};

Qv::QvNamePathBaseInterfaceRegistry::Registration<QvObject, QvObjectNamePathBaseInterface> const sRegistration;

} // namespace
} // namespace QvSim
