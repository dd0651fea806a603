#pragma once

#include "QvPlatform/QvUuid.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <iosfwd>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace QvSim {

/// The identity under which content is registered, referenced, stored and named to other processes.
///
/// Two extensions are the same content exactly when their runtime ids are equal; the raw id is shared by all
/// occurrences of one definition, whatever file they came from. Both follow from the identifier, the file and, for the
/// content of an instance, the ancestors: the ids from the outermost parent instance down to the definition. They are
/// recomputed when one of these changes, so that comparing and hashing cost nothing.
///
/// A plain value without a lock. Any thread may create ids. Every extension and every reference to one has an id:
/// copies share the file and the ancestors.
class QvContentID
{
public:
    /// 128 bits, as a first and a second word.
    struct Identifier
    {
        std::uint64_t first = 0;
        std::uint64_t second = 0;

        bool isNull() const { return first == 0 && second == 0; }

        bool operator==(Identifier const&) const = default;

        /// The identifier of a byte range: the same in every process.
        static Identifier hash(void const* data, std::size_t length);

        /// The identifier bound to a file; unchanged when it is null or there is no file name.
        static Identifier createFromFile(std::string const& fileName, Identifier const& identifier);
    };

    /// The ancestors of an id, or the id itself when it has none: a list that is never empty. Looks at the id, which
    /// has to outlive it.
    class Ancestor
    {
    public:
        explicit Ancestor(QvContentID const& id);
        Ancestor(Ancestor const&) = delete;
        Ancestor& operator=(Ancestor const&) = delete;

        std::vector<QvContentID> const& chain() const { return m_own.empty() ? m_id.getAncestors() : m_own; }

    private:
        QvContentID const& m_id;
        /// The id itself, when it has no ancestors.
        std::vector<QvContentID> m_own;
    };

    /// The null id.
    QvContentID() = default;
    QvContentID(QvContentID const&) = default;
    /// Leaves the null id.
    QvContentID(QvContentID&& source) noexcept;
    QvContentID& operator=(QvContentID const& source) = default;
    /// Leaves the null id with the file name that this id had.
    QvContentID& operator=(QvContentID&& source) noexcept;
    ~QvContentID() = default;

    /// The id with this runtime id and raw id, as other processes name it.
    static QvContentID createFromWords(std::uint64_t first, std::uint64_t second);
    /// A new random id.
    static QvContentID createUnique();
    /// The same id for the same uuid; the null id for the null uuid.
    static QvContentID createFromUuid(QvUuid const& uuid);
    /// The id of the instance of `child` inside the instance `parent`.
    static QvContentID createFromParentInstance(QvContentID const& parent, QvContentID const& child);

    /// Moves the id of an instance under another parent instance. Ids without ancestors stay as they are.
    void setParentID(QvContentID const& parent);
    /// Binds the id to a content file.
    void setFile(std::string const& fileName);

    std::pair<std::uint64_t, std::uint64_t> getRuntimeIDAsWords() const;
    std::pair<std::uint64_t, std::uint64_t> getRawIDAsWords() const;

    bool isRawIDSame(QvContentID const& other) const { return m_rawID == other.m_rawID; }

    /// True when the runtime id is null.
    bool isNull() const { return m_runtimeID.isNull(); }

    Identifier const& getIdentifier() const { return m_identifier; }

    std::string const& getFile() const;
    std::vector<QvContentID> const& getAncestors() const;

    /// The text of the runtime id: "0123456789ABCDEF-0123456789ABCDEF"
    std::string toString() const;

    bool operator==(QvContentID const& other) const { return m_runtimeID == other.m_runtimeID; }

    /// Stores the identifier, the file and the ancestors; defined with the archives.
    template <class Archive>
    void serialize(Archive& archive, unsigned version);

    /// For readers whose source holds all five fields: nothing is recomputed.
    static QvContentID _createFromFields(Identifier const& runtimeID, Identifier const& rawID,
        Identifier const& identifier, std::string fileName, std::vector<QvContentID> ancestors);

    /// Recomputes the runtime id and the raw id, too.
    void _setAncestors(std::vector<QvContentID> ancestors);

    /// Recomputes the runtime id and the raw id from the other fields.
    void _computeIDsWithAncestry();

    /// The first list with the last element of the second, which must not be empty.
    static std::vector<QvContentID> _mergeAncestries(
        std::vector<QvContentID> const& parentChain, std::vector<QvContentID> const& childChain);

private:
    struct Origin;

    static std::shared_ptr<Origin const> makeOrigin(std::string fileName, std::vector<QvContentID> ancestors);
    Origin const& origin() const;

    Identifier m_runtimeID;
    Identifier m_rawID;
    Identifier m_identifier;
    /// Null without a file name and ancestors. The last member: in an assignment, the source may be an ancestor of this
    /// id, and end with the former origin.
    std::shared_ptr<Origin const> m_origin;
};

/// Where content comes from. Never changes.
struct QvContentID::Origin
{
    std::string fileName;
    std::vector<QvContentID> ancestors;
};

inline QvContentID::Origin const& QvContentID::origin() const
{
    static Origin const& none = *new Origin;
    return m_origin ? *m_origin : none;
}

inline std::string const& QvContentID::getFile() const
{
    return origin().fileName;
}

inline std::vector<QvContentID> const& QvContentID::getAncestors() const
{
    return origin().ancestors;
}

/// Two words of 16 upper-case hexadecimal digits, joined by "-".
std::ostream& operator<<(std::ostream& stream, QvContentID::Identifier const& identifier);
/// Takes digits of either case and any one character between the words.
std::istream& operator>>(std::istream& stream, QvContentID::Identifier& identifier);

} // namespace QvSim

template <>
struct std::hash<QvSim::QvContentID>
{
    std::size_t operator()(QvSim::QvContentID const& id) const noexcept { return id.getRuntimeIDAsWords().second; }
};
