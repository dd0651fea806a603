#pragma once

#include <set>
#include <string>
#include <vector>

namespace QvSim {

class QvExtension;
class QvProfilingSectionInfo;
class QvProfilingSectionInfoAlternate;

/// Registers what can be measured. Code that measures registers its section once, from a static of its own file, keeps
/// the description and gives it to a QvScopedProfilingSection at every run. Any thread may call, also while libraries
/// load. Nothing throws: wrong arguments are answered with null or false.
class QvProfiler
{
public:
    /// True only when the category is new.
    static bool registerCategory(std::string const& name);
    static bool isRegistered(std::string const& name);
    static std::vector<std::string> getRegisteredCategories();

    /// The same name and category give the same description, whose text is the first one given. The category has to be
    /// registered as well before the section is measured; an empty one stands for that of the enclosing section.
    static QvProfilingSectionInfo* registerSection(
        std::string const& name, std::string const& category, std::string const& description);
    static QvProfilingSectionInfo* getSectionInfo(std::string const& name, std::string const& category);
    static std::set<QvProfilingSectionInfo const*> getSectionsInformation();

    /// True when the description was added: the first one stays.
    static bool registerValueDescription(
        QvProfilingSectionInfo const* info, std::string const& valueName, std::string const& description);
    static bool registerTimestampDescription(
        QvProfilingSectionInfo const* info, std::string const& timestampName, std::string const& description);

    /// Lets a section that many modules or extensions run be reported under the name of each.
    static QvProfilingSectionInfoAlternate const* registerAlternateName(
        QvProfilingSectionInfo const* info, std::string const& name);
    static void unregisterAlternateName(
        QvProfilingSectionInfo const* info, QvProfilingSectionInfoAlternate const* alternate);
    /// The name for one extension: its type, its owner's name and its own. Empty for null.
    static std::string generateAlternateName(QvExtension* extension);

    /// Switches the collectors of that name on or off, on all processes.
    static void enableCollector(std::string const& name, bool enable);
};

} // namespace QvSim
