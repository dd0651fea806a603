#pragma once

#include <cstdint>
#include <iosfwd>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace Qv {

class QvBase;
class QvConnectionBase;

} // namespace Qv

namespace QvSim {

/// Writes connections as a Graphviz text: a node for each extension, an edge for each group of connections that join
/// the same two extensions in the same way. Lives for one text and one thread.
class DotWriter
{
public:
    class DotNode
    {
    public:
        DotNode(std::string const& id, std::string const& label, bool isInterface);

        std::string const& getId() const { return m_id; }

        void addInput() { ++m_inputs; }

        void addOutput() { ++m_outputs; }

        void toDot(std::ostream& out) const;

    private:
        void _getLabel(std::ostream& out) const;
        void _getFillColor(std::ostream& out) const;
        void _getShape(std::ostream& out) const;
        void _getStyle(std::ostream& out) const;

        std::string m_id;
        std::string m_label;
        int m_inputs = 0;
        int m_outputs = 0;
        bool m_isInterface;
    };

    class DotEdge
    {
    public:
        enum eConnectionType : std::int32_t
        {
            kOutputToInput = 0,
            kInputToInput = 1,
            kOutputToOutput = 2,
            kOtherConnection = 3
        };

        DotEdge(std::string const& sourceId, std::string const& sinkId, bool feedback, eConnectionType type);

        void addConnection(std::string const& label);
        void toDot(std::ostream& out) const;

    private:
        void _getAttributes(std::ostream& out) const;
        void _getStyle(std::ostream& out) const;
        void _getOptions(std::ostream& out) const;

        std::string m_sourceId;
        std::string m_sinkId;
        std::vector<std::string> m_labels;
        bool m_feedback;
        eConnectionType m_type;
    };

    DotWriter();
    virtual ~DotWriter();

    /// Connections that lack an extension at one end are left out.
    void addConnection(Qv::QvConnectionBase* connection);
    std::ostream& toDot(std::ostream& out) const;

    std::shared_ptr<DotNode> getDotNode(Qv::QvBase* object);
    std::shared_ptr<DotEdge> getDotEdge(
        std::string const& sourceId, std::string const& sinkId, bool feedback, DotEdge::eConnectionType type);

private:
    static DotEdge::eConnectionType _getConnectionType(Qv::QvConnectionBase* connection);
    void _getDirection(std::ostream& out) const;

    std::map<std::string, std::shared_ptr<DotNode>> m_nodes;
    std::map<std::string, std::shared_ptr<DotEdge>> m_edges;
};

} // namespace QvSim
