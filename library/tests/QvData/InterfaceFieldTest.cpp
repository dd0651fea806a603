#include "QvData/InterfaceField.h"

#include "QvData/InterfaceFieldArray.h"
#include "extensions/IExtension.h"
#include "extensions/QvExtension.h"

#include <gtest/gtest.h>

#include <memory>

using namespace QvData;
using Extension = Qv::QvSmartPtr<QvSim::QvExtension>;

namespace {

class Engine : public QvSim::IExtension
{
public:
    static inline Qv::QvID const kFieldTypeId = "Test::Engine";

    explicit Engine(QvSim::QvExtension* proxy)
        : IExtension(proxy, 1)
    {
    }
};

TEST(InterfaceFieldTest, AnswersTheInterfaceOfItsExtension)
{
    Extension const car(new QvSim::QvExtension);
    auto* const engine = new Engine(car.get());
    Extension const stone(new QvSim::QvExtension);
    Container container("container", nullptr);
    Field<Engine*> field("engine", &container);
    EXPECT_EQ(field.getField()->getInterfaceId(), Engine::kFieldTypeId);
    EXPECT_EQ(field.getValue(), nullptr);
    field = car.get();
    EXPECT_EQ(field.getValue(), engine);

    Field<Engine*> const view(field.getField());
    *field.getField() = stone.get();
    EXPECT_EQ(view.getValue(), nullptr) << "it has no engine";
    *field.getField() = car.get();
    EXPECT_EQ(view.getValue(), engine);
}

TEST(InterfaceFieldTest, AViewMayOutliveTheFieldThatItMade)
{
    auto container = std::make_unique<Container>("container", nullptr);
    Field<Engine*> const field("engine", container.get());
    field.getField()->_setDeletable(true);
    container = nullptr;
}

TEST(InterfaceFieldArrayTest, HoldsExtensionsOfOneInterface)
{
    Extension const car(new QvSim::QvExtension);
    auto* const engine = new Engine(car.get());
    FieldArray<Field<Engine*>> array("array", nullptr);
    FieldArray<Field<Engine*>> other("other", nullptr);
    array.getArray().add() = car.get();
    EXPECT_EQ(array.get(0), engine);
    EXPECT_EQ(array.getArray()[0].getInterfaceId(), Engine::kFieldTypeId);
    EXPECT_FALSE(array.isEqual(other));
    other.getArray().copyValue(array.getArray());
    EXPECT_TRUE(array.isEqual(other));
}

} // namespace
