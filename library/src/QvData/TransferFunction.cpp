/*
 * Sends a number through a function on its way from one field to another. A table built at compile
 * time holds one applier for each ordered pair of the six number types, and both public functions
 * look up the pair of type codes in it.
 */
#include "QvData/TransferFunction.h"

#include "NumberConversion.h"
#include "QvData/Field.h"
#include "TypePairTable.h"

#include <cmath>

namespace QvData {

namespace {

using Function = std::function<double(double)>;
using Applier = bool (*)(FieldBase const& source, FieldBase& sink, Function const& function);
using TransferFunctionTable = TypePairTable<Applier>;

template <class Sink>
Sink resultOf(double value)
{
    // Results very near zero count as false: 1e-8 gives false, -0.5 gives true. A plain cast would
    // make both true.
    if constexpr (std::is_same_v<Sink, bool>)
        return std::abs(value) > 1e-7;
    else
        return convertNumber<Sink>(value);
}

template <class Source, class Sink>
bool apply(FieldBase const& source, FieldBase& sink, Function const& function)
{
    // The casts rely on the table, which picks this instance by the type codes of both fields. An
    // int 3 through a function that halves gives 1.5, and an int sink gets 1.
    const double value = static_cast<Field<Source> const&>(source).getValue();
    static_cast<Field<Sink>&>(sink).setValue(resultOf<Sink>(function(value)));
    return true;
}

template <class Source, class... Sinks>
constexpr void addFrom(TransferFunctionTable& table)
{
    (table.set(ValueTraits<Source>::kDataType, ValueTraits<Sinks>::kDataType, apply<Source, Sinks>), ...);
}

template <class... Numbers>
constexpr TransferFunctionTable BuildTransferFunctionTable()
{
    // Six sources times six sinks make 36 entries, pairs of equal types included, because the
    // function can change the value even then.
    TransferFunctionTable table;
    (addFrom<Numbers, Numbers...>(table), ...);
    return table;
}

constinit const TransferFunctionTable transferFunctionTable =
    BuildTransferFunctionTable<int, short, unsigned int, unsigned short, bool, double>();

TransferFunctionTable const& GetTransferFunctionTable()
{
    return transferFunctionTable;
}

} // namespace

bool ApplyTransferFunction(FieldBase const& source, FieldBase& sink, Function const& function)
{
    const Applier applier = GetTransferFunctionTable().find(source.getType(), sink.getType());
    // Pairs that were not entered, such as those with text, give null; the result is then false
    // and the function is not called.
    return applier && applier(source, sink, function);
}

bool CanApplyTransferFunction(FieldBase const& source, FieldBase const& sink)
{
    return GetTransferFunctionTable().find(source.getType(), sink.getType()) != nullptr;
}

} // namespace QvData
