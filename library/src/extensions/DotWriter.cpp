#include "extensions/DotWriter.h"

#include "Qv/QvConnectionBase.h"
#include "QvData/FieldBase.h"
#include "QvPlatform/Mutex.h"
#include "extensions/ImplementationAs.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"
#include "training/QvQHLInterface.h"

#include <algorithm>
#include <mutex>
#include <ostream>

namespace QvSim {
namespace {

// Compares with plain ranges instead of asking the locale. Bytes beyond ASCII, such as those of
// UTF-8 sequences, fail all three whether char is signed or not.
bool isLetterOrDigit(char character)
{
    return (character >= '0' && character <= '9') || (character >= 'A' && character <= 'Z') ||
           (character >= 'a' && character <= 'z');
}

/// The object may belong to another thread, which is building content with it.
std::string nameOf(Qv::QvBase const& object)
{
    // Extensions have a getter meant for calls from other threads; the mutex below serves the
    // remaining objects.
    if (auto const* const extension = dynamic_cast<QvExtension const*>(&object)) {
        return extension->getFieldsContainer()->_getNameOnAnyThread();
    }
    // A connection gets its name when it is first asked for it, and two threads may be writing graphs.
    static auto& mutex = *new QvPlatform::Mutex;
    std::lock_guard const lock(mutex);
    return object.getName();
}

std::string labelOf(Qv::QvBase const& object, std::string const& id)
{
    auto const* const extension = dynamic_cast<QvExtension const*>(&object);
    // Without an extension there is no owner to name, so the id serves as the label.
    if (!extension) {
        return id;
    }
    std::string const ownerName = extension->getFieldsContainer()->_getOwnerNameOnAnyThread();
    // An extension "Wheel" of the owner "Car" is shown as "Car.Wheel", or as "Wheel" when the
    // owner name is empty.
    return ownerName.empty() ? nameOf(object) : ownerName + "." + nameOf(object);
}

} // namespace

DotWriter::DotWriter() = default;

DotWriter::~DotWriter() = default;

void DotWriter::addConnection(Qv::QvConnectionBase* connection)
{
    // Checked before any node is made, so that a connection with an open end does not leave a lone
    // node behind.
    if (!connection || !connection->getSourceNode() || !connection->getSinkNode()) {
        return;
    }
    // Both nodes are told of their part in the connection, because colour and shape depend on
    // m_inputs and m_outputs.
    auto const source = getDotNode(connection->getSourceNode());
    source->addOutput();
    auto const sink = getDotNode(connection->getSinkNode());
    sink->addInput();
    // Connections with the same ends, feedback flag and type share one edge and only add their
    // names to its label.
    getDotEdge(source->getId(), sink->getId(), connection->isFeedback(), _getConnectionType(connection))
        ->addConnection(nameOf(*connection));
}

std::shared_ptr<DotWriter::DotNode> DotWriter::getDotNode(Qv::QvBase* object)
{
    std::string id = nameOf(*object);
    // An unquoted DOT identifier takes no punctuation or spaces: "Car::Door 1" becomes
    // "Car__Door_1". The label keeps the original characters.
    std::replace_if(
        id.begin(), id.end(), [](char character) { return !isLetterOrDigit(character); }, '_');
    // The lookup inserts a null pointer for a new id, which the next lines fill. Objects with the
    // same id share the node, and the first one sets its label and kind.
    auto& node = m_nodes[id];
    if (!node) {
        bool const isInterface = implementationAs<QvQHLInterface>(dynamic_cast<QvExtension*>(object)) != nullptr;
        node = std::make_shared<DotNode>(id, labelOf(*object, id), isInterface);
    }
    return node;
}

std::shared_ptr<DotWriter::DotEdge> DotWriter::getDotEdge(
    std::string const& sourceId, std::string const& sinkId, bool feedback, DotEdge::eConnectionType type)
{
    // The source alone, at the end, tells "A" to "BC" from "AB" to "C".
    std::string const key = sourceId + sinkId + "_" + std::to_string(type) + (feedback ? "_fb" : "") + '\0' + sourceId;
    auto& edge = m_edges[key];
    if (!edge) {
        edge = std::make_shared<DotEdge>(sourceId, sinkId, feedback, type);
    }
    return edge;
}

DotWriter::DotEdge::eConnectionType DotWriter::_getConnectionType(Qv::QvConnectionBase* connection)
{
    using namespace QvData::Types;
    QvData::FieldBase const* const source = connection->getSource();
    QvData::FieldBase const* const sink = connection->getSink();
    // The extensions at both ends may be known while a field is not; without both fields there are
    // no types to compare.
    if (!source || !sink) {
        return DotEdge::kOtherConnection;
    }
    FieldTypeEnum const from = source->getFieldType();
    FieldTypeEnum const to = sink->getFieldType();
    if (from == kOutput && to == kInput) {
        return DotEdge::kOutputToInput;
    }
    if (from == kInput && to == kInput) {
        return DotEdge::kInputToInput;
    }
    // Other pairs, such as input to output, share the remaining type.
    return from == kOutput && to == kOutput ? DotEdge::kOutputToOutput : DotEdge::kOtherConnection;
}

std::ostream& DotWriter::toDot(std::ostream& out) const
{
    out << "digraph G\n{\n";
    _getDirection(out);
    for (auto const& [id, node] : m_nodes) {
        out << '\t';
        node->toDot(out);
        out << '\n';
    }
    for (auto const& [key, edge] : m_edges) {
        out << '\t';
        edge->toDot(out);
        out << '\n';
    }
    // No line break follows the closing brace; a caller that writes on has to add it.
    return out << '}';
}

void DotWriter::_getDirection(std::ostream& out) const
{
    // Draws from left to right, so that sources tend to stand left of what they feed.
    out << "\trankdir=LR;\n";
}

// Nodes

DotWriter::DotNode::DotNode(std::string const& id, std::string const& label, bool isInterface)
    : m_id(id)
    , m_label(label)
    , m_isInterface(isInterface)
{
}

// The helpers write just the value of their attribute, while the names and separators stay here.
void DotWriter::DotNode::toDot(std::ostream& out) const
{
    out << m_id << "[label=";
    _getLabel(out);
    out << ",fillcolor=";
    _getFillColor(out);
    out << ",shape=";
    _getShape(out);
    out << ",style=";
    _getStyle(out);
    out << "];";
}

void DotWriter::DotNode::_getLabel(std::ostream& out) const
{
    // Quoted because the label, unlike the id, may contain dots and other punctuation.
    out << '"' << m_label << '"';
}

// Interfaces come first, whatever their connections. Otherwise a node with 0 inputs and 2 outputs
// is green, one with 2 inputs and 0 outputs red, and one with both blue-grey.
void DotWriter::DotNode::_getFillColor(std::ostream& out) const
{
    if (m_isInterface) {
        out << "lightblue3";
    } else if (m_inputs == 0) {
        out << "forestgreen";
    } else {
        out << (m_outputs == 0 ? "firebrick3" : "lightsteelblue4");
    }
}

// Sets pure sources apart, but not pure sinks: these are ellipses like the nodes in between, and
// only the colour tells them.
void DotWriter::DotNode::_getShape(std::ostream& out) const
{
    if (m_isInterface) {
        out << "box";
    } else {
        out << (m_inputs == 0 ? "rarrow" : "ellipse");
    }
}

void DotWriter::DotNode::_getStyle(std::ostream& out) const
{
    out << "filled";
}

// Edges

DotWriter::DotEdge::DotEdge(std::string const& sourceId, std::string const& sinkId, bool feedback, eConnectionType type)
    : m_sourceId(sourceId)
    , m_sinkId(sinkId)
    , m_feedback(feedback)
    , m_type(type)
{
}

void DotWriter::DotEdge::addConnection(std::string const& label)
{
    m_labels.push_back(label);
}

void DotWriter::DotEdge::toDot(std::ostream& out) const
{
    out << m_sourceId << " -> " << m_sinkId;
    _getAttributes(out);
    out << ';';
}

// The style and the options each end with a comma when they write anything. The label must stay
// last, since it is written in every case and closes the list.
void DotWriter::DotEdge::_getAttributes(std::ostream& out) const
{
    out << '[';
    _getStyle(out);
    _getOptions(out);
    out << "label=\"";
    for (std::string const& label : m_labels) {
        // Writes a backslash and an n, which Graphviz turns into a line break within the label, so
        // each connection gets its own line.
        out << label << "\\n";
    }
    out << "\"]";
}

void DotWriter::DotEdge::_getStyle(std::ostream& out) const
{
    if (m_feedback) {
        out << "style=dashed,";
    }
}

void DotWriter::DotEdge::_getOptions(std::ostream& out) const
{
    struct Options
    {
        char const* color;
        char const* arrowhead;
    };

    // Indexed by the connection type, so the rows must keep the order of eConnectionType, and a
    // new type needs a new row. A null colour means that the edge keeps the defaults of Graphviz.
    static constexpr Options kOptions[] = {
        {nullptr, nullptr}, {"darkorchid4", "dot"}, {"blue3", "dot"}, {"wheat4", "diamond"}};
    Options const& options = kOptions[m_type];
    if (options.color) {
        // A weight of 0 lets the layout stretch these edges, so that they hardly pull their nodes
        // together.
        out << "weight=0,color=" << options.color << ",fontcolor=" << options.color
            << ",arrowhead=" << options.arrowhead << ',';
    }
}

} // namespace QvSim
