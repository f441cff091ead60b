#include "formula/editor/ParamTable.h"

#include "constants/Formulas.h"
#include "formula/Inputs.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int headerHeight = 26, rowHeight = 24, longestName = 21, longestValue = 15, mostDecimals = 6;

enum { numberColumn, nameColumn, defaultColumn, maximumColumn, minimumColumn, stepColumn, allColumns };
constexpr struct { const char* title; int characters; } columns[] { { "序号", 2 }, { "参数名", 3 }, { "缺省", 2 }, { "最大", 2 }, { "最小", 2 }, { "测试步长", 4 } };

class CParamNameInputFilter final : public juce::TextEditor::InputFilter
{
public:
    juce::String filterNewText (juce::TextEditor& editor, const juce::String& newInput) override
    {
        return newInput.toUpperCase().removeCharacters ("\r\n\t").substring (0, std::max (0, longestName - getLengthWithoutSelection (editor)));
    }
};

juce::String getTextAfterTyping (const juce::TextEditor& editor, const juce::String& typed)
{
    const auto marked = editor.getHighlightedRegion();
    const int place = marked.isEmpty() ? editor.getCaretPosition() : marked.getStart();
    return editor.getText().replaceSection (place, marked.getLength(), typed);
}

class CParamValueInputFilter final : public juce::TextEditor::InputFilter
{
public:
    // Lets the user type only digits, points and minus signs into a number, and only up to its greatest length.
    juce::String filterNewText (juce::TextEditor& editor, const juce::String& newInput) override
    {
        if (newInput.isEmpty())
            return {};
        const auto typed = newInput.retainCharacters ("0123456789.-");
        const auto newNumber = getTextAfterTyping (editor, typed);
        const int numDecimals = newNumber.fromFirstOccurrenceOf (".", false, false).length();
        const bool isTooLong = newNumber.length() > longestValue || numDecimals > mostDecimals;
        return isTooLong || typed.isEmpty() ? refuseInput (editor) : typed;
    }
};

// Reads the number that the user has typed into a cell. Returns false for unfinished or wrong texts such as "-" and "1.2.3".
bool readNumber (const juce::TextEditor& cell, double& number)
{
    const auto text = cell.getText();
    const auto digits = text.startsWithChar ('-') ? text.substring (1) : text;
    number = text.getDoubleValue();
    return digits.containsAnyOf ("0123456789") && ! digits.containsChar ('-') && digits.indexOfChar ('.') == digits.lastIndexOfChar ('.');
}

juce::String nameOf (const juce::StringArray& typedRow) { return typedRow[0].trim(); }

bool isNewOrChanged (const ParamRow& param, const std::vector<ParamRow>& old) { return std::ranges::find (old, param) == old.end(); }
bool wasInSource (const juce::String& name, const std::vector<ParamRow>& old) { return std::ranges::find (old, name, &ParamRow::name) != old.end(); }

// Removes the row of a parameter, and returns its texts; none if there is no such row.
juce::StringArray takeRow (const juce::String& name, std::vector<juce::StringArray>& rows)
{
    const auto row = std::ranges::find (rows, name, nameOf);
    if (row == rows.end())
        return {};
    auto texts = *row;
    rows.erase (row);
    return texts;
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
        owner.updateRowColours();
    }
    void focusLost (FocusChangeType cause) override
    {
        CCustomTextEditor::focusLost (cause);
        moveCaretToTop (false);                          // deselects the text
        owner.updateRowColours();                        // Only the row in which the user types has a colour.
    }

private:
    CParamComponent& owner;
};

// Only trading formulas have a column for steps, by which their tests vary a parameter.
CParamComponent::CParamComponent (int formulaType)
    : hasStepColumn (formulaType == formula_types::trading), numColumns (hasStepColumn ? allColumns : allColumns - 1)
{
    for (auto& row : cells)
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

bool CParamComponent::isEmpty (const Row& row) { return std::ranges::all_of (row, [] (const auto& cell) { return cell->isEmpty(); }); }

CParamComponent::Texts CParamComponent::toTexts (const ParamRow& param) const
{
    Texts texts (param.name);
    for (const double value : { param.defaultValue, param.maxValue, param.minValue })
        texts.add (juce::String (formatParamValue (value)));
    if (hasStepColumn)
        texts.add (juce::String (formatParamValue (param.step)));
    return texts;
}

// Fills the table from the top, and empties all rows below.
void CParamComponent::setTexts (const std::vector<Texts>& texts)
{
    for (size_t row = 0; row < numRows; ++row)
        for (size_t i = 0; i < cells[row].size(); ++i)
        {
            const auto text = row < texts.size() ? texts[row][(int) i] : juce::String();
            auto& cell = *cells[row][i];
            if (cell.getText() == text)
                continue;                                // The user may be typing in this cell, and keeps his cursor.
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
    for (const auto& row : cells)
    {
        Texts texts;
        for (const auto& cell : row)
            texts.add (cell->getText());
        if (! isEmpty (row))
            typedRows.push_back (texts);
    }
    return typedRows;
}

// The user can change a formula's parameters in this table, or in the formula's source, which declares them. After a
// change in the source, this updates the table. The source declared `oldSourceParams` before the change, and declares
// `newSourceParams` now. What the user has typed into the table stays, except where the source has changed.
void CParamComponent::updateFromSource (const std::vector<ParamRow>& oldSourceParams, const std::vector<ParamRow>& newSourceParams)
{
    // First come the parameters that the source declares. takeRow() removes the row of each from `remainingRows`.
    auto remainingRows = getTypedRows();
    std::vector<Texts> updatedRows;
    for (const auto& param : newSourceParams)
    {
        const auto typedRow = takeRow (param.name, remainingRows);
        const bool isInTable = ! typedRow.isEmpty();

        // A parameter that is new or changed in the source is copied from there. Any other keeps its row, or stays away
        // if the user has deleted its row.
        if (isNewOrChanged (param, oldSourceParams))
            updatedRows.push_back (toTexts (param));
        else if (isInTable)
            updatedRows.push_back (typedRow);
    }

    // The remaining rows are parameters that the source doesn't declare. If the source declared a parameter before, the
    // user has deleted it there, so its row goes. If he has typed it only into the table, its row stays.
    for (const auto& row : remainingRows)
    {
        const bool isDeletedFromSource = wasInSource (nameOf (row), oldSourceParams);
        if (! isDeletedFromSource)
            updatedRows.push_back (row);
    }
    setTexts (updatedRows);
}

// The parameter in this row of the table, if the row is complete. Its cells begin with the name.
std::optional<ParamRow> CParamComponent::readRow (const Row& row) const
{
    ParamRow param { .name = row[0]->getText().trim() };
    const bool isComplete = param.name.isNotEmpty() && readNumber (*row[1], param.defaultValue) && readNumber (*row[2], param.maxValue)
                         && readNumber (*row[3], param.minValue) && (! hasStepColumn || readNumber (*row[4], param.step));
    return isComplete ? std::optional (param) : std::nullopt;
}

// Reads the complete rows at the top of the table. Returns false if there is more in the table: the user is still typing a row.
bool CParamComponent::readRows (std::vector<ParamRow>& params) const
{
    auto row = cells.begin();
    for (; row != cells.end(); ++row)
    {
        const auto param = readRow (*row);
        if (! param)
            break;
        params.push_back (*param);
    }
    return std::all_of (row, cells.end(), isEmpty);
}

bool CParamComponent::isEditing() const { return hasKeyboardFocus (true); }

// Colours the row in which the user types.
void CParamComponent::updateRowColours()
{
    for (const auto& row : cells)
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

juce::Rectangle<int> CParamComponent::getCellArea (int row, int column) const
{
    const int left = getColumnLeft (column);
    return { left, headerHeight + rowHeight * row, getColumnLeft (column + 1) - left, rowHeight };
}

// Places the cells into which the user types, beginning with the names. They leave the lines above and beside them in view.
void CParamComponent::resized()
{
    for (int row = 0; row < numRows; ++row)
        for (int column = nameColumn; column < numColumns; ++column)
            cells[(size_t) row][(size_t) (column - nameColumn)]->setBounds (getCellArea (row, column).withTrimmedTop (1).withTrimmedRight (1));
}

void CParamComponent::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    g.setColour (findColour (skin::formula::paramHeader));
    g.fillRect (0, 0, getWidth(), headerHeight);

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

    for (int row = 0; row < numRows; ++row)
    {
        const auto numberCell = getCellArea (row, numberColumn);
        g.setColour (juce::Colour (formulaColours::faintText));
        drawText (g, juce::String (row + 1), numberCell, juce::Justification::centred);
        g.setColour (juce::Colour (formulaColours::gridLine));
        if (row > 0)
            g.fillRect (0, numberCell.getY(), getWidth(), 1);
    }
}
