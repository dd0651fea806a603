#include "FuzzTarget.h"
#include "QvData/Field.h"
#include "TemporaryFolder.h"
#include "files/QvResourceFileManager.h"

#include <fstream>
#include <iterator>
#include <stdexcept>

namespace {

using namespace QvSim;

std::vector<std::string> write()
{
    TemporaryFolder const folder;
    std::string const path = folder.directory().file("a").toNativePath();
    QvResource resource("T", "N");
    resource.getResourceData().addField("a", QvData::Types::kDoubleType)->setValue(1.5);
    resource.getResourceData().addField("b", QvData::Types::kContainerType);
    resource.getResourceData().addField("c", QvData::Types::kFilenameType)->setValue(std::string("/tmp/d"));
    QvResourceGroup group("G");
    group.add(resource);
    QvResourceFileManager().save(group, path);
    std::ifstream stream(path);
    return {std::string(std::istreambuf_iterator<char>(stream), {})};
}

void read(std::string const& input)
{
    static TemporaryFolder folder;
    QvResourceGroup group;
    if (!QvResourceFileManager().load(folder.write("a", input).toNativePath(), group)) {
        throw std::runtime_error("not loaded");
    }
}

FuzzTarget const sResourceFile("resource file", &write, &read);

} // namespace
