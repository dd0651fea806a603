/*
 * Declares the concrete control interface, which offers named inputs and outputs, links them to
 * fields inside a machine and holds one default preset as its child. Fields and preset are set up
 * in a definition; the instance made from it does the linking.
 */
#pragma once

#include "extensions/QvSmartInterface.h"
#include "objects/IMechanismAddOn.h"
#include "objects/ISceneAddOn.h"
#include "stations/ControlInterface.h"

namespace QvData {

class Proxy;

} // namespace QvData

namespace QvContent {

/// The control interface that its factory key makes. Mechanisms and scenes take it on top of their parts.
class ControlInterfaceImplementation : public ControlInterface, public QvDynamics::IMechanismAddOn, public ISceneAddOn
{
public:
    explicit ControlInterfaceImplementation(QvSim::QvObject* proxy);
    ~ControlInterfaceImplementation() override;

    // The argument is the definition that an instance follows, and whose preset it takes over
    // instead of creating one.
    void onSynchronized(QvSim::IExtension const& definition) override;

    bool isCompatible(QvSim::QvExtension* extension) const override;
    bool onExtensionAdded(QvSim::QvExtension* extension) override;
    void onExtensionRemoved(QvSim::QvExtension* extension) override;

    bool addInput(std::string const& name, QvData::Types::DataTypeEnum type, std::size_t index) override;
    std::size_t removeInput(std::string const& name) override;
    QvData::FieldBase* getInput(std::string const& name) override;
    bool addOutput(std::string const& name, QvData::Types::DataTypeEnum type, std::size_t index) override;
    std::size_t removeOutput(std::string const& name) override;
    QvData::FieldBase* getOutput(std::string const& name) override;
    // Inputs link only inputs and outputs only outputs, so the role of the given field settles
    // which of the two the name stands for.
    bool link(std::string const& name, QvData::FieldBase* field) override;
    bool link(
        std::string const& name, QvSim::QvContentReference const& extension, std::string const& fieldPath) override;
    bool unlink(std::string const& name, QvData::FieldBase* field) override;
    bool unlink(
        std::string const& name, QvSim::QvContentReference const& extension, std::string const& fieldPath) override;
    bool createDefaultControlPreset() override;
    bool destroyDefaultControlPreset() override;
    QvSim::QvSmartInterface<QvSim::ControlPreset> const& getDefaultControlPreset() const override;
    std::string getControlID() const override;

private:
    // Tells apart the two kinds of object: linking needs an instance, creating or destroying the
    // default preset a definition.
    bool isInstance() const;
    /// The input or the output of that name; null when it cannot be linked.
    QvData::Proxy* findLinkable(std::string const& name, QvData::Types::FieldTypeEnum role);
    // Takes the role from the start of the path: "Inputs" asks for an input of that name,
    // "Outputs" for an output.
    QvData::Proxy* findLinkable(std::string const& name, std::string const& fieldPath);

    QvSim::QvSmartInterface<QvSim::ControlPreset> m_defaultControlPreset;
};

} // namespace QvContent
