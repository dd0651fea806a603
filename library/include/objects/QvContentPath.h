#pragma once

#include <string>

namespace QvSim {

class QvApplication;
class QvExtension;

/// Names an extension by its place in the content tree: "qv://" and the names from below a root object down to the
/// extension, joined by "/". It keeps nothing alive and follows neither renames nor moves. Used by the thread that
/// changes the content tree.
class QvContentPath
{
public:
    QvContentPath() = default;
    QvContentPath(QvContentPath const&) = default;
    QvContentPath(QvContentPath&& other) noexcept;
    QvContentPath& operator=(QvContentPath const&) = default;
    /// Exchanges the two paths.
    QvContentPath& operator=(QvContentPath&& other) noexcept;
    ~QvContentPath() = default;

    /// Without a root the path starts below the application's root object or at the topmost owner. Empty when the
    /// extension does not lie below the root.
    QvContentPath(QvExtension* extension, QvExtension const* root);
    // A caller with neither root nor application has to cast its null pointer, which would fit both.
    QvContentPath(std::string const& text, QvExtension* root);
    QvContentPath(std::string const& text, QvApplication* application);

    /// Finds the extension that the text names below the root; null when there is none.
    QvExtension* parse(QvExtension* root);
    /// True when the path names something afterwards.
    bool _construct(QvExtension* extension, QvExtension const* root);
    /// Replaces a text by the path of an extension, or by nothing when it has none. A caller that writes many paths can
    /// use the same text again, which saves allocations.
    static bool _write(std::string& text, QvExtension const* extension, QvExtension const* root);

    std::string const& getPath() const { return m_text; }

    /// The extension that the path was built from or last resolved to. It may be gone by now.
    QvExtension* getExtension() const { return m_extension; }

private:
    QvExtension* m_extension = nullptr;
    std::string m_text;
};

} // namespace QvSim
