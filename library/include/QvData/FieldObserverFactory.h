#pragma once

#include "QvData/DelegateConnection.h"
#include "QvData/FieldBase.h"

#include <functional>
#include <map>

namespace QvData {

/// Lets code that does not know a field's value type follow its value.
class FieldObserverFactory
{
public:
    /// An empty handle, and nothing registered, for a field that holds no single value.
    static DelegateConnection create(FieldBase& field, std::function<void(FieldBase const&)> callback);

    /// Fills the table of registrations, which create() does on first use.
    static void init();

private:
    using Functor = std::function<DelegateConnection(FieldBase&, std::function<void(FieldBase const&)>)>;

    static std::map<int, Functor>& functors();
};

} // namespace QvData
