#pragma once

#include "../application/TestApplication.h"
#include "Qv/QvConnectionBase.h"
#include "Qv/QvConnectionFactory.h"
#include "distribution/QvContentSerialization.h"
#include "distribution/SlaveData.h"
#include "events/QvEventDispatcher.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/QvContentDispatcher.h"
#include "objects/QvObject.h"

#include <memory>
#include <sstream>
#include <string>

/// One of the processes that share content. Extensions with the same name are the same content on all sides.
class Side
{
public:
    using Mode = QvSim::QvContentSerialization::eNetworkMode;

    Side(Mode mode, QvSim::QvApplication* application)
        : dispatcher(new QvSim::QvContentDispatcher)
        , serialization(std::make_shared<QvSim::QvContentSerialization>(mode))
        , m_name("side" + std::to_string(++sCount))
    {
        serialization->setContent(dispatcher.get(), application);
    }

    /// Gives the extension the identity of the name and adds it.
    template <class Node>
    Node& add(Qv::QvSmartPtr<Node> const& extension, std::string const& name)
    {
        auto id = QvSim::QvContentID::createFromUuid(QvSim::QvUuid::createFromName(name));
        id.setFile(m_name);
        extension->setName(name.c_str());
        extension->_setContentID(id);
        dispatcher->addExtension(extension.get());
        return *extension;
    }

    QvSim::QvExtension& add(std::string const& name)
    {
        return add(Qv::QvSmartPtr<QvSim::QvExtension>(new QvSim::QvExtension), name);
    }

    /// Has the field feed one that is in no application. The connection ends with its fields.
    Qv::QvConnectionBase* connect(QvData::FieldBase& source)
    {
        QvData::FieldBase* const sink = source.clone(m_sink->getInputContainer());
        return Qv::QvConnectionFactory::_create(&source, sink, false);
    }

    /// An output of the extension that feeds another one.
    QvData::FieldBase& addFeeding(QvSim::QvExtension& extension, char const* name, QvData::Types::DataTypeEnum type)
    {
        QvData::FieldBase& field = *extension.addOutput(Qv::QvID(name), type, QvSim::QvExtension::kLastIndex);
        connect(field);
        return field;
    }

    Qv::QvSmartPtr<QvSim::QvContentDispatcher> const dispatcher;
    std::shared_ptr<QvSim::QvContentSerialization> serialization;

private:
    static inline int sCount = 0;

    std::string const m_name;
    Qv::QvSmartPtr<QvSim::QvExtension> const m_sink{new QvSim::QvExtension};
};

/// A frame on its way: what the master writes is what the slaves read.
template <class... Slaves>
void transfer(Side& master, Slaves&... slaves)
{
    static QvSim::SlaveData sent;
    static QvSim::SlaveData received;
    master.serialization->saveContentState(sent);
    std::stringstream network;
    network << sent;
    network >> received;
    (slaves.serialization->restoreContentState(received), ...);
}
