/*
 * Keeps a table of numbers or texts with a comment and column headers, and reads and writes it as
 * comma-separated text: the first record is the comment, the second the headers, the others rows.
 * The headers set the number of columns, while a stored row may be shorter; its missing cells read
 * and print as m_default and come into being when something is written to them. Loading passes
 * each record through readRecord() and splitRecord() to the reader for its position.
 */
#include "Qv/QvCSVTable.h"

#include "Qv/UtfConversion.h"
#include "QvPlatform/Filesystem.h"
#include "QvPlatform/Log.h"

#include <boost/algorithm/string.hpp>
#include <boost/tokenizer.hpp>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <fstream>
#include <iomanip>
#include <locale>
#include <sstream>
#include <stdexcept>

namespace QvSim {

namespace {

std::string quoted(std::string const& text)
{
    std::string result = "\"";
    for (char const c : text) {
        // The quote is doubled as CSV asks, the backslash because the tokenizer takes it as an
        // escape: a"b becomes "a""b".
        if (c == '"' || c == '\\') {
            result += c;
        }
        result += c;
    }
    return result + '"';
}

void writeCell(std::ostream& stream, double value, int precision, double tolerance)
{
    // Not a number is written as an empty cell, which reads back as the default.
    if (std::isnan(value)) {
        return;
    }
    if (precision > 0) {
        // With precision 2 and tolerance 0.01, 0.5 is written as 0.50, but 0.004 as 4.000e-03,
        // since fixed notation would show it as 0.00.
        if (value == 0.0 || std::abs(value) >= tolerance) {
            stream << std::fixed << std::setprecision(precision);
        } else {
            stream << std::scientific << std::setprecision(3);
        }
    }
    stream << value;
}

void writeCell(std::ostream& stream, std::string const& value, int, double)
{
    stream << value;
}

// Takes and returns whether a quote is open, so the state can be carried from line to line. Inside
// a quote, two quotes in a row are text and leave it open.
bool isQuoteOpenAfter(std::string const& line, bool open)
{
    for (std::size_t i = 0; i < line.size(); ++i) {
        if (line[i] != '"') {
            continue;
        }
        if (open && i + 1 < line.size() && line[i + 1] == '"') {
            ++i;
        } else {
            open = !open;
        }
    }
    return open;
}

// None means that the data ended before a record began, Open that it ended inside a quote; _read()
// accepts the first as a proper end.
enum class Record
{
    Complete,
    Open,
    None
};

/// Reads a line, and the following ones too while a quote is open.
Record readRecord(std::istream& stream, std::string& record)
{
    if (!std::getline(stream, record)) {
        return Record::None;
    }

    std::string line;
    // Just the newly read line is scanned, starting from the state that the previous one left. The
    // line break that getline() dropped belongs to the cell and is put back.
    for (bool open = isQuoteOpenAfter(record, false); open; open = isQuoteOpenAfter(line, open)) {
        if (!std::getline(stream, line)) {
            return Record::Open;
        }
        record += '\n';
        record += line;
    }
    return Record::Complete;
}

/// The tokenizer knows an escaped quote, but not a doubled one.
std::string escapeDoubledQuotes(std::string record)
{
    bool open = false;
    for (std::size_t i = 0; i < record.size(); ++i) {
        if (record[i] == '\\') {
            // Steps over the escaped character, so that an escape already in the text is neither
            // changed nor taken for a quote.
            ++i;
        } else if (record[i] == '"' && open && i + 1 < record.size() && record[i + 1] == '"') {
            // The first quote of the pair becomes the backslash and the second is stepped over:
            // "a""b" turns into "a\"b" with no change in length.
            record[i++] = '\\';
        } else if (record[i] == '"') {
            open = !open;
        }
    }
    return record;
}

Qv::QvArray<std::string> splitRecord(std::string const& record)
{
    // The tokenizer keeps iterators into this string, so it needs a name and must outlive the
    // loop. An escape unknown to the tokenizer throws, which load() catches.
    std::string const text = escapeDoubledQuotes(record);
    boost::tokenizer<boost::escaped_list_separator<char>> const tokens(text);

    Qv::QvArray<std::string> fields;
    for (std::string const& token : tokens) {
        fields.push_back(token);
    }
    return fields;
}

/// Tells of a column or row that is not there.
void reportIndex(char const* operation, char const* kind, std::size_t index, std::size_t count)
{
    Qv::LogDebug("QvCSVTableT %s: invalid %sIndex: %d, current number of %ss %d\n", operation, kind,
        static_cast<int>(index), kind, static_cast<int>(count));
}

std::locale userLocale()
{
    try {
        return std::locale("");
    } catch (std::runtime_error const&) {
        return std::locale::classic(); // the environment names a locale that this machine lacks
    }
}

bool hasLetter(std::string const& text, std::locale const& locale)
{
    // Widened first, so that letters outside ASCII are recognized as well.
    std::wstring const characters = StringUtils::UTF8toUTF16(text);
    return std::any_of(
        characters.begin(), characters.end(), [&locale](wchar_t character) { return std::isalpha(character, locale); });
}

/// A cell's text without what people put in for reading: blanks and separators of thousands.
void clean(std::string& field, double)
{
    // The text " 1,234.5 " becomes 1234.5. A comma gets this far only if the cell was quoted or
    // the comma escaped.
    boost::trim(field);
    boost::erase_all(field, " ");
    boost::erase_all(field, ",");
}

// The second parameter merely selects the overload by cell type. Texts lose their commas but keep
// their blanks: "a, b" becomes "a b".
void clean(std::string& field, std::string const&)
{
    boost::erase_all(field, ",");
}

bool parse(std::string const& field, double& value)
{
    char const* start = field.data();
    char const* const end = start + field.size();
    // from_chars() takes no leading plus, so it is skipped here. Before a minus it stays, or "+-5"
    // would pass as -5.
    if (field.size() > 1 && field[0] == '+' && field[1] != '-') {
        ++start;
    }
    auto const result = std::from_chars(start, end, value);
    // Something follows the number, as in "12abc", or there is no number at all.
    if (result.ptr != end) {
        return false;
    }
    if (result.ec == std::errc::result_out_of_range) {
        // Too large or too close to zero: a stream tells them apart, and reads the latter as zero.
        std::istringstream stream(field);
        stream.imbue(std::locale::classic());
        return static_cast<bool>(stream >> value);
    }
    return result.ec == std::errc();
}

bool parse(std::string const& field, std::string& value)
{
    value = field;
    return true;
}

} // namespace

template <class T>
QvCSVTableT<T>::QvCSVTableT(T defaultValue)
    : m_default(std::move(defaultValue))
{
}

template <class T>
QvCSVTableT<T>::QvCSVTableT(std::size_t columns, std::size_t rows, T defaultValue)
    : m_default()
{
    // Rows are created without cells; they read as the default until something is written to them.
    resize(columns, rows, std::move(defaultValue));
}

template <class T>
std::string const& QvCSVTableT<T>::getColumnHeader(std::size_t column) const
{
    // Gives the returned reference something lasting to point to when the column does not exist.
    static std::string const kNone;
    return column < getNumberColumns() ? m_headers[column] : kNone;
}

template <class T>
void QvCSVTableT<T>::setColumnHeader(std::size_t column, std::string const& text)
{
    if (column < getNumberColumns()) {
        m_headers[column] = text;
    } else {
        reportIndex("setColumnHeader", "column", column, getNumberColumns());
    }
}

template <class T>
T QvCSVTableT<T>::getValue(std::size_t column, std::size_t row) const
{
    // A missing row, a missing column and a row stored short of the column all answer with the
    // default.
    return row < getNumberRows() && column < m_rows[row].size() ? m_rows[row][column] : m_default;
}

template <class T>
void QvCSVTableT<T>::setValue(std::size_t column, std::size_t row, T value)
{
    bool const columnExists = column < getNumberColumns();
    bool const rowExists = row < getNumberRows();
    if (columnExists && rowExists) {
        _cell(column, row) = std::move(value);
    }
    // Both indexes are checked apart, so a call that is wrong in both is reported twice.
    if (!columnExists) {
        reportIndex("setValue", "column", column, getNumberColumns());
    }
    if (!rowExists) {
        reportIndex("setValue", "row", row, getNumberRows());
    }
}

template <class T>
Qv::QvArray<T> QvCSVTableT<T>::getColumn(std::size_t column) const
{
    Qv::QvArray<T> cells;
    if (column < getNumberColumns()) {
        cells.reserve(getNumberRows());
        for (std::size_t row = 0; row < getNumberRows(); ++row) {
            cells.push_back(getValue(column, row));
        }
    }
    return cells;
}

template <class T>
Qv::QvArray<T> QvCSVTableT<T>::getRow(std::size_t row) const
{
    Row cells;
    if (row < getNumberRows()) {
        cells.reserve(getNumberColumns());
        cells = m_rows[row];
        // Fills a short row up to the table's width. A row that does not exist gives an empty
        // array instead.
        cells.resize(getNumberColumns(), m_default);
    }
    return cells;
}

template <class T>
void QvCSVTableT<T>::setColumn(std::size_t column, Qv::QvArray<T> const& values)
{
    if (column >= getNumberColumns()) {
        reportIndex("setColumn", "column", column, getNumberColumns());
        return;
    }
    // Adds rows as needed, but no columns. Rows below the last value keep what they hold.
    _ensureRows(values.size());
    for (std::size_t row = 0; row < values.size(); ++row) {
        _cell(column, row) = values[row];
    }
}

template <class T>
void QvCSVTableT<T>::setRow(std::size_t row, Qv::QvArray<T> const& values)
{
    if (row >= getNumberRows()) {
        reportIndex("setRow", "row", row, getNumberRows());
        return;
    }
    // The counterpart of setColumn(): columns are added as needed, but no rows.
    _ensureColumns(values.size());
    Row& cells = m_rows[row];
    // Fewer values than cells overwrite just the front: the row 1, 2, 3 given 9 becomes 9, 2, 3.
    if (cells.size() < values.size()) {
        cells = values;
    } else {
        std::copy(values.begin(), values.end(), cells.begin());
    }
}

template <class T>
void QvCSVTableT<T>::addColumn(Qv::QvArray<T> const& values)
{
    _ensureRows(values.size());
    // The column has to exist first, since setColumn() refuses an index past the end. Rows that
    // the values do not reach show the default there.
    _ensureColumns(getNumberColumns() + 1);
    setColumn(getNumberColumns() - 1, values);
}

template <class T>
void QvCSVTableT<T>::addRow(Qv::QvArray<T> const& values)
{
    _ensureColumns(values.size());
    // Appends an empty row for setRow() to fill, which refuses a row that does not exist.
    _ensureRows(getNumberRows() + 1);
    setRow(getNumberRows() - 1, values);
}

template <class T>
void QvCSVTableT<T>::resize(std::size_t columns, std::size_t rows, T defaultValue)
{
    // Cells missing from short rows show m_default, so a new default would alter them unless they
    // are filled in first. With three columns, default 0 and the stored row 1, resizing to five
    // columns with default 7 stores 1, 0, 0; the two new columns read 7.
    bool const hasNewDefault = !(defaultValue == m_default);
    for (Row& row : m_rows) {
        if (columns < row.size()) {
            row.resize(columns);
        } else if (hasNewDefault) {
            // The cells that the row has so far keep the former default.
            row.resize(std::min(columns, getNumberColumns()), m_default);
        }
    }
    m_rows.resize(rows);
    // Must follow the loop, which still needs the former number of columns; the former default is
    // likewise replaced last.
    m_headers.resize(columns);
    m_default = std::move(defaultValue);
}

// The default and the precision survive, so a table prepared before load() keeps them.
template <class T>
void QvCSVTableT<T>::clear()
{
    m_comment.clear();
    m_headers.clear();
    m_rows.clear();
}

template <class T>
void QvCSVTableT<T>::clearRows()
{
    m_rows.clear();
}

template <class T>
void QvCSVTableT<T>::setPrecision(int digits)
{
    // Three digits give a tolerance of 0.001. Zero or less turns the formatting off, and
    // writeCell() then leaves the stream's own settings in force.
    m_precision = std::max(digits, 0);
    m_tolerance = digits > 0 ? std::pow(10.0, -digits) : 1e-6;
}

template <class T>
bool QvCSVTableT<T>::save(std::ostream& stream) const
{
    if (!stream.good()) {
        return false;
    }
    try {
        _write(stream);
        // Checked again after writing, because a stream reports a failed write through its state
        // rather than by an exception, unless told otherwise.
        return stream.good();
    } catch (std::exception const& exception) {
        Qv::LogDebug("QvCSVTableT: Exception while writing data %s.\n", exception.what());
    } catch (...) {
        Qv::LogDebug("QvCSVTableT: Exception while writing data.\n");
    }
    return false;
}

template <class T>
bool QvCSVTableT<T>::save(std::string const& fileName) const
{
    if (fileName.empty()) {
        Qv::LogDebug("QvCSVTableT save filename empty!\n");
        return false;
    }

    // The stream has a classic locale: a decimal comma would make two cells of a number.
    if (QvPlatform::Filesystem::replace(
            QvPlatform::File(fileName), [this](std::ostream& stream) { return save(stream); })) {
        return true;
    }
    Qv::LogDebug("QvCSVTableT: error while writing file %s\n", fileName.c_str());
    return false;
}

template <class T>
bool QvCSVTableT<T>::load(std::istream& stream)
{
    if (!stream.good()) {
        return false;
    }
    // The old contents go before anything is read. If a record is refused later, the table keeps
    // what was read up to there.
    clear();
    try {
        return _read(stream);
    } catch (std::exception const& exception) {
        Qv::LogDebug("QvCSVTableT: Exception while reading csv data: %s.\n", exception.what());
    } catch (...) {
        Qv::LogDebug("QvCSVTableT: Exception while reading csv data.\n");
    }
    return false;
}

template <class T>
bool QvCSVTableT<T>::load(std::string const& fileName)
{
    std::ifstream file(fileName);
    if (!file) {
        Qv::LogDebug("QvCSVTableT load cannot open file: %s\n", fileName.c_str());
        return false;
    }
    return load(file);
}

// Widens the table through its headers alone; new headers are empty, and rows catch up in _cell().
template <class T>
void QvCSVTableT<T>::_ensureColumns(std::size_t columns)
{
    if (columns > getNumberColumns()) {
        m_headers.resize(columns);
    }
}

template <class T>
void QvCSVTableT<T>::_ensureRows(std::size_t rows)
{
    if (rows > getNumberRows()) {
        m_rows.resize(rows);
    }
}

// The caller makes sure that the row and the column exist. A short row is lengthened with defaults
// up to the column, so getValue() gives the same for the cells between as before.
template <class T>
T& QvCSVTableT<T>::_cell(std::size_t column, std::size_t row)
{
    Row& cells = m_rows[row];
    if (column >= cells.size()) {
        cells.resize(column + 1, m_default);
    }
    return cells[column];
}

template <class T>
void QvCSVTableT<T>::_write(std::ostream& stream) const
{
    // Comment and headers are written even when empty, because _read() tells records apart by
    // their position.
    stream << quoted(m_comment) << std::endl;

    char const* separator = "";
    for (std::string const& header : m_headers) {
        stream << separator << quoted(header);
        separator = ",";
    }
    stream << std::endl;

    for (Row const& row : m_rows) {
        separator = "";
        for (std::size_t column = 0; column < getNumberColumns(); ++column) {
            stream << separator;
            writeCell(stream, column < row.size() ? row[column] : m_default, m_precision, m_tolerance);
            separator = ",";
        }
        stream << std::endl;
    }
}

template <class T>
bool QvCSVTableT<T>::_read(std::istream& stream)
{
    std::string record;
    Record state = readRecord(stream, record);
    // The record's number decides its reader: 0 is the comment, 1 the headers, the rest rows. Data
    // that ends early is accepted, so an empty stream loads as an empty table.
    for (std::size_t number = 0; state == Record::Complete; ++number) {
        Fields const fields = splitRecord(record);
        bool const accepted = number == 0   ? _readComment(fields)
                              : number == 1 ? _readHeaders(fields)
                                            : _readRow(fields);
        if (!accepted) {
            return false;
        }
        state = readRecord(stream, record);
    }

    if (stream.bad()) {
        Qv::LogDebug("QvCSVTableT load: the data cannot be read.\n");
    } else if (state == Record::Open) {
        Qv::LogDebug("QvCSVTableT load: a quote is still open at the end of the data.\n");
    }
    return !stream.bad() && state == Record::None;
}

template <class T>
bool QvCSVTableT<T>::_readComment(Fields const& fields)
{
    for (std::string const& field : fields) {
        std::string const text = boost::trim_copy(field);
        if (m_comment.empty()) {
            m_comment = text;
        } else if (!text.empty()) {
            Qv::LogDebug("QvCSVTableT load: first line of file should be a comment line (or an empty string).\n");
            return false;
        }
    }
    return true;
}

template <class T>
bool QvCSVTableT<T>::_readHeaders(Fields const& fields)
{
    std::locale const locale = userLocale();
    auto const isNumber = [&locale](std::string const& field) { return !field.empty() && !hasLetter(field, locale); };
    // A line whose fields are all filled and free of letters is taken for data: "1,2,3" is
    // refused, but "Time,2" and "1,,3" pass as headers.
    if (!fields.empty() && std::all_of(fields.begin(), fields.end(), isNumber)) {
        Qv::LogDebug("QvCSVTableT load: second line of the file should be a list of column headers.\n");
        return false;
    }
    resize(fields.size(), 0, m_default);
    m_headers = fields;
    return true;
}

template <class T>
bool QvCSVTableT<T>::_readRow(Fields const& fields)
{
    Row row;
    // Starts with defaults, so that an empty cell keeps one without being parsed.
    row.resize(fields.size(), m_default);
    for (std::size_t column = 0; column < fields.size(); ++column) {
        std::string field = fields[column];
        clean(field, m_default);
        if (!field.empty() && !parse(field, row[column])) {
            Qv::LogDebug("QvCSVTableT cannot parse csv token \"%s\"\n", field.c_str());
            return false;
        }
    }
    // A row longer than the headers widens the table by columns with empty headers, a shorter one
    // is stored short, and a blank line adds a row of defaults.
    addRow(row);
    return true;
}

// The member templates are defined here, so another cell type needs its own instantiation, along
// with matching overloads of writeCell(), clean() and parse().
template class QvCSVTableT<double>;
template class QvCSVTableT<std::string>;

} // namespace QvSim
