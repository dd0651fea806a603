/*
 * Writes a snapshot of a content serialization for debugging: the mode and time, the fields that
 * this process owns, the given fields with the far ends of their connections, and the vectors that
 * have serializers. The text goes to one file, and the memory of each listed vector to a binary
 * file of its own. The given fields are kept as pointers and followed only in write(), so they
 * must be alive then.
 */
#include "SerializationStateDump.h"

#include "Qv/PortableStream.h"
#include "Qv/QvConnectionBase.h"
#include "QvData/VectorBase.h"
#include "QvPlatform/Directory.h"
#include "ReplicationContext.h"
#include "application/QvApplication.h"
#include "distribution/VectorSerializer.h"
#include "objects/QvObject.h"

#include <exception>
#include <fstream>
#include <utility>

namespace QvSim {

namespace {

using QvData::FieldBase;

std::string describe(FieldBase const& field)
{
    QvExtension const* const extension = field.getOwnerExtension();
    return (extension ? extension->getName() : std::string()) + ": " + field.getPath();
}

void writeOtherEnd(std::ostream& out, char const* arrow, FieldBase const* end)
{
    // An end without an extension is left out. Example: a sink with the path Output.Speed in an
    // extension named Drive is written as "-->Drive: Output.Speed".
    if (end && end->getOwnerExtension()) {
        out << "        " << arrow << describe(*end) << std::endl;
    }
}

} // namespace

SerializationStateDump::SerializationStateDump(
    ReplicationContext const& context, FieldOwnership const& ownership, Fields fields)
    : m_context(context)
    , m_ownership(ownership)
    , m_fields(std::move(fields))
{
}

void SerializationStateDump::write(std::string const& fileName) const
{
    try {
        // The sections end their lines with std::endl, which flushes them. When a later section
        // throws, the lines before it are already in the file.
        Qv::PortableStream<std::ofstream> out(fileName);
        writeState(out);
        writeOwnedFields(out);
        out << std::endl
            << std::endl
            << "QvContentSerialization " << (m_context.isMaster() ? "saved" : "restored") << " fields: " << std::endl;
        for (FieldBase const* const field : m_fields) {
            writeField(out, *field);
        }
        writeVectors(out, fileName);
    } catch (std::exception const&) {
        // What is in the file may still help.
    }
}

void SerializationStateDump::writeState(std::ostream& out) const
{
    // Two labels cover all modes: whatever is not the master, a standalone process included, is
    // written as slave.
    out << "Network mode: " << (m_context.isMaster() ? "master" : "slave") << std::endl;
    if (QvApplication const* const application = m_context.mApplication) {
        // This is the application's number, not mFrame of the context, which goes on in every
        // mode. The two may differ.
        out << "Frame number: " << application->getFrame() << std::endl;
        out << "Simulation Time: " << application->getSimulationTime() << std::endl;
    }
}

void SerializationStateDump::writeOwnedFields(std::ostream& out) const
{
    out << "QvContentSerialization owned fields: " << std::endl;
    for (auto const& field : m_ownership.findOwnFields()) {
        if (field->getOwnerExtension()) {
            out << "    " << describe(*field) << std::endl;
        }
    }
}

void SerializationStateDump::writeField(std::ostream& out, FieldBase const& field)
{
    out << "    " << describe(field) << std::endl;
    for (Qv::QvConnectionBase const* const connection : field._getOutgoingConnections()) {
        if (connection) {
            writeOtherEnd(out, "-->", connection->getSink());
        }
    }
    for (Qv::QvConnectionBase const* const connection : field._getIncomingConnections()) {
        writeOtherEnd(out, "<--", connection->getSource());
    }
}

void SerializationStateDump::writeVectors(std::ostream& out, std::string const& fileName) const
{
    out << "QvContentSerialization vector fields: " << std::endl;
    QvPlatform::Directory const folder{QvPlatform::File(fileName)};
    // Without the folder the section keeps its heading but lists no vectors.
    if (!folder.exists()) {
        return;
    }
    for (auto const& [reference, serializer] : m_context.mVectorSerializers) {
        // Reading its memory changes no element.
        auto* const vector = const_cast<QvData::VectorBase*>(reference.get());
        // The key is null once its vector has died, and the entry stays until forgetLostVectors()
        // runs. Such entries are skipped, like vectors without an extension.
        QvExtension const* const extension = vector ? vector->getOwnerExtension() : nullptr;
        if (!extension) {
            continue;
        }
        QvObject const* const owner = extension->getOwner();
        std::string const label = (owner ? owner->getName() : std::string()) + "." + extension->getName();
        std::string const path = vector->getPath();
        // Example: the owner Robot, the extension Drive and the path Output.Points give
        // Robot.Drive.Output.Points.bin. Without an owner the name begins with the dot.
        std::string const binaryName = folder.toNativePath() + label + "." + path + ".bin";
        std::size_t const size = vector->getRawMemorySize();
        out << "    " << label << ", " << path << ", vector serializer address=" << serializer
            << ", vector address=" << vector << ", size=" << size << ": " << binaryName << std::endl;
        // The temporary stream closes at the end of the statement, so one file is closed before
        // the next vector's turn. Binary mode keeps the bytes as they lie in memory.
        std::ofstream(binaryName, std::ios::binary)
            .write(static_cast<char const*>(vector->getRawMemory()), static_cast<std::streamsize>(size));
    }
}

} // namespace QvSim
