#pragma once

#include "Qv/StringStreamBuffer.h"
#include "objects/QvContentReference.h"

#include <cstdint>
#include <memory>
#include <string>

namespace QvSim {

class QvExtension;

/// The captured state of one extension: its field values and what its implementation adds, with a reference that finds
/// the extension again. Its holder owns it. Capturing may run on a worker thread; restoring belongs to the simulation
/// thread.
class QvExtensionState
{
public:
    /// The priority of extensions that have none of their own.
    static constexpr std::int32_t kDefaultRestorePriority = 8;

    QvExtensionState();
    explicit QvExtensionState(QvExtension* extension);
    /// Captures the extension of the reference. For captures of many extensions, which can share references: see
    /// getSharedReference().
    explicit QvExtensionState(std::shared_ptr<QvContentReference> reference);
    QvExtensionState(QvExtensionState const& other);
    QvExtensionState& operator=(QvExtensionState const&) = delete;
    ~QvExtensionState();

    /// The caller owns the copy.
    QvExtensionState* clone() const;

    /// Captures the present state of the extension, in place of what was captured before. Changes nothing in the
    /// extension.
    void loadState(QvExtension* extension);
    /// Captures the referenced extension again.
    void load();

    /// Null when the extension is gone.
    QvExtension* getExtension() const;

    /// Whether the fields of the extension have the captured values. May run on a worker while nobody changes the
    /// extension.
    bool hasSameFields() const;

    void restore() const;
    void restore(QvExtension* extension) const;
    /// What the implementation has added to the fields.
    void restoreAdditionalData() const;
    /// The second pass of a restore: sets positions and outputs again, which the first pass may have changed.
    void restorePositionsAndOutputs() const;

    /// Lower is restored earlier.
    std::int32_t getRestorePriority() const { return mRestorePriority; }

    /// For QvExtension, which writes and reads its fields itself.
    StringStreamBuffer& getFieldBuffer() const { return *mFieldBuffer; }

    std::uint64_t getFieldBufferSize() const { return mFieldBufferSize; }

    void setFieldBufferSize(std::uint64_t size) { mFieldBufferSize = size; }

    std::string const& getAdditionalData() const { return mAdditionalData; }

    void setAdditionalData(std::string data) { mAdditionalData = std::move(data); }

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

private:
    void capture(QvExtension& extension);

    std::unique_ptr<StringStreamBuffer> mFieldBuffer;
    std::uint64_t mFieldBufferSize = 0;
    std::string mAdditionalData;
    /// Never null.
    std::shared_ptr<QvContentReference> mReference;
    std::int32_t mRestorePriority = kDefaultRestorePriority;
};

} // namespace QvSim
