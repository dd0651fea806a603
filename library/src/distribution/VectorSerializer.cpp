/*
 * Sends the elements of a vector as a header and segments of raw bytes and puts them together at
 * the other end. Both ends keep a copy beside the vector: the writer finds by it what has changed,
 * the reader receives into it before the live vector is touched. Small vectors and those with
 * another number of items go whole, others as changes with a rolling refresh. When the number of
 * items changes, the reader collects segments in separate memory and shows the vector only once
 * they cover all of it.
 */
#include "distribution/VectorSerializer.h"

#include "QvData/VectorBase.h"
#include "QvPlatform/Directory.h"
#include "QvPlatform/File.h"
#include "QvPlatform/Filesystem.h"
#include "QvPlatform/Process.h"
#include "Records.h"
#include "VectorItems.h"
#include "extensions/QvExtension.h"
#include "objects/QvObject.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <limits>
#include <new>

namespace QvSim::QvSerializationUtils {

namespace {

constexpr std::size_t kLargestMemory = std::numeric_limits<std::uint32_t>::max();

// The refresh sends a large vector again about every 60 frames.
constexpr std::uint32_t kRefreshFrames = 60;
// In bytes for one frame. Above about 614400 bytes, 60 times this, a full round takes more than 60
// frames.
constexpr std::uint32_t kLargestRefresh = 10240;

struct Header
{
    std::uint32_t itemCount = 0;
    std::uint32_t segmentCount = 0;
    std::uint32_t payloadSize = 0;
};

using Segment = VectorSerializer::SegmentDefinition;

std::uint64_t payloadSizeOf(std::vector<Segment> const& segments)
{
    std::uint64_t size = 0;
    for (Segment const& segment : segments) {
        size += sizeof(Segment) + segment.length;
    }
    return size;
}

char* memoryOf(QvData::VectorBase& vector)
{
    return static_cast<char*>(vector.getRawMemory());
}

} // namespace

bool VectorSerializer::mDumpInitialVectorContent = false;
std::string VectorSerializer::mDumpInitialVectorContentFilter;

VectorSerializer::VectorSerializer(QvData::VectorBase* vector)
    : m_vector(vector)
{
    if (vector) {
        m_copy.reset(static_cast<QvData::VectorBase*>(vector->clone(nullptr)));
        m_copy->enableIncrementalDataTransfer(false);
    }
}

VectorSerializer::~VectorSerializer() = default;

bool VectorSerializer::serialize(std::ostream& stream, bool complete)
{
    ByteWriter bytes(stream);
    return serialize(bytes, complete);
}

// Returns whether the whole vector has been written; false also when there is no valid vector or
// it is too large.
bool VectorSerializer::serialize(ByteWriter& bytes, bool complete)
{
    if (!m_vector || !m_vector->isValid()) {
        return false;
    }
    std::size_t const count = m_vector->size();
    std::size_t const size = m_vector->getRawMemorySize();
    if (size > kLargestMemory) {
        bytes.fail();
        return false;
    }

    // Asked before the copy is filled below, after which it is no longer empty.
    bool const dump = mDumpInitialVectorContent && count != 0 && m_copy->size() == 0;
    // The copy is kept up to date for large vectors only.
    bool const large = size > kAlwaysCompleteSize;
    // m_sentCount is needed beside the size of the copy: when a vector of 5000 items shrinks to a
    // few, the copy keeps 5000, as small vectors do not reach it. Back at 5000 items, the copy
    // would seem to fit, though the slaves hold only a few.
    complete = complete || m_sendWhole || !large || count != m_copy->size() || count != m_sentCount;
    if (complete && large) {
        m_copy->copyValue(*m_vector);
    }
    m_sendWhole = false;
    m_sentCount = count;
    if (dump) {
        _dumpInitialVectorContent();
    }
    if (count == 0) {
        bytes.put(Header{});
        return complete;
    }

    m_segments.clear();
    if (complete) {
        m_segments.push_back({0, static_cast<std::uint32_t>(size)});
    } else {
        if (m_vector->isTracking()) {
            addRecordedChanges();
        } else {
            addChangedChunks();
        }
        addRollingRefresh();
    }
    // After the changes have been turned into segments. A whole vector contains them too, so they
    // are cleared in both cases.
    m_vector->clearChanges();
    writeSegments(bytes);
    return complete;
}

void VectorSerializer::writeSegments(ByteWriter& bytes) const
{
    std::uint64_t const payloadSize = payloadSizeOf(m_segments);
    if (payloadSize > kLargestMemory) {
        bytes.fail();
        return;
    }
    bytes.put(Header{static_cast<std::uint32_t>(m_vector->size()), static_cast<std::uint32_t>(m_segments.size()),
        static_cast<std::uint32_t>(payloadSize)});
    for (Segment const& segment : m_segments) {
        bytes.put(segment);
        bytes.write(memoryOf(*m_vector) + segment.offset, segment.length);
    }
}

// Uses neither the copy nor the state of a serializer, so the frames that follow are not affected.
void VectorSerializer::serializeWhole(QvData::VectorBase& vector, ByteWriter& bytes)
{
    std::size_t const size = vector.getRawMemorySize();
    if (size > kLargestMemory - sizeof(Segment)) {
        bytes.fail();
    } else if (size == 0) {
        bytes.put(Header{});
    } else {
        Segment const whole{0, static_cast<std::uint32_t>(size)};
        bytes.put(Header{static_cast<std::uint32_t>(vector.size()), 1, whole.length + std::uint32_t(sizeof whole)});
        bytes.put(whole);
        bytes.write(vector.getRawMemory(), size);
    }
}

// Compares the live vector with the copy and brings the copy up to date, so that a change is sent
// once. It divides by the number of items, which is not 0 here: serialize returns earlier for an
// empty vector.
void VectorSerializer::addChangedChunks()
{
    std::size_t const size = m_vector->getRawMemorySize();
    std::size_t const chunkSize = 1024 + 1024 % (size / m_vector->size());
    char const* const live = memoryOf(*m_vector);
    char* const copy = memoryOf(*m_copy);
    for (std::size_t offset = 0; offset < size; offset += chunkSize) {
        // The last chunk is shorter: with chunks of 1024, 5000 bytes end in one of 904.
        std::size_t const length = std::min(chunkSize, size - offset);
        if (std::memcmp(copy + offset, live + offset, length) != 0) {
            std::memcpy(copy + offset, live + offset, length);
            m_segments.push_back({static_cast<std::uint32_t>(offset), static_cast<std::uint32_t>(length)});
        }
    }
}

void VectorSerializer::addRecordedChanges()
{
    std::size_t const itemSize = m_vector->getRawMemorySize() / m_vector->size();
    for (QvData::VectorBase::Change const& change : m_vector->getChanges()) {
        // A change is a range of items without its end: start 10 and end 13 with items of 4 bytes
        // give offset 40 and length 12.
        std::size_t const offset = itemSize * change.start;
        std::size_t const length = itemSize * (change.end - change.start);
        // Keeps the copy right for a later comparison, should tracking end.
        std::memcpy(memoryOf(*m_copy) + offset, memoryOf(*m_vector) + offset, length);
        m_segments.push_back({static_cast<std::uint32_t>(offset), static_cast<std::uint32_t>(length)});
    }
}

/// Adds the next part of the vector, changed or not. So a slave that has missed a frame or has joined late has the
/// whole vector after some time.
void VectorSerializer::addRollingRefresh()
{
    std::uint32_t const size = static_cast<std::uint32_t>(m_vector->getRawMemorySize());
    std::int64_t room = std::min(size / kRefreshFrames, kLargestRefresh);

    if (m_refreshCursor > size) {
        m_refreshCursor = 0;
    }
    if (m_refreshCursor + room > size) {
        // With 60000 bytes, room for 1000 and the cursor at 59500, the last 500 go first and what
        // remains of the room begins again at 0. With the cursor right at the end the first
        // segment is empty, which the reader passes over.
        std::uint32_t const rest = size - m_refreshCursor;
        m_segments.push_back({m_refreshCursor, rest});
        m_refreshCursor = 0;
        room -= rest + sizeof(Segment);
        if (room <= 0) {
            return;
        }
    }
    m_segments.push_back({m_refreshCursor, static_cast<std::uint32_t>(room)});
    m_refreshCursor += static_cast<std::uint32_t>(room);
}

void VectorSerializer::deserialize(std::istream& stream, bool apply)
{
    ByteReader bytes(stream);
    deserialize(bytes, apply);
}

void VectorSerializer::deserialize(ByteReader& bytes, bool apply)
{
    auto const header = bytes.get<Header>();
    if (bytes.hasFailed()) {
        return;
    }
    if (!apply || !m_vector) {
        bytes.skip(header.payloadSize);
        return;
    }
    std::uint64_t const size = std::uint64_t(header.itemCount) * itemSizeOf(m_vector->getDataType());
    if (size > kLargestMemory || !expectItems(header.itemCount, size)) {
        bytes.fail();
        return;
    }
    if (header.segmentCount != 0) {
        readSegments(bytes, header.segmentCount, size);
    } else if (header.itemCount == 0 && m_vector->size() != 0) {
        // expectItems has begun to assemble a vector of 0 items, which no segment would finish.
        m_copy->resize(0);
        m_vector->resize(0);
        m_assembling = false;
    }
}

/// Prepares for segments of a vector with so many items. When that is another number than before, a new vector is
/// assembled from nothing. False when there is no memory for it.
bool VectorSerializer::expectItems(std::uint32_t count, std::size_t size)
{
    // While assembling, only the count of the new vector matters: with one for 120 items under
    // way, a frame with 120 goes on with it and one with 130 starts anew.
    if (m_assembling ? count == m_assembledCount : count == m_copy->size() && count == m_vector->size()) {
        return true;
    }
    if (!m_assembling && count == m_vector->size()) {
        // Something other than a frame has resized the vector on all processes, a loaded file for instance, and has
        // filled it too. The changes that follow apply to that content.
        m_copy->copyValue(*m_vector);
        return true;
    }
    m_assembling = true;
    m_received.clear();
    m_assembled.reset(new (std::nothrow) char[size]);
    // A count of 0 after a failure makes the next frame try again.
    m_assembledCount = m_assembled ? count : 0;
    return m_assembled != nullptr;
}

void VectorSerializer::readSegments(ByteReader& bytes, std::uint32_t count, std::size_t size)
{
    char* const memory = m_assembling ? m_assembled.get() : memoryOf(*m_copy);
    bool changed = false;
    for (std::uint32_t i = 0; i < count; ++i) {
        auto const segment = bytes.get<Segment>();
        if (bytes.hasFailed()) {
            break;
        }
        // The sum has 64 bits and cannot wrap. In a vector of 1000 bytes, offset 900 and length
        // 200 reach 1100, so the segment is passed over and the next one read.
        if (segment.length == 0 || std::uint64_t(segment.offset) + segment.length > size) {
            bytes.skip(segment.length);
            continue;
        }
        char* const received = memory + segment.offset;
        // Goes to the copy first, so that a failed read or a boolean not yet cleaned does not
        // reach the live vector.
        bytes.read(received, segment.length);
        cleanItems(m_vector->getDataType(), received, segment.length);
        if (bytes.hasFailed()) {
            break;
        }
        if (m_assembling) {
            m_received.insert(segment);
            continue;
        }
        char* const live = memoryOf(*m_vector) + segment.offset;
        // Has to come before the memcpy, which makes both equal.
        changed = changed || std::memcmp(live, received, segment.length) != 0;
        std::memcpy(live, received, segment.length);
    }
    if (m_assembling) {
        finishAssembling(size);
    }
    // Once for all segments, and not when a refresh has brought only known bytes.
    if (changed) {
        m_vector->refreshObservers();
    }
}

/// Shows the vector once the segments cover all of it.
void VectorSerializer::finishAssembling(std::size_t size)
{
    // Needs the segments in ascending order of offset. With 1000 bytes, the segments 0 to 400, 300
    // to 800 and 800 to 1000 raise covered to 400, 800 and 1000; one that began at 500 right after
    // the first would leave a gap.
    std::uint64_t covered = 0;
    for (Segment const& segment : m_received) {
        if (segment.offset > covered) {
            return;
        }
        covered = std::max<std::uint64_t>(covered, std::uint64_t(segment.offset) + segment.length);
    }
    if (covered < size) {
        return;
    }

    m_copy->resize(m_assembledCount);
    std::copy_n(m_assembled.get(), size, memoryOf(*m_copy));
    m_assembled.reset();
    m_received.clear();
    m_assembling = false;
    bool const dump = mDumpInitialVectorContent && m_vector->size() == 0 && m_copy->size() != 0;
    m_vector->copyValue(*m_copy);
    if (dump) {
        _dumpInitialVectorContent();
    }
}

// Holds for all serializers of the process; an empty filter lets every vector through.
void VectorSerializer::enableInitialVectorContentDump(bool enable, std::string const& filter)
{
    mDumpInitialVectorContent = enable;
    mDumpInitialVectorContentFilter = filter;
}

void VectorSerializer::_dumpInitialVectorContent() const
{
    if (!mDumpInitialVectorContent) {
        return;
    }
    std::string const& filter = mDumpInitialVectorContentFilter;
    if (!filter.empty() && !(m_vector->getID() == Qv::QvID(filter))) {
        return;
    }

    std::string name = "dumpVectors_" + Process::getHostName() + "_" + std::to_string(Process::getProcessID()) + "//";
    if (QvExtension* extension = m_vector->getOwnerExtension()) {
        if (QvObject* owner = extension->getOwner()) {
            name += owner->getName() + ".";
        }
        name += extension->getName() + "." + m_vector->getPath() + ".bin";
    }
    if (!QvPlatform::Filesystem::create(QvPlatform::Directory(QvPlatform::File(name)))) {
        return;
    }
    std::ofstream(name, std::ios::binary | std::ios::trunc)
        .write(memoryOf(*m_vector), static_cast<std::streamsize>(m_vector->getRawMemorySize()));
}

} // namespace QvSim::QvSerializationUtils
