/*
 * Wires two fields of an object while it is still outside an application, then adds the object and
 * looks the connection up through the sorter shared by the process. The lookup has to find exactly
 * one connection, and an enabled one.
 */
#include "connections/ConnectionModule.h"

#include "../application/TestApplication.h"
#include "QvData/Field.h"
#include "connections/ConnectionContainerExtension.h"
#include "extensions/QvExtensionSorter.h"
#include "objects/QvObject.h"

#include <gtest/gtest.h>

TEST(ConnectionModule, KeepsTheConnectionsOfAnApplicationLive)
{
    TestApplication const application;
    Qv::QvSmartPtr<QvSim::QvObject> const object(new QvSim::QvObject);
    Qv::QvSmartPtr<QvSim::QvExtension> const node(new QvSim::QvExtension);
    auto& connections = *new QvContent::ConnectionContainerExtension(node.get());
    object->add(node.get());
    QvData::Field<int> source("s", 1, object->getOutputContainer());
    QvData::Field<int> sink("t", 0, object->getInputContainer());
    // Made before the object is added, so what the sorter returns later shows that adding picks up
    // connections that were already there.
    connections.create(&source, &sink, false);
    ASSERT_EQ(connections.getConnections().size(), 1u);

    application->add(object.get());
    EXPECT_TRUE(node->isActive());
    auto const live = QvSim::QvExtensionSorter::instance().getConnectionsTo(object.get());
    ASSERT_EQ(live.size(), 1u);
    EXPECT_TRUE(live[0]->isEnabled());

    application->remove(object.get());
    EXPECT_TRUE(node->isActive()); // as everything outside an application
}
