#pragma once

#include "QvData/FieldBase.h"
#include "QvData/FieldFwd.h"
#include "QvData/ValidRange.h"

namespace QvData {

/// A 64-bit integer field of an old file. It keeps the low 32 bits as U and becomes a regular field of them when it is
/// cloned; nothing else should be done with it. D is the data type that such files give the field.
template <class T, class U, int D>
class DeprecatedField final : public FieldBase
{
public:
    DeprecatedField();
    DeprecatedField(Qv::QvID const& id, Container* parent);
    DeprecatedField(U value, Qv::QvID const& id, Container* parent);

    U getValue() const { return m_value; }

    /// Tells no observer.
    void setValue(U value);

    /// False, and nothing changed, when the minimum is above the maximum.
    bool setValidRange(U minimum, U maximum);

    void clearValidRange() { m_range = {}; }

    /// Answers whether the range is on.
    bool getValidRange(U& minimum, U& maximum) const;

    bool isInRange(U value) const { return m_range.isInRange(value); }

    /// Logs an error, as does copying into the field.
    void accept(FieldVisitor& visitor) override;
    bool copyValue(FieldBase const& source) override;
    bool initializeFrom(FieldBase const& source) override;
    FieldBase* clone(Container* parent) const override;
    /// A Field<U> with the same value, description, dimension and range.
    FieldBase* clone(Qv::QvID const& id, Container* parent) const override;
    void reset() override;
    bool getRawValue(void* value) const override;

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

private:
    U m_value = 0;
    ValidRange<U> m_range;
};

extern template class DeprecatedField<long, int, Types::kDeprecatedLongType>;
extern template class DeprecatedField<unsigned long, unsigned int, Types::kDeprecatedUnsignedLongType>;

} // namespace QvData
