#pragma once

#include "FieldTreeWriter.h"
#include "FrameStatistics.h"
#include "ReplicatedFields.h"
#include "application/ISlaveDataProducer.h"
#include "extensions/QvSmartInterface.h"
#include "objects/ExtensionList.h"

#include <iosfwd>
#include <string>

namespace QvSim {

class SlaveData;
struct ReplicationContext;

/// Writes the payload of the frames: what the producers want to tell, then the replicated fields. A frame whose content
/// has the shape of the last one needs no memory. Belongs to the simulation thread.
class FrameWriter
{
public:
    using Producers = ExtensionList<QvSmartInterface<ISlaveDataProducer>>;

    FrameWriter(ReplicationContext& context, ReplicatedFields& fields, FrameStatistics& statistics);

    void write(SlaveData& frame, Producers& producers);
    void appendFullVectorFields(SlaveData& frame) const;

private:
    void _saveSlaveDataProducers(std::ostream& stream, Producers& producers);
    void publish(ISlaveDataProducer& producer, QvExtension const& extension);
    void _saveExtensionFields(std::ostream& stream, SlaveData& frame);
    void _serializeExtensionFieldsInfo(
        std::ostream& stream, ReplicatedFields::RawID const& key, std::size_t fieldCount);
    void writeRecords(ReplicatedFields::Block const& extension, std::size_t first, std::size_t last,
        std::ostream& stream, SlaveData& frame);
    void writeMeasured(ReplicatedFields::Block const& extension, std::ostream& stream, SlaveData& frame,
        FrameStatistics::ExtensionScope& scope);

    ReplicationContext& m_context;
    ReplicatedFields& m_fields;
    FrameStatistics& m_statistics;
    QvSerializationUtils::FieldTreeWriter m_valueWriter;
    Qv::QvArray<QvSmartInterface<ISlaveDataProducer>> m_askedProducers;
    /// What the last producer wrote.
    std::string m_published;
};

} // namespace QvSim
