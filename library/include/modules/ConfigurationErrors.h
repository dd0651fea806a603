#pragma once

#include "Qv/QvArray.h"
#include "modules/ConfigurationError.h"

namespace QvContent {

/// All that a check of configurations has found, in the order in which it was found. Empty: go ahead.
class ConfigurationErrors : public Qv::QvArray<ConfigurationError>
{
public:
    ConfigurationErrors() = default;

    ConfigurationErrors(ConfigurationError const& error) { add(error); }

    void add(ConfigurationError const& error) { push_back(error); }

    void add(ConfigurationErrors const& errors);
};

} // namespace QvContent
