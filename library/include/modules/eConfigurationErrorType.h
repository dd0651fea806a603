#pragma once

#include <cstdint>

namespace QvContent {

/// What a check of configurations has found.
enum class eConfigurationErrorType : std::int32_t
{
    /// Activating it would conflict with what another configuration does to an extension.
    kActivationConflict = 1,
    /// The extension cannot be added with that action.
    kAddConflict = 2,
    /// A reference that was taken out cannot be put back.
    kInvalidRestoreParameter = 3,
    /// The configuration is in no application's content.
    kNotInContent = 4,
    /// The extension cannot have that action.
    kChangeActionConflict = 5,
    /// The configuration does not refer to the extension.
    kNotInConfiguration = 6,
    kEditingModeOnly = 7
};

} // namespace QvContent
