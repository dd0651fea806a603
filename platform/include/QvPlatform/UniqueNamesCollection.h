#pragma once

#include <cstddef>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>

namespace QvSim::StringUtils {

/// Names in use, each once. A name that is taken gets a number: "Truck", "Truck_1", "Truck_2". The same calls give the
/// same names in every process. Belongs to one thread.
class UniqueNamesCollection
{
public:
    /// Style 1 is the one described above, and the only one.
    explicit UniqueNamesCollection(int style = 1);

    /// Answers the name to use, which is taken from now on: the given one when it is free, else with "_" and the
    /// smallest free number from 1.
    std::string add(std::string const& name);

    /// Frees a name; one that is not taken is ignored.
    void remove(std::string const& name);

private:
    /// The numbers given to one name: `next` is the next new one, `freed` were given back. The name with such a number
    /// may be in use all the same, when it was added with the number.
    struct Numbers
    {
        std::size_t next = 1;
        std::set<std::size_t> freed;
    };

    std::unordered_set<std::string> m_names;
    std::unordered_map<std::string, Numbers> m_numbers;
};

} // namespace QvSim::StringUtils
