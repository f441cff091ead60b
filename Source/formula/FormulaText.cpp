#include "formula/FormulaText.h"

#include <map>

static std::string_view withoutByteOrderMark (std::string_view text) { return text.starts_with ("\xef\xbb\xbf") ? text.substr (3) : text; }

// Whether a formula's text file begins with a property, such as "group: ...". Its name consists of small letters.
static bool beginsWithProperty (std::string_view text)
{
    const size_t endOfName = text.find_first_not_of ("abcdefghijklmnopqrstuvwxyz");
    return endOfName != std::string_view::npos && text.substr (endOfName).starts_with (": ");
}

// Removes the first line from a text, and returns it.
static std::string_view removeFirstLine (std::string_view& text)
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

// Adds a property that is written as "name: value".
static void addProperty (auto& properties, std::string_view line)
{
    const size_t colon = line.find (": ");
    properties[std::string (line.substr (0, colon))] = line.substr (colon + 2);
}

static std::shared_ptr<CFormula> makeFormula (const std::string& name, std::string_view source, auto& properties)
{
    auto formula = makeFormula (getFormulaType (properties["type"]));
    formula->setName (name);
    formula->setGroupText (properties["group"]);
    formula->setDescription (properties["note"]);
    formula->setSource (std::string (source));
    if (properties["main"] == "yes")
        formula->setOnMainChart (true);
    return formula;
}

// Reads the text file of a formula: lines with properties such as "group: ...", an empty line, and the source.
FormulaText readFormulaText (const std::string& name, const std::string& text)
{
    FormulaText result;
    std::map<std::string, std::string> properties;
    std::string_view source = withoutByteOrderMark (text);
    while (beginsWithProperty (source))
    {
        addProperty (properties, removeFirstLine (source));
        ++result.linesAboveSource;
    }
    if (source.starts_with ('\n'))
    {
        removeFirstLine (source);
        ++result.linesAboveSource;
    }
    result.formula = makeFormula (name, source, properties);
    result.dayOnly = properties["period"] == "day";
    return result;
}
