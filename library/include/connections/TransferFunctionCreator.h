#pragma once

#include <functional>

namespace QvSim {

class TransferFunctionData;

/// Makes the functions that QvData::ApplyTransferFunction applies. A function holds copies of the parameters: it
/// outlives the data, does not follow its changes, and may be called on any thread.
class TransferFunctionCreator
{
public:
    using Function = std::function<double(double)>;

    /// An empty function for the type None and for piecewise linear data whose parts do not follow each other (minimum,
    /// dead band, maximum). Callers have to test for that before they apply the function.
    static Function create(TransferFunctionData const& data);

    static Function _createPiecewiseLinear(TransferFunctionData const& data);
    static Function _createToBool(TransferFunctionData const& data);
    static Function _createToNumeric(TransferFunctionData const& data);
};

} // namespace QvSim
