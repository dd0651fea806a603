#pragma once

namespace boost {
}

/// Boost, under the name that this system's interfaces use. Code that adds classes or specialisations to Boost opens
/// namespace boost itself: an alias cannot be opened.
namespace boostQv = boost;
