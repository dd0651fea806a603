/*
 * Checks where log lines go as the file is set, set again and cleared. The setting belongs to the
 * whole process, so the first test expects none at its start and clears it at its end.
 */
#include "QvPlatform/LogFile.h"

#include "RecordedLog.h"
#include "TemporaryFolder.h"

#include <gtest/gtest.h>

#include <sstream>

namespace {

std::string contentOf(std::string const& path)
{
    std::ostringstream content;
    content << std::ifstream(path).rdbuf();
    return content.str();
}

} // namespace

TEST(LogFile, AppendsToTheFileThatThePrefixNames)
{
    TemporaryFolder folder;
    std::string const prefix = folder.directory().toNativePath() + "node";
    folder.write("node.log", "former run\n");
    EXPECT_EQ(Qv::getLogFile(), "");
    Qv::printToLogFile("lost\n");

    Qv::setLogFile(prefix);
    EXPECT_EQ(Qv::getLogFile(), prefix + ".log");
    // The percent sign must arrive unchanged, as the text is no format.
    Qv::printToLogFile("100% one\n");
    // A name that ends with ".log" already gets no second ending.
    Qv::setLogFile(Qv::getLogFile());
    EXPECT_EQ(Qv::getLogFile(), prefix + ".log");
    Qv::printToLogFile("two\n");

    Qv::setLogFile("");
    EXPECT_EQ(Qv::getLogFile(), "");
    Qv::printToLogFile("lost\n");
    EXPECT_EQ(contentOf(prefix + ".log"), "former run\n100% one\ntwo\n");
}

TEST(LogFile, WarnsAboutAPlaceThatCannotBeWritten)
{
    RecordedLog const log;
    Qv::setLogFile("/no/such/folder/node");
    EXPECT_EQ(Qv::getLogFile(), "");
    // Ends the test here if there is no message, since the next line reads the first one.
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].level, Qv::eLogWarn);
}
