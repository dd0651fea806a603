#pragma once

#include "QvData/DataTypes.h"
#include "QvData/Field.h"
#include "extensions/QvFactoryKey.h"
#include "objects/IObject.h"
#include "stations/IRoleFeature.h"

#include <cstddef>
#include <string>

namespace QvSim {

class ControlPreset;
class QvContentReference;

} // namespace QvSim

namespace QvContent {

/// What a machine offers to its operator: inputs and outputs that stand for fields inside the machine, so that devices
/// are mapped to it without knowing what is in there. A definition has the fields; a machine holds an instance of it,
/// made with QvObject::instantiate(), which links them.
///
/// Its one child is the default control preset. Belongs to the simulation thread.
class ControlInterface : public QvSim::IObject, public QvSim::IRoleFeature
{
public:
    static QvSim::QvFactoryKey const kFactoryKey;

    explicit ControlInterface(QvSim::QvObject* proxy);
    ~ControlInterface() override = 0;

    // Several inputs may have the same name, and several outputs: the functions that take a name find the first one.
    // Removing answers the former position, or QvExtension::kLastIndex when no field has the name.
    virtual bool addInput(std::string const& name, QvData::Types::DataTypeEnum type, std::size_t index) = 0;
    virtual std::size_t removeInput(std::string const& name) = 0;
    /// Null when no input has the name.
    virtual QvData::FieldBase* getInput(std::string const& name) = 0;
    virtual bool addOutput(std::string const& name, QvData::Types::DataTypeEnum type, std::size_t index) = 0;
    virtual std::size_t removeOutput(std::string const& name) = 0;
    virtual QvData::FieldBase* getOutput(std::string const& name) = 0;

    // In instances only. Inputs link inputs, and outputs link outputs; a path begins with "Inputs" or "Outputs".
    virtual bool link(std::string const& name, QvData::FieldBase* field) = 0;
    virtual bool link(
        std::string const& name, QvSim::QvContentReference const& extension, std::string const& fieldPath) = 0;
    virtual bool unlink(std::string const& name, QvData::FieldBase* field) = 0;
    virtual bool unlink(
        std::string const& name, QvSim::QvContentReference const& extension, std::string const& fieldPath) = 0;

    // In definitions only: an instance takes over the preset of its definition.
    virtual bool createDefaultControlPreset() = 0;
    virtual bool destroyDefaultControlPreset() = 0;
    virtual QvSim::QvSmartInterface<QvSim::ControlPreset> const& getDefaultControlPreset() const = 0;

    /// "owner.id": by this text device mappings name the control interface.
    virtual std::string getControlID() const = 0;

    /// Whether an input or output can have the type.
    static bool typeSupported(QvData::Types::DataTypeEnum type);

protected:
    QvData::Field<std::string> m_controlID;
};

} // namespace QvContent
