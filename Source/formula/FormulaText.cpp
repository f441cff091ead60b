#include "formula/FormulaText.h"

#include <map>

// Makes a formula of a text file. The file begins with properties, one a line, such as "group: ..." or "main: yes", which draws the formula over the
// candles. An empty line and the source follow. The properties may also be missing.
FormulaText readFormulaText (const std::string& name, const std::string& text)
{
    constexpr std::string_view byteOrderMark = "\xef\xbb\xbf";
    std::map<std::string, std::string> properties;
    size_t position = text.starts_with (byteOrderMark) ? byteOrderMark.size() : 0;
    FormulaText result;
    while (position < text.size())
    {
        const size_t end = std::min (text.find ('\n', position), text.size());
        const std::string line = text.substr (position, end - position);
        const size_t separator = line.find (": ");
        const bool isProperty = separator != std::string::npos && line.find_first_not_of ("abcdefghijklmnopqrstuvwxyz") == separator;
        if (! line.empty() && ! isProperty)
            break;                                    // the source begins
        position = end + 1;
        ++result.firstLine;
        if (line.empty())
            break;
        properties[line.substr (0, separator)] = line.substr (separator + 2);
    }

    using namespace formula_types;
    const std::string& type = properties["type"];
    result.formula = makeFormula (type == "selection" ? selection : type == "trading" ? trading : indicator);
    result.formula->setName (name);
    result.formula->setGroupText (properties["group"]);
    result.formula->setDescription (properties["note"]);
    result.formula->setSource (text.substr (std::min (position, text.size())));
    if (properties["main"] == "yes")
        result.formula->setOnMainChart (true);
    result.dayOnly = properties["period"] == "day";
    return result;
}
