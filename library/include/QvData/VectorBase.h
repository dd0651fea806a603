#pragma once

#include "QvData/FieldBase.h"

#include <cstddef>
#include <cstdint>
#include <vector>

namespace QvData {

/// The part of a value vector that does not depend on its elements; see Vector.
///
/// It records which ranges of elements have changed, so that a consumer, which calls clearChanges() after each
/// transfer, can send only those. After a change of the whole vector nothing is recorded until then.
class VectorBase : public FieldBase
{
public:
    /// The elements from start up to but not including end.
    struct Change
    {
        std::size_t start;
        std::size_t end;

        bool operator==(Change const&) const = default;

        bool operator<(Change const& other) const { return start < other.start; }
    };

    VectorBase();
    VectorBase(Qv::QvID const& id, Container* parent);
    ~VectorBase() override;

    void accept(FieldVisitor& visitor) override;
    void refreshObservers() const override;
    /// Writes the vector's own address, not its elements.
    bool getRawValue(void* value) const override;
    void _notifyChanged(FieldBase const& source) const override;

    virtual std::size_t size() const = 0;
    virtual void resize(std::size_t count) = 0;
    /// The data type of the elements.
    virtual Types::DataTypeEnum getDataType() const = 0;
    virtual void* getRawMemory() = 0;
    virtual std::size_t getRawMemorySize() const = 0;

    bool isIncrementalDataTransferEnabled() const { return m_incrementalDataTransfer; }

    /// Without it no changes are recorded, and the consumer always takes the whole vector.
    void enableIncrementalDataTransfer(bool enable);

    /// Sorted by start; no two overlap or touch.
    std::vector<Change> const& getChanges() const { return m_changes; }

    /// False while the consumer has to take the whole vector.
    bool isTracking() const { return m_tracking; }

    void clearChanges();

    // Between the two calls, which nest, the vector notifies nobody.
    void suspendNotifications() { ++m_notifySuspendCount; }

    void resumeNotifications() { --m_notifySuspendCount; }

    void _disableTracking();
    void _addChange(std::size_t start, std::size_t end);

private:
    std::uint32_t m_notifySuspendCount = 0;
    bool m_incrementalDataTransfer = true;
    std::vector<Change> m_changes;
    bool m_tracking = true;
};

} // namespace QvData
