#pragma once

#include "Qv/QvArray.h"

#include <string>

namespace Qv {

class QvBase;

/// Names an object by its place below a root, so that a pointer between objects can be saved and resolved again:
/// "base://", then "/<class name>/<name>" for each object from the root down. Owns neither object. A thread that saves
/// or loads builds and resolves references while nobody changes the objects.
class QvBaseReference
{
public:
    static constexpr char const* kBasePrefix = "base://";
    static constexpr char const* kPathSep = "/";
    static constexpr char const* kBaseNullPath = "null";

    QvBaseReference() = default;

    /// See constructPath().
    explicit QvBaseReference(QvArray<QvBase*> const& chain);

    /// Resolves the path at once.
    QvBaseReference(char const* path, QvBase* root);

    /// A null root stands for the top of the object's tree. With the log flag a message tells of an object that is not
    /// below the root; its path is empty.
    QvBaseReference(QvBase* object, QvBase* root, bool log);

    std::string const& getPath() const { return m_path; }

    /// Resolves the path when the object is not known yet. Null when there is none.
    QvBase* getBase() const;

    /// Resolves the path below the given root, which is kept.
    QvBase* parse(QvBase* root) const;

    /// Makes the path of a chain that starts with the object and ends with its topmost ancestor below the root.
    void constructPath(QvArray<QvBase*> const& chain);

    void prepend(QvBase* object);

    void constructBasePathFromChildToRoot();
    void constructBasePath(bool log);

    friend bool operator<(QvBaseReference const& left, QvBaseReference const& right);

    /// While the cache is on, the paths of objects are built once. It holds plain pointers: clear it before any of the
    /// objects goes. Switching clears it, too. Each thread has its own: one may save while another loads.
    static void enableCache(bool enable);
    static bool isCacheEnabled();
    static void clearCache();

    /// Enters the path of every object below the root, whether the cache is on or not.
    static void fillCache(QvBase* root);

    /// Files keep the path only: what is read has to be resolved again.
    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

private:
    QvBase* resolve(std::string const& steps) const;

    std::string m_path;
    // Resolving is part of reading.
    mutable QvBase* m_base = nullptr;
    mutable QvBase* m_root = nullptr;
};

} // namespace Qv
