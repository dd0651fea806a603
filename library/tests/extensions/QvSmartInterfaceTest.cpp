/*
 * Checks the handles that reach an implementation through one of its interfaces. A strong handle
 * shares ownership of the extension and keeps it alive, while a weak one becomes empty when the
 * extension dies. Both are empty when the interface is absent or the extension is already being
 * destroyed.
 */
#include "extensions/QvSmartInterface.h"

#include "extensions/QvWeakInterface.h"
#include "objects/IObject.h"

#include <gtest/gtest.h>

namespace {

using namespace QvSim;

class IEngine
{
public:
    virtual ~IEngine() = default;
};

// IEngine knows nothing of extensions and is the second base, so its address differs from that of
// IExtension. Handles have to cast between the two and cannot reinterpret the pointer.
class Engine : public IExtension, public IEngine
{
public:
    explicit Engine(QvExtension* proxy)
        : IExtension(proxy, 1)
    {
    }

    ~Engine() override = default;
};

TEST(QvSmartInterface, ReachesEveryInterfaceOfAnImplementationAndNoOther)
{
    Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
    auto* const engine = new Engine(extension.get());
    Qv::QvSmartPtr<QvObject> const object(new QvObject);

    QvSmartInterface<IEngine> const mixin(extension);
    EXPECT_EQ(mixin.get(), engine);
    EXPECT_EQ(mixin.getExtension(), extension.get());
    EXPECT_FALSE(mixin.getObject());
    EXPECT_EQ(QvSmartInterface<IEngine>(static_cast<IEngine*>(engine)), mixin);
    EXPECT_EQ(QvSmartInterface<IExtension>(mixin).get(), engine);
    EXPECT_FALSE(QvSmartInterface<IObject>(mixin).isValid());

    QvSmartInterface<IObject> const node(object);
    EXPECT_EQ(node.getObject(), object.get());
    // An object answers to IObject by itself, without any implementation, but not to IEngine or
    // other foreign interfaces.
    EXPECT_FALSE(object->hasImplementation());
    EXPECT_FALSE(QvSmartInterface<IEngine>(object).isValid());
    EXPECT_FALSE(QvSmartInterface<IExtension>(static_cast<QvExtension*>(nullptr)).isValid());
}

TEST(QvSmartInterface, KeepsItsExtensionAlive)
{
    Qv::QvSmartPtr<QvExtension> extension(new QvExtension);
    new Engine(extension.get());
    Qv::QvWeakPtr<QvExtension> const observer(extension);
    QvSmartInterface<IEngine> handle(extension);
    extension = nullptr;
    EXPECT_TRUE(observer.valid());
    // The handle holds the last reference here. An assignment that released the old extension
    // before taking the new one would destroy the very extension it is given.
    handle = handle.getExtension();
    EXPECT_TRUE(handle.isValid());
    handle = nullptr;
    EXPECT_FALSE(observer.valid());
    EXPECT_FALSE(handle.isValid());
}

/// Makes handles while its extension is destroyed.
class LateUser : public Engine
{
public:
    LateUser(QvExtension* proxy, bool& foundHandle)
        : Engine(proxy)
        , m_foundHandle(foundHandle)
    {
    }

    ~LateUser() override
    {
        // Runs while the extension is being destroyed. A strong handle made now must not revive
        // it, and a weak one must not point to it.
        m_foundHandle = QvSmartInterface<IEngine>(getProxy()).isValid() || QvWeakInterface<IEngine>(getProxy());
    }

private:
    bool& m_foundHandle;
};

TEST(QvSmartInterface, IsEmptyForADyingExtension)
{
    Qv::QvSmartPtr<QvExtension> extension(new QvExtension);
    // Starts as true, so that false at the end also proves that the destructor ran.
    bool foundHandle = true;
    new LateUser(extension.get(), foundHandle);
    extension = nullptr;
    EXPECT_FALSE(foundHandle);
}

TEST(QvWeakInterface, ForgetsAnExtensionThatDies)
{
    Qv::QvSmartPtr<QvExtension> extension(new QvExtension);
    auto* const engine = new Engine(extension.get());
    QvWeakInterface<IEngine> handle(extension.get());
    // The copy has to register for the extension's death on its own; both handles are checked
    // after it.
    QvWeakInterface<IEngine> const copy = handle;
    EXPECT_EQ(handle.get(), engine);
    EXPECT_EQ(copy, handle);
    extension = nullptr;
    EXPECT_FALSE(handle.isValid());
    EXPECT_EQ(handle, nullptr);
    EXPECT_EQ(copy, QvWeakInterface<IEngine>());

    Qv::QvSmartPtr<QvExtension> const plain(new QvExtension);
    // A living extension without an implementation gives an empty handle too.
    handle = plain.get();
    EXPECT_FALSE(handle.isValid());
}

} // namespace
