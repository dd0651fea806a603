#pragma once

#include "QvPlatform/QvUuid.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <iosfwd>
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
/// A plain value without a lock. Any thread may create ids.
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
        ~Ancestor();
        Ancestor(Ancestor const&) = delete;
        Ancestor& operator=(Ancestor const&) = delete;

        std::vector<QvContentID> const& chain() const { return *m_chain; }

    private:
        std::vector<QvContentID> const* m_chain;
        bool m_owned;
    };

    /// The null id.
    QvContentID() = default;
    QvContentID(QvContentID const&) = default;
    QvContentID(QvContentID&& source) noexcept;
    QvContentID& operator=(QvContentID const& source);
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

    std::string const& getFile() const { return m_fileName; }

    std::vector<QvContentID> const& getAncestors() const { return m_ancestors; }

    /// The text of the runtime id: "0123456789ABCDEF-0123456789ABCDEF"
    std::string toString() const;

    bool operator==(QvContentID const& other) const { return m_runtimeID == other.m_runtimeID; }

    /// Stores the identifier, the file and the ancestors; defined with the archives.
    template <class Archive>
    void serialize(Archive& archive, unsigned version);

    /// For readers whose source holds all five fields: nothing is recomputed.
    static QvContentID _createFromFields(Identifier const& runtimeID, Identifier const& rawID,
        Identifier const& identifier, std::string fileName, std::vector<QvContentID> ancestors);

    /// For users that replace an ancestor; they call _computeIDsWithAncestry() afterwards.
    std::vector<QvContentID>& _getAncestors() { return m_ancestors; }

    /// Recomputes the runtime id and the raw id from the other fields.
    void _computeIDsWithAncestry();

    /// The first list with the last element of the second, which must not be empty.
    static std::vector<QvContentID> _mergeAncestries(
        std::vector<QvContentID> const& parentChain, std::vector<QvContentID> const& childChain);

private:
    Identifier m_runtimeID;
    Identifier m_rawID;
    Identifier m_identifier;
    std::string m_fileName;
    std::vector<QvContentID> m_ancestors;
};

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
