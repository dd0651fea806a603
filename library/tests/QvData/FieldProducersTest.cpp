#include "QvData/FieldProducers.h"

#include "QvData/Container.h"
#include "QvData/ExtensionField.h"
#include "QvData/Proxy.h"
#include "QvData/RegisterInterfaceFieldType.h"
#include "extensions/QvExtension.h"

#include <gtest/gtest.h>
#include <memory>

using namespace QvData;

namespace {

const Qv::QvID id("made");

TEST(FieldProducersTest, MakesDeletableFieldsByCodeAndByValueType)
{
    Container parent(Qv::QvID("parent"), nullptr);
    const int codes[] = {1, 2, 3, 4, 5, 6, 7, 8, 11, 12, 24, 25, 26, 27, 29, 33, 34, 35, 48};
    for (const int code : codes) {
        const auto type = static_cast<Types::DataTypeEnum>(code);
        FieldBase* const field = Types::produce(type, id, &parent);
        ASSERT_TRUE(field) << code;
        EXPECT_EQ(field->getType(), type);
        EXPECT_EQ(field->getParent(), &parent);
        EXPECT_TRUE(field->isDeletable());

        const std::unique_ptr<FieldBase> other(Types::produce(Types::mapType(type), id, nullptr));
        ASSERT_TRUE(other) << code;
        EXPECT_EQ(other->getType(), type);
        EXPECT_EQ(Types::mapType(Types::mapType(type)), type);
    }
    EXPECT_EQ(parent.size(), std::size(codes));
    EXPECT_EQ(parent[4].toColor(), Qv::QvColor(1, 1, 1, 1));

    for (const int code : {0, 9, 10, 13, 28, 31, 32, 40, 51, 255}) {
        EXPECT_EQ(Types::produce(static_cast<Types::DataTypeEnum>(code), id, nullptr), nullptr) << code;
        EXPECT_EQ(Types::mapType(Types::mapType(static_cast<Types::DataTypeEnum>(code))), Types::kUnknownType);
    }
    EXPECT_EQ(Types::produce(typeid(float), id, nullptr), nullptr);
    EXPECT_EQ(Types::mapType(typeid(long)), Types::kUnknownType);
}

TEST(FieldProducersTest, LimitedExtensionPointersCarryTheirInterface)
{
    const std::unique_ptr<FieldBase> field(Types::produce(Types::kPartType, id, nullptr));
    ASSERT_TRUE(field);
    EXPECT_EQ(field->getType(), Types::kExtensionType);
    auto const& pointer = static_cast<Field<QvSim::QvExtension*> const&>(*field);
    EXPECT_EQ(pointer.getInterfaceId(), Qv::QvID("QvDynamics::Part"));
    EXPECT_EQ(Types::nameFor(pointer.getInterfaceId()), "Extension Pointer");
}

struct Crane : QvSim::IExtension
{
    using IExtension::IExtension;
};

TEST(FieldProducersTest, InterfacesAreKnownWhileTheyAreRegistered)
{
    const Qv::QvSmartPtr<QvSim::QvExtension> crane(new QvSim::QvExtension);
    new Crane(crane.get(), 1);
    const Qv::QvSmartPtr<QvSim::QvExtension> other(new QvSim::QvExtension);
    const Qv::QvID interface("Test::Crane");
    {
        const Types::RegisterInterfaceFieldType<Crane> first("Test::Crane", "Crane");
        EXPECT_EQ(first.getID(), interface);
        const auto second =
            std::make_unique<Types::RegisterInterfaceFieldType<QvSim::IExtension>>("Test::Crane", "Extension");
        EXPECT_EQ(Types::nameFor(interface), "Crane");
        EXPECT_TRUE(Types::extensionIsInterfaceFieldType(crane.get(), interface));
        EXPECT_FALSE(Types::extensionIsInterfaceFieldType(other.get(), interface));
        EXPECT_FALSE(Types::extensionIsInterfaceFieldType(nullptr, interface));
    }
    EXPECT_EQ(Types::nameFor(interface), "Extension Pointer");
    EXPECT_FALSE(Types::extensionIsInterfaceFieldType(crane.get(), interface));
    EXPECT_EQ(Types::nameFor(Qv::QvID::INVALID), "Extension Pointer");
}

} // namespace
