#pragma once

#include "Qv/QvArray.h"
#include "QvData/ValueTraits.h"
#include "QvData/VectorBase.h"
#include "QvData/VectorItemBase.h"

namespace QvData {

/// A field that holds a resizable sequence of plain values in one block of memory. Observers hear of a change of the
/// whole vector with the vector, of a change of one element with its VectorItem as the changed field.
///
/// Vector.inl holds the bodies, for the source files that instantiate the vectors.
template <class T>
class Vector : public VectorBase
{
    static_assert(ValueTraits<T>::kVectorName != nullptr, "There are no value vectors of this type");

public:
    class VectorItem final : public VectorItemBase
    {
    public:
        explicit VectorItem(Vector* vector)
            : m_vector(vector)
        {
        }

        VectorBase* getVector() const override { return m_vector; }

        std::size_t getIndex() const override { return m_index; }

    private:
        friend class Vector;

        Vector* m_vector;
        std::size_t m_index = 0;
    };

    Vector();
    Vector(Qv::QvID const& id, Container* parent);
    Vector(Vector const&) = delete;
    ~Vector() override;

    /// Always notifies, unless the other is this vector.
    Vector& operator=(Vector const& other);

    bool copyValue(FieldBase const& source) override;
    bool initializeFrom(FieldBase const& source) override;
    FieldBase* clone(Container* parent) const override;
    FieldBase* clone(Qv::QvID const& id, Container* parent) const override;
    bool isEqual(FieldBase const& other) const override;
    void reset() override;

    std::size_t size() const override { return m_elements.size(); }

    void resize(std::size_t count) override;
    Types::DataTypeEnum getDataType() const override;
    void* getRawMemory() override;
    std::size_t getRawMemorySize() const override;

    /// The index has to be below size(), as for getValue().
    void setValue(std::size_t index, T const& value);

    T const& getValue(std::size_t index) const { return m_elements[index]; }

    Qv::QvArray<T> const& getElements() const { return m_elements; }

    /// Replaces all elements; always notifies.
    void setElements(Qv::QvArray<T> const& elements);

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

private:
    class ItemFocus;

    Qv::QvArray<T> m_elements;
    VectorItem m_item;
    bool m_isTellingOfItem = false;
};

extern template class Vector<int>;
extern template class Vector<unsigned int>;
extern template class Vector<short>;
extern template class Vector<unsigned short>;
extern template class Vector<bool>;
extern template class Vector<double>;
extern template class Vector<float>;
extern template class Vector<std::string>;
extern template class Vector<QvMath::Vector2T<double>>;
extern template class Vector<QvMath::Vector3T<double>>;
extern template class Vector<QvMath::Vector3T<float>>;
extern template class Vector<QvMath::Vector4T<double>>;
extern template class Vector<QvMath::QuaternionT<double>>;
extern template class Vector<QvMath::QuaternionT<float>>;
extern template class Vector<QvMath::Matrix44T<double>>;
extern template class Vector<QvMath::Matrix44T<float>>;
extern template class Vector<Qv::QvTransform>;
extern template class Vector<Qv::QvColor>;

} // namespace QvData
