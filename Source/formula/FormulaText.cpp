#include "formula/FormulaText.h"

#include <map>

// Whether a line of a formula's text file is a property, such as "group: ...". Its name consists of small letters.
static bool isProperty (std::string_view line)
{
    const size_t endOfName = line.find_first_not_of ("abcdefghijklmnopqrstuvwxyz");
    return endOfName != std::string_view::npos && line.substr (endOfName).starts_with (": ");
}

// Makes a formula of a text file. The file begins with properties, one a line, such as "group: ..." or "main: yes", which draws the formula over the
// candles. An empty line and the source follow. The properties may also be missing.
FormulaText readFormulaText (const std::string& name, const std::string& text)
{
    constexpr std::string_view byteOrderMark = "\xef\xbb\xbf";
    std::string_view rest = text;
    if (rest.starts_with (byteOrderMark))
        rest.remove_prefix (byteOrderMark.size());

    FormulaText result;
    const auto getLine = [&] { return rest.substr (0, rest.find ('\n')); };
    const auto goToNextLine = [&]
    {
        rest.remove_prefix (std::min (getLine().size() + 1, rest.size()));
        ++result.linesAboveSource;
    };

    std::map<std::string, std::string> properties;
    while (isProperty (getLine()))
    {
        const auto property = getLine();
        const size_t colon = property.find (": ");
        properties[std::string (property.substr (0, colon))] = property.substr (colon + 2);
        goToNextLine();
    }
    if (rest.starts_with ('\n'))
        goToNextLine();

    int type = formula_types::indicator;
    if (properties["type"] == "selection")
        type = formula_types::selection;
    else if (properties["type"] == "trading")
        type = formula_types::trading;
    result.formula = makeFormula (type);
    result.formula->setName (name);
    result.formula->setGroupText (properties["group"]);
    result.formula->setDescription (properties["note"]);
    result.formula->setSource (std::string (rest));
    if (properties["main"] == "yes")
        result.formula->setOnMainChart (true);
    result.dayOnly = properties["period"] == "day";
    return result;
}
