#pragma once

#include "objects/QvContentID.h"

#include <cstdint>

/// Content ids that follow from others: all processes give the same ones to the same content.
namespace QvSim {

class QvExtension;
class QvObject;

/// The id or, when an extension has it already, one derived from it.
QvContentID findFreeID(QvContentID id);

/// The id of a part in a copy of the object around it. It follows from the ids alone: the part may have another name in
/// each copy, and a copy of a copy gives the same ids as one of the original.
QvContentID makePartID(QvContentID const& copy, QvContentID const& original, QvContentID const& part);

/// The same id for the same place in the content tree.
QvContentID idFromPath(QvExtension const& extension);

/// Gives the object and everything below it the ids of their paths.
void setPathIDs(QvObject& object);

/// Gives the extension that id or, when another one has it, a free one. What is below gets the ids of the parts of a
/// copy.
void setFreeID(QvExtension& extension, QvContentID const& wanted);

/// The object in whose file the extension lies. Null for the root of a document, which an application may hold.
QvObject* getFileOwner(QvExtension const& extension);

/// Gives an extension that was moved the id of its present place: it names the file of the document, and no longer
/// follows from the id of an instance that the extension has left. Moving it does not do that, because modules and
/// states find it by the id that it had: it is done when the document is saved, and earlier when somebody needs the new
/// id or the former one.
void followDocument(QvExtension& extension);

/// To be called for what has come into an object. When it has left an instance, the registry finds it from now on by
/// the raw id that it has and by the one that followDocument() gives it: other processes may call that earlier, or
/// never.
void noteLeaving(QvExtension& moved);

/// Calls followDocument() for all below `top` that has left its instance: the definition of that instance still has a
/// part with the same id.
void adoptParts(QvExtension& top);

/// Gives a new child, or a part of it, another id when other content in the document has its raw id, or would have it
/// in an instance: only these tell the parts of instances apart. Copied files share them, and so do moved content and
/// what undo brings back.
void makeDistinct(QvExtension& added);

/// Whether both ids are those of the same content, and `stored` is the older one: the document may have got its first
/// file since, the content may have been moved to another document, or undo may have brought it back, and the
/// definition of the instance around the content may have come into another file.
bool isFormerID(QvContentID const& stored, QvContentID const& present);

/// The extension that has the id, or had it when the id was stored. Null when there is none. For an id from a file this
/// needs all of the file's content: before that, the search may find the same content of another document.
QvExtension* findContent(QvContentID const& id);

/// While it lives, content gets ids on this thread that it has only until then, as a part of a document does while it
/// is written to a file of its own. References that lead to the content follow it. Those that wait for the content of
/// that file go on waiting: otherwise they would belong to the document afterwards.
class LentIDs
{
public:
    LentIDs();
    LentIDs(LentIDs const&) = delete;
    LentIDs& operator=(LentIDs const&) = delete;
    ~LentIDs();

    /// Null when the ids of this thread's content stay.
    static LentIDs* getCurrent();

    /// Another one each time.
    std::uint32_t getNumber() const { return m_number; }

    /// To be called for a reference that waits for one of the ids.
    void noteWaiting() { m_areAwaited = true; }

    bool areAwaited() const { return m_areAwaited; }

private:
    LentIDs* m_outer;
    std::uint32_t m_number;
    bool m_areAwaited = false;
};

/// Gives new ids to an extension without an owner, which somebody has kept of former content, and to all below it.
/// References to the former ids do not follow it, unless they belong to it: they wait for the next content that has
/// these ids. The caller holds the extension.
void leaveIDs(QvExtension& kept);

/// Call this before loaded or synchronised content gets `id`: whatever else has that id gets another one. References to
/// content in a document follow it to its new id. References to content that somebody has kept without an owner wait
/// for `successor`, which is null while it is not made yet.
void releaseID(QvContentID const& id, QvExtension const* successor);

/// Does the same inside a document that is being read. `reader` is the extension that gets the id, or its owner. A part
/// of an object from another file may have the id, because it was read first: references wait for the successor.
void releaseIDInDocument(QvContentID const& id, QvExtension const& reader);

/// Gives an object from another file the id `wanted` in the document around `owner`, and its parts the ids that follow
/// from it. What the document itself holds keeps its ids: only a part whose id it has gets another one.
void takeIDs(QvExtension& object, QvContentID const& wanted, QvExtension const& owner);

} // namespace QvSim
