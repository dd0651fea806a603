/*
 * Follows an implementation through its life on an extension: creation, replacement, loading,
 * synchronization and the search for its owner. Implementation records what its callbacks receive
 * and can be told to throw, and StoredFields plays the part of the data from a file. A loading
 * test sets the key, creates the implementation if it wants one, fills in the version and private
 * data, and then calls _loadImplementation(). Where no real implementation exists,
 * implementationOf() supplies an empty one that must not count as real or cost any stored data.
 */
#include "extensions/IExtension.h"

#include "QvData/Container.h"
#include "RecordedLog.h"
#include "extensions/ImplementationAs.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/QvSmartInterface.h"
#include "objects/IObject.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sstream>
#include <stdexcept>

namespace {

using namespace QvSim;
using testing::ElementsAre;

// The cast to a reference throws std::bad_cast if the field has another type, so a wrong field
// ends the test instead of giving a wrong number.
QvData::Field<double>& asReal(QvData::FieldBase& field)
{
    return dynamic_cast<QvData::Field<double>&>(field);
}

class Implementation : public IExtension
{
public:
    // The counter behind `living` has to outlive the object, since the destructor writes to it.
    // The input registers itself with the container of the proxy, which is how the extension comes
    // to own a field called "speed".
    Implementation(QvExtension* proxy, int version, int* living = nullptr)
        : IExtension(proxy, version)
        , m_living(living)
        , speed("speed", 0.0, proxy->getInputContainer())
    {
        if (m_living) {
            ++*m_living;
        }
    }

    ~Implementation() override
    {
        if (m_living) {
            --*m_living;
        }
    }

    void onLoading(QvData::Container& data, int version) override
    {
        // The version is noted before the throw, and the doubling comes after it, so a failed call
        // leaves the stored value as it was.
        loadingVersion = version;
        if (throws) {
            throw std::runtime_error("bad data");
        }
        // Changes the stored data and not the own field: a stored 7 becomes 14 here and reaches
        // `speed` when the data is taken over.
        auto& stored = asReal(data["Inputs"]["speed"]);
        stored = stored.getValue() * 2;
    }

    void onLoaded(std::istream& stream, int version) override
    {
        // Reads the stream even when the call is going to fail, so that a test can tell whether
        // the extension keeps its text after a partial read.
        stream >> privateData;
        loadedVersion = version;
        if (throws) {
            // An int is no std::exception and carries no message, which leads to the other log
            // text.
            throw 5;
        }
    }

    void onSynchronized(IExtension const& other) override { synchronizedWith = &other; }

private:
    int* m_living;

public:
    QvData::Field<double> speed;
    bool throws = false;
    int loadingVersion = 0;
    int loadedVersion = 0;
    std::string privateData;
    IExtension const* synchronizedWith = nullptr;
};

/// What a file holds for an extension with an input "speed".
class StoredFields
{
public:
    StoredFields()
        : m_inputs("Inputs", &container)
        , m_speed("speed", 7.0, &m_inputs)
        , m_extra("extra", 3.0, &m_inputs)
    {
        // Allocated on its own because the container deletes it, as the next line arranges. The
        // other fields are members and go with this object.
        auto* const errors = new QvData::FieldArray<QvData::Field<std::string>>("Errors", &container);
        errors->_setDeletable(true);
        errors->add() = "an error of former times";
    }

    // Stands before the fields, which register with it when they are constructed and are destroyed
    // before it.
    QvData::Container container;

private:
    QvData::Container m_inputs;
    QvData::Field<double> m_speed;
    QvData::Field<double> m_extra;
};

// Sets nothing but the key, which the messages and the error text quote. It has no implementation
// yet, and no data has been loaded.
Qv::QvSmartPtr<QvExtension> makeLoadedExtension()
{
    Qv::QvSmartPtr<QvExtension> extension(new QvExtension);
    extension->_setCreationKey(
        QvFactoryKey(QvUuid("48e129a4-935b-4ead-8d55-6cb58c6bad92"), "Simulation", "Pump", "PumpPlugin"));
    return extension;
}

// Belongs after the creation of an implementation, because a new implementation empties the
// internal data.
void fillLoaded(QvExtension& extension)
{
    extension._setLoadedVersion(4);
    extension._setInternalData("secret");
}

TEST(IExtension, IsReplacedByAnEmptyOneWhereAPluginIsMissing)
{
    Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
    EXPECT_FALSE(extension->getIExtension());
    // The empty implementation is made on demand. The extension keeps it, so a second call returns
    // the same one, yet hasImplementation() still says no.
    IExtension* const standIn = implementationOf(extension.get());
    ASSERT_TRUE(standIn);
    EXPECT_FALSE(extension->hasImplementation());
    EXPECT_EQ(implementationOf(extension.get()), standIn);
    EXPECT_FALSE(implementationAs<IObject>(extension.get()));
    EXPECT_FALSE(implementationOf(nullptr));
}

TEST(IExtension, TakesThePlaceOfTheImplementationBefore)
{
    // Declared outside the block so that the destructor of the last implementation can still count
    // down when the extension ends.
    int living = 0;
    {
        Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
        new Implementation(extension.get(), 3, &living);
        EXPECT_EQ(extension->getImplementationVersion(), 3u);
        fillLoaded(*extension);
        extension->_getDynamicFields().push_back({"field", "id"});

        // Creating the second one destroys the first, so the count stays at 1, and pointers to the
        // first are invalid from here on. The private data and the dynamic fields belonged to the
        // first and go with it.
        auto* const second = new Implementation(extension.get(), 5, &living);
        EXPECT_EQ(living, 1);
        EXPECT_EQ(extension->getIExtension(), second);
        EXPECT_EQ(extension->getImplementationVersion(), 5u);
        EXPECT_EQ(extension->getInternalData(), "");
        EXPECT_TRUE(extension->getDynamicFields().empty());
    }
    EXPECT_EQ(living, 0);
}

// Throws after the base class has been constructed with the proxy. The language then runs the base
// destructor but not the one of this class, so any tie to the proxy has to be undone in the base.
class FailingImplementation : public IExtension
{
public:
    explicit FailingImplementation(QvExtension* proxy)
        : IExtension(proxy, 1)
    {
        throw std::runtime_error("no device");
    }

    ~FailingImplementation() override = default;
};

TEST(IExtension, LeavesNothingBehindWhenItsConstructorThrows)
{
    Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
    EXPECT_THROW(new FailingImplementation(extension.get()), std::runtime_error);
    EXPECT_FALSE(extension->getIExtension());
    EXPECT_FALSE(extension->hasImplementation());
}

TEST(IExtension, ReceivesTheStoredFieldsAndItsPrivateData)
{
    auto const extension = makeLoadedExtension();
    auto* const implementation = new Implementation(extension.get(), 5);
    fillLoaded(*extension);
    StoredFields stored;
    extension->_loadImplementation(&stored.container);

    // The stored 7 was doubled in onLoading() before it was taken over.
    EXPECT_EQ(implementation->speed.getValue(), 14.0);
    // Both callbacks get the version of the stored data, 4, and not the 5 of the implementation.
    EXPECT_EQ(implementation->loadingVersion, 4);
    EXPECT_EQ(implementation->loadedVersion, 4);
    EXPECT_EQ(implementation->privateData, "secret");
    // Once onLoaded() has read the private data without a failure, the extension no longer keeps
    // it.
    EXPECT_EQ(extension->getInternalData(), "");
    // The stored error of former times is not brought back.
    EXPECT_EQ(extension->getErrorCount(), 0u);
}

TEST(IExtension, KeepsWhatItCouldNotReadWhenItThrows)
{
    auto const extension = makeLoadedExtension();
    auto* const implementation = new Implementation(extension.get(), 5);
    implementation->throws = true;
    fillLoaded(*extension);
    StoredFields stored;
    RecordedLog const log(Qv::eLogWarn);
    extension->_loadImplementation(&stored.container);

    // The failure in onLoading() does not stop the transfer: the stored 7 arrives without the
    // doubling.
    EXPECT_EQ(implementation->speed.getValue(), 7.0);
    EXPECT_EQ(extension->getInternalData(), "secret");
    // One message for each callback shows that onLoaded() is still called after onLoading() has
    // failed.
    ASSERT_EQ(log.messages().size(), 2u);
    EXPECT_EQ(log.messages()[0].text, "QvExtension: fatal error in 'Pump' onLoading() [bad data]\n");
    EXPECT_EQ(log.messages()[1].text, "QvExtension: unhandled exception in 'Pump' onLoaded()\n");
}

TEST(IExtension, CanBeMissingWithoutLossOfStoredData)
{
    auto const extension = makeLoadedExtension();
    fillLoaded(*extension);
    extension->_setInterfaceVersions({{"IMobile", 620141030}});
    StoredFields stored;
    extension->_loadImplementation(&stored.container);
    // Asks for the empty implementation after loading. Unlike a real one, it must not clear the
    // data that is checked below.
    implementationOf(extension.get());

    // Nobody has declared these inputs here, so they come from the stored data alone.
    EXPECT_EQ(asReal(extension->getInput("speed")).getValue(), 7.0);
    EXPECT_EQ(asReal(extension->getInput("extra")).getValue(), 3.0);
    EXPECT_EQ(extension->getInternalData(), "secret");
    EXPECT_EQ(extension->getInterfaceVersions().size(), 1u);
    // The only error is the new one about the implementation that could not be created; the stored
    // one does not show up.
    EXPECT_EQ(extension->getAllErrors(false),
        "Pump: Unable to create Simulation.Pump {48e129a4-935b-4ead-8d55-6cb58c6bad92}\n");
}

TEST(IExtension, IsSynchronizedWithRealImplementationsOnly)
{
    auto const extension = makeLoadedExtension();
    auto* const implementation = new Implementation(extension.get(), 5);
    auto const other = makeLoadedExtension();

    // Neither null nor the empty implementation of another extension reaches onSynchronized().
    extension->_synchronizeImplementation(nullptr);
    extension->_synchronizeImplementation(implementationOf(other.get()));
    EXPECT_FALSE(implementation->synchronizedWith);

    auto* const source = new Implementation(other.get(), 5);
    extension->_synchronizeImplementation(source);
    EXPECT_EQ(implementation->synchronizedWith, source);
}

TEST(IExtension, FindsTheImplementationOfItsOwner)
{
    Qv::QvSmartPtr<QvObject> const owner(new QvObject);
    Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
    auto const* const implementation = implementationOf(extension.get());
    // The implementation is fetched before its extension has an owner, so the parent has to be
    // looked up at the time of the call.
    EXPECT_FALSE(implementation->getParent().isValid());
    owner->add(extension);
    EXPECT_EQ(implementation->getParent().get(), owner->getIObject());
    EXPECT_EQ(implementation->getParent().getObject(), owner.get());
}

} // namespace
