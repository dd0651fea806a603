#include "objects/QvContentPath.h"

#include "application/ApplicationObject.h"
#include "application/QvApplication.h"
#include "objects/QvObject.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace QvSim {
namespace {

constexpr char const* kPrefix = "qv://";
constexpr std::size_t kPrefixLength = 5;

bool isApplicationRoot(QvExtension const& extension)
{
    return extension.getCreationKey().uuid == ApplicationObject::kInternalFactoryKey.uuid;
}

/// Every module of an application is a child of its root object.
QvExtension* rootOf(QvApplication const& application)
{
    auto const& modules = application.getInternals();
    QvExtension const* const module = modules.empty() ? nullptr : modules[0].getExtension();
    return module ? module->getOwner() : nullptr;
}

} // namespace

QvContentPath::QvContentPath(QvContentPath&& other) noexcept
{
    *this = std::move(other);
}

QvContentPath& QvContentPath::operator=(QvContentPath&& other) noexcept
{
    std::swap(m_extension, other.m_extension);
    m_text.swap(other.m_text);
    return *this;
}

QvContentPath::QvContentPath(QvExtension* extension, QvExtension const* root)
{
    _construct(extension, root);
}

QvContentPath::QvContentPath(std::string const& text, QvExtension* root)
    : m_text(text)
{
    parse(root);
}

QvContentPath::QvContentPath(std::string const& text, QvApplication* application)
    : m_text(text)
{
    if (application) {
        parse(rootOf(*application));
    }
}

bool QvContentPath::_construct(QvExtension* extension, QvExtension const* root)
{
    if (extension) {
        std::vector<QvExtension const*> owners;
        QvExtension const* owner = extension == root ? nullptr : extension->getOwner();
        while (owner && owner != root && !isApplicationRoot(*owner)) {
            owners.push_back(owner);
            owner = owner->getOwner();
        }
        // With a root the walk has to end there; the root itself has a path, too.
        if (!root || owner == root || extension == root) {
            m_text = kPrefix;
            std::for_each(owners.rbegin(), owners.rend(), [this](QvExtension const* above) {
                m_text += above->getName();
                m_text += '/';
            });
            m_text += extension->getName();
            m_extension = extension;
        }
    }
    return !m_text.empty();
}

QvExtension* QvContentPath::parse(QvExtension* root)
{
    if (m_text.empty()) {
        m_extension = nullptr;
        return nullptr;
    }
    if (!root) {
        return m_extension;
    }
    QvExtension* current = root;
    // A name stands behind every "/", also an empty one at the end.
    for (std::size_t position = kPrefixLength; current && m_text.size() > kPrefixLength;) {
        QvObject const* const object = current->toObject();
        if (!object) {
            return nullptr;
        }
        std::size_t const end = std::min(m_text.find('/', position), m_text.size());
        current = object->findExtensionByName(m_text.substr(position, end - position), false);
        if (end == m_text.size()) {
            break;
        }
        position = end + 1;
    }
    m_extension = current;
    return current;
}

} // namespace QvSim
