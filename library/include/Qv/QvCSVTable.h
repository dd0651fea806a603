#pragma once

#include "Qv/QvArray.h"

#include <cstddef>
#include <iosfwd>
#include <string>

namespace QvSim {

/// A table of cells of one type, with a comment and a header for each column, that is kept as comma-separated text.
/// An ordinary value of one thread. Exists for double and std::string.
///
/// In a file the first line is the comment and the second one the headers, both quoted; every further line is a row.
/// Text cells are written as they are: one that holds a comma, a quote or a line end does not come back as it was.
///
/// Cells are addressed by column, then row, from 0. Outside the table getters answer the default value, an empty text
/// or an empty array; setters log a debug message and change nothing.
template <class T>
class QvCSVTableT
{
public:
    explicit QvCSVTableT(T defaultValue);
    QvCSVTableT(std::size_t columns, std::size_t rows, T defaultValue);

    std::string const& getComment() const { return m_comment; }

    void setComment(std::string const& comment) { m_comment = comment; }

    std::size_t getNumberColumns() const { return m_headers.size(); }

    std::size_t getNumberRows() const { return m_rows.size(); }

    std::string const& getColumnHeader(std::size_t column) const;
    void setColumnHeader(std::size_t column, std::string const& text);

    T getValue(std::size_t column, std::size_t row) const;
    void setValue(std::size_t column, std::size_t row, T value);

    Qv::QvArray<T> getColumn(std::size_t column) const;
    Qv::QvArray<T> getRow(std::size_t row) const;

    /// The table grows where there are more values than cells; cells beyond the values stay.
    void setColumn(std::size_t column, Qv::QvArray<T> const& values);
    void setRow(std::size_t row, Qv::QvArray<T> const& values);

    void addColumn(Qv::QvArray<T> const& values);
    void addRow(Qv::QvArray<T> const& values);

    /// Cells that lie in the old and the new table keep their values; the others get the default value, which is
    /// replaced.
    void resize(std::size_t columns, std::size_t rows, T defaultValue);

    /// Removes the comment, the headers and the rows.
    void clear();
    void clearRows();

    /// Digits after the decimal point when numbers are written. Without a positive number the stream's own format
    /// holds: in a file, six significant digits, so that 1234567.8 comes back as 1234570.
    void setPrecision(int digits);

    int getPrecision() const { return m_precision; }

    /// Answers whether everything was written. Numbers take the stream's locale, which should have a decimal point; the
    /// format that the cells needed stays set on the stream.
    bool save(std::ostream& stream) const;

    /// Replaces the file when everything was written; otherwise leaves it as it was.
    bool save(std::string const& fileName) const;

    /// Replaces the content. When the answer is false, what was read before the fault stays in the table.
    bool load(std::istream& stream);
    bool load(std::string const& fileName);

private:
    using Row = Qv::QvArray<T>;
    using Fields = Qv::QvArray<std::string>;

    void _ensureColumns(std::size_t columns);
    void _ensureRows(std::size_t rows);
    /// A cell to write to, of a column and a row that exist.
    T& _cell(std::size_t column, std::size_t row);
    void _write(std::ostream& stream) const;
    bool _read(std::istream& stream);
    bool _readComment(Fields const& fields);
    bool _readHeaders(Fields const& fields);
    bool _readRow(Fields const& fields);

    std::string m_comment;
    Qv::QvArray<std::string> m_headers;
    /// Each row ends with the last cell that was set; the cells behind it have the default value. With rows of one
    /// length, a single long line of a file would make all others as long.
    Qv::QvArray<Row> m_rows;
    T m_default;
    int m_precision = 0;
    double m_tolerance = 1e-6;
};

extern template class QvCSVTableT<double>;
extern template class QvCSVTableT<std::string>;

} // namespace QvSim
