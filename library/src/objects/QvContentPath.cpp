#include "objects/QvContentPath.h"

#include "application/ApplicationObject.h"
#include "application/QvApplication.h"
#include "objects/QvObject.h"

#include <algorithm>
#include <utility>

namespace QvSim {
namespace {

constexpr char const* kPrefix = "qv://";
// Must equal the length of kPrefix, as parsing skips the prefix by this count.
constexpr std::size_t kPrefixLength = 5;

bool isApplicationRoot(QvExtension const& extension)
{
    return extension.getCreationKey().uuid == ApplicationObject::kInternalFactoryKey.uuid;
}

/// Appends the names from below the root down to the extension, the root's own when it is the extension. False when the
/// extension does not lie there.
bool appendNames(std::string& text, QvExtension const& extension, QvExtension const* root)
{
    if (&extension != root) {
        QvExtension const* const owner = extension.getOwner();
        // The recursion writes the outer names first. It ends below the given root, below the
        // application's root or at an extension without owner.
        if (owner && owner != root && !isApplicationRoot(*owner)) {
            if (!appendNames(text, *owner, root)) {
                return false;
            }
            // The climb has ended at something other than the requested root, so the extension
            // lies elsewhere.
            text += '/';
        } else if (root && owner != root) {
            return false;
        }
    }
    text += extension.getName();
    return true;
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
    // Written to a local string first, so a failure leaves the present text and extension
    // untouched.
    std::string text;
    if (_write(text, extension, root)) {
        m_text = std::move(text);
        m_extension = extension;
    }
    return !m_text.empty();
}

bool QvContentPath::_write(std::string& text, QvExtension const* extension, QvExtension const* root)
{
    text = extension ? kPrefix : "";
    if (!extension || !appendNames(text, *extension, root)) {
        // Removes the prefix and any names written before the failure, so an empty text always
        // means that there is no path.
        text.clear();
    }
    return !text.empty();
}

QvExtension* QvContentPath::parse(QvExtension* root)
{
    if (m_text.empty()) {
        m_extension = nullptr;
        return nullptr;
    }
    // Without a root nothing can be looked up, and the extension found earlier remains the answer.
    if (!root) {
        return m_extension;
    }
    // A text of the bare prefix skips the loop and means the root itself.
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
        // After a "/" at the end this equals the size, where substr() is still allowed and gives
        // the empty name.
        position = end + 1;
    }
    m_extension = current;
    return current;
}

} // namespace QvSim
