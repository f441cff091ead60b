#include "formula/FormulaText.h"

#include <map>

// Whether a formula's text file begins with a property, such as "group: ...". Its name consists of small letters.
static bool beginsWithProperty (std::string_view text)
{
    const size_t endOfName = text.find_first_not_of ("abcdefghijklmnopqrstuvwxyz");
    return endOfName != std::string_view::npos && text.substr (endOfName).starts_with (": ");
}

// Removes the first line from a text, and returns it.
static std::string_view takeLine (std::string_view& text)
{
    const auto line = text.substr (0, text.find ('\n'));
    text.remove_prefix (std::min (line.size() + 1, text.size()));
    return line;
}

// What the property "type" of a formula's text file stands for. Without it, the formula is an indicator.
static int getFormulaType (std::string_view type)
{
    if (type == "selection")
        return formula_types::selection;
    return type == "trading" ? formula_types::trading : formula_types::indicator;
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
    std::map<std::string, std::string> properties;
    for (; beginsWithProperty (rest); ++result.linesAboveSource)
    {
        const auto property = takeLine (rest);
        const size_t colon = property.find (": ");
        properties[std::string (property.substr (0, colon))] = property.substr (colon + 2);
    }
    if (rest.starts_with ('\n'))
    {
        takeLine (rest);
        ++result.linesAboveSource;
    }

    result.formula = makeFormula (getFormulaType (properties["type"]));
    result.formula->setName (name);
    result.formula->setGroupText (properties["group"]);
    result.formula->setDescription (properties["note"]);
    result.formula->setSource (std::string (rest));
    if (properties["main"] == "yes")
        result.formula->setOnMainChart (true);
    result.dayOnly = properties["period"] == "day";
    return result;
}
