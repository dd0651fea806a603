#pragma once

#include "Qv/QvArray.h"
#include "modules/ConfigurationError.h"

namespace QvContent {

/// All findings of a check of configurations, in the order of the search. Empty when nothing prevents the operation.
class ConfigurationErrors : public Qv::QvArray<ConfigurationError>
{
public:
    ConfigurationErrors() = default;

    ConfigurationErrors(ConfigurationError const& error) { add(error); }

    void add(ConfigurationError const& error) { push_back(error); }

    void add(ConfigurationErrors const& errors);
};

} // namespace QvContent
