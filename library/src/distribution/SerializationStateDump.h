#pragma once

#include "FieldOwnership.h"
#include "QvData/FieldBase.h"

#include <iosfwd>
#include <string>
#include <vector>

namespace QvSim {

struct ReplicationContext;

/// Writes what a content serialization knows into a text file, for the search for errors, and the elements of each
/// vector that travels in frames into a file beside it. Belongs to the simulation thread.
class SerializationStateDump
{
public:
    using Fields = std::vector<QvData::FieldBase const*>;

    /// The fields are those of the frames that this process writes or reads.
    SerializationStateDump(ReplicationContext const& context, FieldOwnership const& ownership, Fields fields);

    /// A file that cannot be written is not reported.
    void write(std::string const& fileName) const;

private:
    void writeState(std::ostream& out) const;
    void writeOwnedFields(std::ostream& out) const;
    static void writeField(std::ostream& out, QvData::FieldBase const& field);
    void writeVectors(std::ostream& out, std::string const& fileName) const;

    ReplicationContext const& m_context;
    FieldOwnership const& m_ownership;
    Fields m_fields;
};

} // namespace QvSim
