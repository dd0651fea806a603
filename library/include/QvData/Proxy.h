#pragma once

#include "Qv/QvArray.h"
#include "QvData/FieldBase.h"
#include "QvData/Link.h"

#include <functional>

namespace QvPersistence {

class QvArchive;

} // namespace QvPersistence

namespace QvData {

/// A field without a value of its own that stands for linked fields of other extensions: what is written into it goes
/// to all of them, comparisons are answered by the first. Every change of its links is reported as a property change of
/// the proxy. Proxies never link each other in a ring.
class Proxy : public FieldBase
{
public:
    Proxy();
    Proxy(Qv::QvID const& id, Types::DataTypeEnum type, Container* parent);
    Proxy(Proxy const& other);
    ~Proxy() override;

    Proxy& operator=(Proxy const& other);

    void accept(FieldVisitor& visitor) override;
    bool copyValue(FieldBase const& source) override;
    bool initializeFrom(FieldBase const& source) override;
    FieldBase* clone(Container* parent) const override;
    FieldBase* clone(Qv::QvID const& id, Container* parent) const override;
    bool isEqual(FieldBase const& other) const override;
    void reset() override;

    /// The data type of the linked fields; 0 until the first one is linked.
    Types::DataTypeEnum getProxyDataType() const { return m_proxyDataType; }

    /// Only once, and never to the type of proxies.
    bool setProxyDataType(Types::DataTypeEnum type);

    Qv::QvArray<Link> const& getLinks() const { return m_links; }

    bool canLink(FieldBase const* field) const;
    /// The field takes over the value of those that are linked already.
    bool addLink(FieldBase* field);
    /// A link whose extension or field is missing waits for it.
    bool addLink(QvSim::QvContentReference const& reference, std::string const& path);
    bool removeLink(FieldBase const* field);
    bool removeLink(QvSim::QvContentReference const& reference, std::string const& path);
    /// Removes the links that have no field, and returns their number.
    unsigned int removeInvalidLinks();
    void removeAllLinks();
    /// Puts these links in the place of all others. Each linked field keeps its own value.
    void _setLinks(Qv::QvArray<Link> links);

    bool _validateType(FieldBase const* field) const;
    void _onLinkChanged(Link* link);

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

private:
    /// Calls each linked field once, also when the calls remove links.
    template <class Call>
    void forEachField(Call call);
    bool _removeLink(std::function<bool(Link const&)> const& matches);
    void _clearLinks();
    void _cloneLinks(Proxy const& other);
    void findMovedExtensionsLater(QvPersistence::QvArchive& archive);
    /// Arrays copy links, which resolve anew and lose their callbacks: to be called after each growth.
    void watchLinks();
    /// Every field knows the proxies that link it.
    void enterList(Link const& link);
    void leaveList(Link const& link);
    /// A link that would close a ring of proxies keeps its address but loses its field.
    void cutRing(Link& link) const;
    void takeDataTypeOf(FieldBase const& field);
    /// The value of this proxy passes through the other one.
    bool reaches(Proxy const& other) const;

    Types::DataTypeEnum m_proxyDataType = Types::kUnknownType;
    Qv::QvArray<Link> m_links;
    /// Set while the proxy forwards a call: a linked container may hold the proxy.
    mutable bool m_forwarding = false;
    /// The position of the link that forEachField() calls next.
    std::size_t m_nextLink = 0;
};

} // namespace QvData
