/*
 * Checks tables of numbers and of text that are written as CSV and read back: a comment line, a
 * line of column headers, then the rows. The fixture collects log messages and converts tables to
 * text and back, so only the tests about files touch the disk. Each table has a default value that
 * stands in for cells the data leaves out. Columns come before rows in sizes and indexes.
 */
#include "Qv/QvCSVTable.h"
#include "DecimalCommas.h"
#include "RecordedLog.h"
#include "TemporaryFolder.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <limits>
#include <malloc.h>
#include <memory>
#include <sstream>
#include <vector>

namespace {

using NumberTable = QvSim::QvCSVTableT<double>;
using TextTable = QvSim::QvCSVTableT<std::string>;
using std::filesystem::path;

// Copies into a standard vector, which the test framework can compare and print as a whole.
template <class T>
std::vector<T> cellsOf(Qv::QvArray<T> const& array)
{
    return {array.begin(), array.end()};
}

/// What the process has allocated; 0 under the address sanitizer.
std::size_t bytesInUse()
{
    // The first number covers blocks within the heap, the second those that glibc maps separately,
    // as it does for large requests. A big table would be missed without the second.
    auto const memory = mallinfo2();
    return memory.uordblks + memory.hblkhd;
}

/// Records the messages and gives each test a folder of its own.
class QvCSVTable : public testing::Test
{
protected:
    QvCSVTable() { std::filesystem::create_directories(folder); }

    /// The texts since the last call.
    std::string newMessages()
    {
        // The position is kept between calls, so every message is returned once and an empty
        // result means that nothing new was logged.
        std::string texts;
        for (; m_messagesRead < m_log.messages().size(); ++m_messagesRead) {
            texts += m_log.messages()[m_messagesRead].text;
        }
        return texts;
    }

    static std::string read(path const& file)
    {
        // A file that cannot be opened reads as an empty string.
        std::ifstream stream(file);
        return {std::istreambuf_iterator<char>(stream), {}};
    }

    template <class T>
    static std::string saved(QvSim::QvCSVTableT<T> const& table)
    {
        std::ostringstream stream;
        // A failure is recorded here, but the text written so far is still returned for
        // comparison.
        EXPECT_TRUE(table.save(stream));
        return stream.str();
    }

    // Hands the result on instead of checking it, because some tests expect the loading to fail.
    template <class T>
    static bool load(QvSim::QvCSVTableT<T>& table, std::string const& text)
    {
        std::istringstream stream(text);
        return table.load(stream);
    }

    TemporaryFolder const surroundings;
    // Built from the folder above, so it has to be declared after it.
    path const folder = path(surroundings.directory().toNativePath()) / "tables";

private:
    RecordedLog const m_log;
    std::size_t m_messagesRead = 0;
};

TEST_F(QvCSVTable, SavesAndLoadsNumbers)
{
    double const nan = std::numeric_limits<double>::quiet_NaN();
    NumberTable table(2, 0, 0.0);
    table.setColumnHeader(0, "x");
    table.setColumnHeader(1, "y");
    table.addRow({1, 2});
    // A NaN is written as an empty cell, which takes the default of the table that loads it, here
    // 7.
    table.addRow({3, nan});
    table.setPrecision(2);

    std::string const file = folder / "numbers.csv";
    // Longer than the new content, so a file that is only overwritten from its start would show a
    // rest.
    std::ofstream(file) << "an older and longer file, which is replaced as a whole ................................";
    ASSERT_TRUE(table.save(file));
    EXPECT_EQ(read(file), "\"\"\n\"x\",\"y\"\n1.00,2.00\n3.00,\n");
    // The data goes to a neighbouring file first, which must be gone after success.
    EXPECT_FALSE(std::filesystem::exists(file + ".temp"));

    NumberTable loaded(7.0);
    ASSERT_TRUE(loaded.load(file));
    EXPECT_EQ(loaded.getColumnHeader(1), "y");
    EXPECT_EQ(cellsOf(loaded.getColumn(0)), (std::vector<double>{1, 3}));
    EXPECT_EQ(cellsOf(loaded.getColumn(1)), (std::vector<double>{2, 7}));
    EXPECT_EQ(newMessages(), "");
}

TEST_F(QvCSVTable, WritesNumbersByPrecision)
{
    NumberTable table(0.0);
    table.addRow({0.005, 0.5, -2.5, 0, 1234567.891});
    // Without a precision six significant digits are written, so 1234567.891 becomes 1.23457e+06.
    EXPECT_EQ(saved(table), "\"\"\n\"\",\"\",\"\",\"\",\"\"\n0.005,0.5,-2.5,0,1.23457e+06\n");
    table.setPrecision(2);
    // With two decimals 0.005 would lose its value, so it is written with an exponent and one more
    // decimal. A true zero stays 0.00.
    EXPECT_EQ(saved(table), "\"\"\n\"\",\"\",\"\",\"\",\"\"\n5.000e-03,0.50,-2.50,0.00,1234567.89\n");
    // Negative precisions are raised to 0.
    table.setPrecision(-3);
    EXPECT_EQ(table.getPrecision(), 0);
}

TEST_F(QvCSVTable, LoadsWhatOthersWrite)
{
    struct
    {
        char const* what;
        std::string text;
        std::vector<std::vector<double>> rows;
    } const cases[] = {
        {"nothing", "", {}},
        {"no line end at the end", "c\na,b\n1,2", {{1, 2}}},
        {"Windows line ends", "c\r\na,b\r\n1,2\r\n3,4\r\n", {{1, 2}, {3, 4}}},
        {"blanks and separators of thousands", "c\na,b\n 1 000 ,\"1,5\"\n", {{1000, 15}}},
        {"a comment followed by empty fields", " c ,,\na,b\n", {}},
        {"an empty header among numbers", "c\n1,\n5,6\n", {{5, 6}}},
        {"a number too close to zero", "c\na,b\n1,-1e-400\n", {{1, 0}}},
        {"a blank line", "c\na,b\n\n1,2\n", {{-1, -1}, {1, 2}}},
        {"short and long rows", "c\na,b\n1\n1,2,3\n", {{1, -1, -1}, {1, 2, 3}}},
        {"a header in another script", "c\n\"\xD0\x92x\"\n+5\n-INF\n",
            {{5}, {-std::numeric_limits<double>::infinity()}}},
    };

    for (auto const& test : cases) {
        // Starts with three rows and columns to show that loading replaces the old content, while
        // the default of -1 remains in use.
        NumberTable table(3, 3, -1.0);
        EXPECT_TRUE(load(table, test.text)) << test.what;
        // Stops the test on a mismatch, since the loop below uses the expected number of rows as
        // indexes.
        ASSERT_EQ(table.getNumberRows(), test.rows.size()) << test.what;
        for (std::size_t row = 0; row < test.rows.size(); ++row) {
            EXPECT_EQ(cellsOf(table.getRow(row)), test.rows[row]) << test.what;
        }
    }
    EXPECT_EQ(newMessages(), "");
}

TEST_F(QvCSVTable, RefusesWhatIsNoTable)
{
    struct
    {
        std::string text;
        std::string message;
        std::size_t rows;
    } const cases[] = {
        {"a,b\nx\n1\n", "QvCSVTableT load: first line of file should be a comment line (or an empty string).\n", 0},
        {"c\n1,2,3\n4,5,6\n", "QvCSVTableT load: second line of the file should be a list of column headers.\n", 0},
        {"c\nx\n1\nabc\n2\n", "QvCSVTableT cannot parse csv token \"abc\"\n", 1},
        {"c\nx\n1\n+-2\n", "QvCSVTableT cannot parse csv token \"+-2\"\n", 1},
        {"c\nx\n1\n-1e400\n", "QvCSVTableT cannot parse csv token \"-1e400\"\n", 1},
        {"c\nx\n1\n1.5.2\n", "QvCSVTableT cannot parse csv token \"1.5.2\"\n", 1},
        {"c\nx\n1\n2\\q\n", "QvCSVTableT: Exception while reading csv data: unknown escape sequence.\n", 1},
        {"c\nx\n1\n2\\", "QvCSVTableT: Exception while reading csv data: cannot end with escape.\n", 1},
        {"c\nx\n1\n2\n\"3\n4\n5\n", "QvCSVTableT load: a quote is still open at the end of the data.\n", 2},
    };

    for (auto const& test : cases) {
        NumberTable table(0.0);
        EXPECT_FALSE(load(table, test.text)) << test.text;
        EXPECT_EQ(newMessages(), test.message);
        EXPECT_EQ(table.getNumberRows(), test.rows) << test.text;
    }

    NumberTable table(1, 1, 0.0);
    std::string const missing = folder / "missing.csv";
    EXPECT_FALSE(table.load(missing));
    EXPECT_EQ(newMessages(), "QvCSVTableT load cannot open file: " + missing + "\n");
    // A file that cannot be opened leaves the table as it was.
    EXPECT_EQ(table.getNumberRows(), 1u);
    EXPECT_FALSE(table.load(folder.string())); // opens, but cannot be read
    EXPECT_EQ(newMessages(), "QvCSVTableT load: the data cannot be read.\n");
}

TEST_F(QvCSVTable, KeepsQuotesBackslashesAndLineEndsOfTitles)
{
    // Holds what could end or upset a quoted field: quotes, a backslash before a quote, a line
    // end, and a backslash right before the closing quote.
    std::string const title = "C:\\temp\\new \"quoted\", \\\" and\nthe next line\\";
    TextTable table(2, 1, "cell");
    table.setComment(title);
    table.setColumnHeader(0, "\"");
    table.setColumnHeader(1, title);

    TextTable loaded("");
    // On failure the logged messages are printed, which name the reason.
    ASSERT_TRUE(load(loaded, saved(table))) << newMessages();
    EXPECT_EQ(loaded.getComment(), title);
    EXPECT_EQ(loaded.getColumnHeader(0), "\"");
    EXPECT_EQ(loaded.getColumnHeader(1), title);
    EXPECT_EQ(loaded.getValue(1, 0), "cell");
}

TEST_F(QvCSVTable, WritesTextCellsAsTheyAre)
{
    TextTable table(1, 0, "");
    table.addRow({"a,b"});
    // Text cells are written without quotes, so the single cell a,b comes back as two.
    EXPECT_EQ(saved(table), "\"\"\n\"\"\na,b\n");

    TextTable loaded("none");
    // The added row shows that quotes are understood when reading, even around a line end, and
    // that the empty last field takes the default.
    ASSERT_TRUE(load(loaded, saved(table) + "\"two\nlines\",\n"));
    EXPECT_EQ(cellsOf(loaded.getRow(0)), (std::vector<std::string>{"a", "b"}));
    EXPECT_EQ(cellsOf(loaded.getRow(1)), (std::vector<std::string>{"two\nlines", "none"}));
}

TEST_F(QvCSVTable, KeepsTheFileWhenSavingFails)
{
    NumberTable const table(3, 1000, 1.0);
    EXPECT_FALSE(table.save(std::string()));
    EXPECT_EQ(newMessages(), "QvCSVTableT save filename empty!\n");

    std::string const file = folder / "table.csv";
    std::ofstream(file) << "precious";
    // Writing to the temporary name follows the link to a device that refuses all data for lack of
    // space. The old file must survive this.
    std::filesystem::create_symlink("/dev/full", file + ".temp"); // the disk is full
    EXPECT_FALSE(table.save(file));
    EXPECT_EQ(newMessages(), "QvCSVTableT: error while writing file " + file + "\n");
    EXPECT_EQ(read(file), "precious");
    // Asks for the link itself, because exists would follow it and answer for the device.
    EXPECT_FALSE(std::filesystem::is_symlink(file + ".temp"));

    // One small write, which only fails when the file is flushed.
    std::ofstream full("/dev/full");
    EXPECT_FALSE(NumberTable(0.0).save(full));

    // A folder with content cannot be replaced.
    EXPECT_FALSE(table.save(folder.string()));
    // The folder holds table.csv, so the temporary file cannot take its place and has to be
    // removed again.
    EXPECT_EQ(newMessages(), "QvCSVTableT: error while writing file " + folder.string() + "\n");
    EXPECT_EQ(read(file), "precious");
    EXPECT_FALSE(std::filesystem::exists(folder.string() + ".temp"));
}

TEST_F(QvCSVTable, ReadsAndWritesTheSameInEveryLocale)
{
    // No such locale exists, so creating the one named by the environment would fail.
    setenv("LC_ALL", "no_SUCH.locale", 1);
    auto locale = std::make_unique<DecimalCommas>();

    NumberTable table(1, 1, 1234.5);
    table.setColumnHeader(0, "x");
    std::string const file = folder / "table.csv";
    // The results are only stored here and checked once the settings are back, so the checks
    // themselves run under normal conditions.
    bool const isSaved = table.save(file);
    NumberTable loaded(0.0);
    bool const isLoaded = loaded.load(file);

    unsetenv("LC_ALL");
    locale = nullptr;
    EXPECT_TRUE(isSaved && isLoaded);
    // A decimal comma would turn 1234.5 into two cells, 1234 and 5.
    EXPECT_EQ(read(file), "\"\"\n\"x\"\n1234.5\n");
    EXPECT_EQ(loaded.getValue(0, 0), 1234.5);
}

TEST_F(QvCSVTable, GrowsWithTheValuesGiven)
{
    NumberTable table(1, 1, 9.0);
    // Two values for a table of one row add a second row, and the older column gets the default 9
    // there.
    table.addColumn({1, 2});
    EXPECT_EQ(cellsOf(table.getRow(0)), (std::vector<double>{9, 1}));
    EXPECT_EQ(cellsOf(table.getRow(1)), (std::vector<double>{9, 2}));
    table.setColumn(0, {3, 4, 5});
    // A shorter list changes only the first cells: 3, 4, 5 becomes 6, 4, 5. It does not shrink the
    // table.
    table.setColumn(0, {6});
    EXPECT_EQ(cellsOf(table.getColumn(0)), (std::vector<double>{6, 4, 5}));
    EXPECT_EQ(cellsOf(table.getColumn(1)), (std::vector<double>{1, 2, 9}));
    // The third value adds a column, in which the other rows get 9.
    table.setRow(1, {7, 7, 7});
    EXPECT_EQ(cellsOf(table.getRow(1)), (std::vector<double>{7, 7, 7}));
    EXPECT_EQ(cellsOf(table.getColumn(2)), (std::vector<double>{9, 7, 9}));
    table.addRow({8});
    EXPECT_EQ(cellsOf(table.getRow(3)), (std::vector<double>{8, 9, 9}));

    // Cells added by a resize take the value passed with it and not the table's default. Existing
    // cells keep theirs.
    table.resize(3, 5, 0.0);
    EXPECT_EQ(cellsOf(table.getRow(3)), (std::vector<double>{8, 9, 9}));
    EXPECT_EQ(cellsOf(table.getRow(4)), (std::vector<double>{0, 0, 0}));
    table.resize(2, 5, 0.0);
    EXPECT_EQ(table.getNumberColumns(), 2u);
    EXPECT_EQ(cellsOf(table.getColumn(0)), (std::vector<double>{6, 7, 5, 8, 0}));

    table.setComment("kept");
    // Only the rows go; columns and comment stay.
    table.clearRows();
    EXPECT_EQ(table.getNumberColumns(), 2u);
    EXPECT_EQ(table.getComment(), "kept");
}

TEST_F(QvCSVTable, OneLongRowMakesNoOtherRowLong)
{
    // Filling up every row would take 10000 times 10001 cells of 8 bytes, about 800 MB. The limit
    // below is 10 MB, so short rows have to stay short in memory and only look full when read.
    constexpr std::size_t kCells = 10000;
    std::string text = "c\na\n";
    for (std::size_t row = 0; row < kCells; ++row) {
        text += "1\n";
    }
    // 10000 commas separate 10001 empty cells.
    text += std::string(kCells, ',') + "\n";

    NumberTable table(7.0);
    // Measured after the text is built, so that only the table counts.
    std::size_t const before = bytesInUse();
    ASSERT_TRUE(load(table, text));
    EXPECT_LT(bytesInUse(), before + 10'000'000);
    EXPECT_EQ(table.getNumberColumns(), kCells + 1);
    EXPECT_EQ(table.getRow(0).size(), kCells + 1);
    EXPECT_EQ(table.getValue(kCells, 0), 7.0);

    // Writing beyond the stored part of a short row must leave the default in the cells before it.
    table.setValue(2, 0, 5.0);
    EXPECT_EQ(cellsOf(table.getRow(0))[1], 7.0);
    EXPECT_EQ(table.getValue(2, 0), 5.0);
}

TEST_F(QvCSVTable, ReportsIndexesOutsideTheTable)
{
    NumberTable table(2, 3, 4.0);
    // Reading outside the table gives an empty header, the default value or an empty array,
    // without a message.
    EXPECT_EQ(table.getColumnHeader(2), "");
    EXPECT_EQ(table.getValue(2, 0), 4.0);
    EXPECT_TRUE(table.getColumn(2).empty());
    EXPECT_TRUE(table.getRow(3).empty());
    EXPECT_EQ(newMessages(), "");

    table.setColumnHeader(2, "x");
    // Both indexes are wrong, and each gets a message of its own. Writing outside never makes the
    // table grow, unlike giving too many values for a valid row or column.
    table.setValue(2, 3, 1.0);
    table.setColumn(5, {1});
    table.setRow(6, {1});
    EXPECT_EQ(newMessages(), "QvCSVTableT setColumnHeader: invalid columnIndex: 2, current number of columns 2\n"
                             "QvCSVTableT setValue: invalid columnIndex: 2, current number of columns 2\n"
                             "QvCSVTableT setValue: invalid rowIndex: 3, current number of rows 3\n"
                             "QvCSVTableT setColumn: invalid columnIndex: 5, current number of columns 2\n"
                             "QvCSVTableT setRow: invalid rowIndex: 6, current number of rows 3\n");
}

} // namespace
