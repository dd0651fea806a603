#pragma once

namespace boost {
}

/// The libraries that archives are built on, under the name that this system's interfaces use. Whoever adds classes or
/// specialisations there opens namespace boost itself.
namespace boostQv = boost;
