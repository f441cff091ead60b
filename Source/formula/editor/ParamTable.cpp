#include "formula/editor/ParamTable.h"

#include "constants/Formulas.h"
#include "formula/Inputs.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int headerHeight = 26, rowHeight = 24, nameLength = 21, valueLength = 15, decimals = 6;
constexpr int nameColumn = 1;                            // the first column numbers the rows

struct Column { const char* title; int characters; double ParamRow::*value; };
constexpr Column columns[] { { "序号", 2, nullptr }, { "参数名", 3, nullptr }, { "缺省", 2, &ParamRow::defaultValue }, { "最大", 2, &ParamRow::maxValue },
                             { "最小", 2, &ParamRow::minValue }, { "测试步长", 4, &ParamRow::step } };

class CParamNameInputFilter final : public juce::TextEditor::InputFilter
{
public:
    juce::String filterNewText (juce::TextEditor& editor, const juce::String& newInput) override
    {
        return newInput.toUpperCase().removeCharacters ("\r\n\t").substring (0, std::max (0, nameLength - getUnmarkedLength (editor)));
    }
};

// Lets a typed character in only if the whole number would still be short enough with it.
class CParamValueInputFilter final : public juce::TextEditor::InputFilter
{
public:
    juce::String filterNewText (juce::TextEditor& editor, const juce::String& newInput) override
    {
        if (newInput.isEmpty())
            return {};                                   // a deletion
        const auto typed = newInput.retainCharacters ("0123456789.-");
        const auto marked = editor.getHighlightedRegion();
        const int place = marked.isEmpty() ? editor.getCaretPosition() : marked.getStart();
        const auto text = editor.getText().replaceSection (place, marked.getLength(), typed);
        const auto typedDecimals = text.fromFirstOccurrenceOf (".", false, false);
        const bool tooLong = text.length() > valueLength || typedDecimals.length() > decimals;
        return tooLong || typed.isEmpty() ? refuseInput (editor) : typed;
    }
};

// The number that the user has typed. Unfinished or wrong texts such as "-" and "1.2.3" give none.
std::optional<double> readNumber (const juce::String& text)
{
    const auto digits = text.startsWithChar ('-') ? text.substring (1) : text;
    if (! digits.containsAnyOf ("0123456789") || digits.containsChar ('-') || digits.indexOfChar ('.') != digits.lastIndexOfChar ('.'))
        return {};
    return text.getDoubleValue();
}

juce::String nameOf (const juce::StringArray& typedRow) { return typedRow[0].trim(); }

bool hasRow (const std::vector<ParamRow>& rows, const ParamRow& row) { return std::ranges::find (rows, row) != rows.end(); }
bool hasName (const std::vector<ParamRow>& rows, const juce::String& name) { return std::ranges::find (rows, name, &ParamRow::name) != rows.end(); }

// Removes the parameter of this name from the rows and returns it.
std::optional<juce::StringArray> takeOut (std::vector<juce::StringArray>& typedRows, const juce::String& name)
{
    const auto found = std::ranges::find (typedRows, name, nameOf);
    if (found == typedRows.end())
        return {};
    auto row = std::move (*found);
    typedRows.erase (found);
    return row;
}
}

std::vector<ParamRow> toRows (const std::vector<FormulaParam>& params)
{
    std::vector<ParamRow> rows;
    for (const auto& param : params)
        rows.push_back ({ juce::String (param.name), param.defaultValue, param.minimum, param.maximum, param.stepValue });
    return rows;
}

class CParamComponent::CParamTextEditor final : public CCustomTextEditor
{
public:
    explicit CParamTextEditor (CParamComponent& newOwner) : owner (newOwner) {}

    void focusGained (FocusChangeType cause) override
    {
        CCustomTextEditor::focusGained (cause);
        owner.markRow();
    }
    void focusLost (FocusChangeType cause) override
    {
        CCustomTextEditor::focusLost (cause);
        moveCaretToTop (false);                          // else marked text would still look marked
        owner.markRow();
    }

private:
    CParamComponent& owner;
};

CParamComponent::CParamComponent (int formulaType) : numColumns (formulaType == formula_types::trading ? 6 : 5)
{
    for (auto& row : rows)
        for (int column = nameColumn; column < numColumns; ++column)
        {
            auto& cell = *row.emplace_back (std::make_unique<CParamTextEditor> (*this));
            addAndMakeVisible (cell);
            cell.setFont (makeYaHeiFont (16.0f));
            cell.setColour (juce::TextEditor::outlineColourId, juce::Colours::transparentWhite);
            cell.setColour (juce::TextEditor::focusedOutlineColourId, juce::Colours::transparentWhite);
            cell.setIndents (3, 0);
            cell.setSelectAllWhenFocused (true);
            cell.setEscapeAndReturnKeysConsumed (false);
            if (column == nameColumn)
                cell.setInputFilter (new CParamNameInputFilter, true);
            else
                cell.setInputFilter (new CParamValueInputFilter, true);
            cell.onTextChange = [this] { onEdited(); };
        }
}

CParamComponent::~CParamComponent() = default;

bool CParamComponent::isEmpty (const Row& row)
{
    return std::ranges::all_of (row, [] (const auto& cell) { return cell->isEmpty(); });
}

CParamComponent::Texts CParamComponent::toTexts (const ParamRow& row) const
{
    Texts texts (row.name);
    for (int column = 2; column < numColumns; ++column)
        texts.add (juce::String (formatParamValue (row.*columns[column].value)));
    return texts;
}

// Fills the table from the top, and empties all rows below.
void CParamComponent::setTexts (const std::vector<Texts>& texts)
{
    for (size_t row = 0; row < numRows; ++row)
        for (size_t i = 0; i < rows[row].size(); ++i)
        {
            const auto text = row < texts.size() ? texts[row][(int) i] : juce::String();
            auto& cell = *rows[row][i];
            if (cell.getText() == text)
                continue;                                // the user may be typing there: his cursor stays
            cell.setText (text, false);
            cell.moveCaretToTop (false);
        }
}

void CParamComponent::setRows (const std::vector<ParamRow>& params)
{
    std::vector<Texts> texts;
    for (const auto& param : params)
        texts.push_back (toTexts (param));
    setTexts (texts);
}

std::vector<CParamComponent::Texts> CParamComponent::getTypedRows() const
{
    std::vector<Texts> typedRows;
    for (const auto& row : rows)
    {
        Texts texts;
        for (const auto& cell : row)
            texts.add (cell->getText());
        if (! isEmpty (row))
            typedRows.push_back (texts);
    }
    return typedRows;
}

// The formula's text declares the same parameters as this table, and the user may have edited both. What he has changed, added or deleted in the text
// since it was `formerSource` is taken from there. All other parameters stay as he typed them here.
void CParamComponent::mergeWithSource (const std::vector<ParamRow>& formerSource, const std::vector<ParamRow>& source)
{
    auto typedRows = getTypedRows();
    std::vector<Texts> merged;
    for (const auto& declared : source)
    {
        const auto typed = takeOut (typedRows, declared.name);
        const bool isChangedInSource = ! hasRow (formerSource, declared);
        if (isChangedInSource)
            merged.push_back (toTexts (declared));
        else if (typed)
            merged.push_back (*typed);
    }

    for (const auto& undeclared : typedRows)
    {
        const bool isDeletedInSource = hasName (formerSource, nameOf (undeclared));
        if (! isDeletedInSource)
            merged.push_back (undeclared);
    }
    setTexts (merged);
}

// The parameter in this row of the table, if the row is complete.
std::optional<ParamRow> CParamComponent::readRow (const Row& row) const
{
    ParamRow param { .name = row.front()->getText().trim() };
    if (param.name.isEmpty())
        return {};
    for (int column = nameColumn + 1; column < numColumns; ++column)
    {
        const auto number = readNumber (row[(size_t) (column - nameColumn)]->getText());
        if (! number)
            return {};
        param.*columns[column].value = *number;
    }
    return param;
}

// Reads the complete rows at the top of the table. Returns false if anything is typed below them.
bool CParamComponent::readRows (std::vector<ParamRow>& params) const
{
    auto row = rows.begin();
    for (; row != rows.end(); ++row)
    {
        const auto param = readRow (*row);
        if (! param)
            break;
        params.push_back (*param);
    }
    return std::all_of (row, rows.end(), isEmpty);
}

bool CParamComponent::isEditing() const { return hasKeyboardFocus (true); }

// Colours the row in which the user types.
void CParamComponent::markRow()
{
    for (const auto& row : rows)
    {
        const bool isEdited = std::ranges::any_of (row, [] (const auto& cell) { return cell->hasKeyboardFocus (true); });
        for (const auto& cell : row)
            cell->setColour (juce::TextEditor::backgroundColourId, juce::Colour (isEdited ? formulaColours::marked : 0xffffffff));
    }
}

// Each column is as wide as its title needs: the columns share the width of the table by the number of characters.
int CParamComponent::getColumnLeft (int column) const
{
    int charactersBefore = 0, allCharacters = 0;
    for (int i = 0; i < numColumns; ++i)
    {
        if (i < column)
            charactersBefore += columns[i].characters;
        allCharacters += columns[i].characters;
    }
    return charactersBefore * getWidth() / allCharacters;
}

juce::Rectangle<int> CParamComponent::getCell (int row, int column) const
{
    const int left = getColumnLeft (column);
    return { left, headerHeight + rowHeight * row, getColumnLeft (column + 1) - left, rowHeight };
}

void CParamComponent::resized()
{
    for (int row = 0; row < numRows; ++row)
        for (int column = nameColumn; column < numColumns; ++column)
            rows[(size_t) row][(size_t) (column - nameColumn)]->setBounds (getCell (row, column).withTrimmedTop (1).withTrimmedRight (1));
}

void CParamComponent::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    g.setColour (findColour (skin::formula::paramHeader));
    g.fillRect (0, 0, getWidth(), headerHeight);

    // The titles, with lines between the columns.
    g.setFont (makeYaHeiFont (16.0f));
    for (int column = 0; column < numColumns; ++column)
    {
        const int left = getColumnLeft (column);
        g.setColour (findColour (skin::formula::paramSeparator));
        g.fillRect (left - 1, 0, 1, headerHeight);
        g.setColour (juce::Colour (formulaColours::gridLine));
        g.fillRect (left - 1, headerHeight, 1, getHeight() - headerHeight);
        g.setColour (findColour (skin::formula::paramTitle));
        const int width = getColumnLeft (column + 1) - left;
        drawText (g, juce::String::fromUTF8 (columns[column].title), left, 0, width, headerHeight, juce::Justification::centred);
    }
    g.setColour (findColour (skin::formula::paramHeaderLine));
    g.fillRect (0, headerHeight, getWidth(), 1);

    // The numbers of the rows, with lines between the rows.
    for (int row = 0; row < numRows; ++row)
    {
        const auto numberCell = getCell (row, 0);
        g.setColour (juce::Colour (formulaColours::faintText));
        drawText (g, juce::String (row + 1), numberCell, juce::Justification::centred);
        g.setColour (juce::Colour (formulaColours::gridLine));
        if (row > 0)
            g.fillRect (0, numberCell.getY(), getWidth(), 1);
    }
}
