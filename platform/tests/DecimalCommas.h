#pragma once

#include <locale>
#include <string>

/// While this lives, the host's locale has commas before decimals and dots between thousands.
class DecimalCommas
{
public:
    DecimalCommas() = default;
    DecimalCommas(DecimalCommas const&) = delete;
    DecimalCommas& operator=(DecimalCommas const&) = delete;

    ~DecimalCommas() { std::locale::global(m_former); }

private:
    class Form : public std::numpunct<char>
    {
        char do_decimal_point() const override { return ','; }

        char do_thousands_sep() const override { return '.'; }

        std::string do_grouping() const override { return "\3"; }
    };

    std::locale const m_former = std::locale::global(std::locale(std::locale::classic(), new Form));
};
