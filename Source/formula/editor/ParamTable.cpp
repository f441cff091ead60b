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
    // The toolkit calls this when the user types, pastes or deletes something in a cell for a number. What it returns
    // takes the place of the selected text.
    juce::String filterNewText (juce::TextEditor& editor, const juce::String& newInput) override
    {
        // The user deletes the selected text.
        if (newInput.isEmpty())
            return {};

        // Only digits, points and minus signs are let in, and only as long as the number isn't too long.
        const auto typed = newInput.retainCharacters ("0123456789.-");
        const auto newNumber = getTextAfterTyping (editor, typed);
        const int numDecimals = newNumber.fromFirstOccurrenceOf (".", false, false).length();
        const bool isTooLong = newNumber.length() > longestValue || numDecimals > mostDecimals;

        // To refuse the input, the selected text itself is returned, so that nothing changes.
        return isTooLong || typed.isEmpty() ? refuseInput (editor) : typed;
    }
};

// Reads the number that the user has typed into a cell of a table. Returns false if it is wrong or unfinished, such as
// "1.2.3" or "-".
bool readNumber (const juce::TextEditor& cell, double& number)
{
    const auto text = cell.getText();
    const auto withoutSign = text.startsWithChar ('-') ? text.substring (1) : text;
    number = text.getDoubleValue();

    // The cell only takes digits, points and minus signs. In a number, a minus sign
    // stands only at the start, and there is no second point.
    return withoutSign.containsAnyOf ("0123456789") && ! withoutSign.containsChar ('-')
        && withoutSign.indexOfChar ('.') == withoutSign.lastIndexOfChar ('.');
}

juce::String nameOf (const juce::StringArray& typedRow) { return typedRow[0].trim(); }

bool isNewOrChanged (const ParamRow& param, const std::vector<ParamRow>& old) { return std::ranges::find (old, param) == old.end(); }
bool wasInSource (const juce::String& name, const std::vector<ParamRow>& old) { return std::ranges::find (old, name, &ParamRow::name) != old.end(); }

// Takes the row of a parameter out of the rows of a table. Returns the texts of its cells, or none if there is no such
// row.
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
    // The user has left this cell of the table in which he enters the parameters of a formula.
    void focusLost (FocusChangeType cause) override
    {
        CCustomTextEditor::focusLost (cause);

        // The text was selected when he came. Moving the cursor deselects it.
        constexpr bool selectsText = false;
        moveCaretToTop (selectsText);

        // Only the row in which the user types has a colour.
        owner.updateRowColours();
    }

private:
    CParamComponent& owner;
};

// Makes the table in which the user enters the parameters of a formula. The last column exists only for trading
// formulas, which tell when to buy or sell: their tests vary each parameter by its step.
CParamComponent::CParamComponent (int formulaType)
    : hasStepColumn (formulaType == formula_types::trading), numColumns (hasStepColumn ? allColumns : allColumns - 1)
{
    // The column before the names has no cells: it only shows the numbers of the rows.
    for (auto& row : cells)
        for (int column = nameColumn; column < numColumns; ++column)
        {
            auto& cell = *row.emplace_back (std::make_unique<CParamTextEditor> (*this));
            addAndMakeVisible (cell);
            cell.setFont (makeYaHeiFont (16.0f));

            // The table draws the lines between the cells, so these need no outlines.
            cell.setColour (juce::TextEditor::outlineColourId, juce::Colours::transparentWhite);
            cell.setColour (juce::TextEditor::focusedOutlineColourId, juce::Colours::transparentWhite);
            cell.setIndents (3, 0);
            cell.setSelectAllWhenFocused (true);

            // Escape also reaches the window, and closes it.
            cell.setEscapeAndReturnKeysConsumed (false);

            // A filter decides what the user can type.
            constexpr bool isOwnedByCell = true;
            if (column == nameColumn)
                cell.setInputFilter (new CParamNameInputFilter, isOwnedByCell);
            else
                cell.setInputFilter (new CParamValueInputFilter, isOwnedByCell);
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

// Writes texts into the table in which the user enters the parameters of a formula, from the top row on. All rows below
// them become empty.
void CParamComponent::setTexts (const std::vector<Texts>& texts)
{
    for (size_t row = 0; row < numRows; ++row)
        for (size_t column = 0; column < cells[row].size(); ++column)
        {
            const auto text = row < texts.size() ? texts[row][(int) column] : juce::String();
            auto& cell = *cells[row][column];

            // The user may be typing in this cell. If its text is still the same, his cursor must stay where it is.
            if (cell.getText() == text)
                continue;
            constexpr bool reportsChange = false, selectsText = false;
            cell.setText (text, reportsChange);

            // A long text is shown from its beginning.
            cell.moveCaretToTop (selectsText);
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

// Reads a parameter of a formula from a row of the table where the user enters it. An incomplete row gives nothing.
std::optional<ParamRow> CParamComponent::readRow (const Row& row) const
{
    const auto &name = *row[0], &defaultValue = *row[1], &maxValue = *row[2], &minValue = *row[3];
    ParamRow param { .name = name.getText().trim() };

    // Only trading formulas have a fifth cell. It holds the step by which tests vary the parameter.
    const bool isComplete = param.name.isNotEmpty() && readNumber (defaultValue, param.defaultValue) && readNumber (maxValue, param.maxValue)
                         && readNumber (minValue, param.minValue) && (! hasStepColumn || readNumber (*row[4], param.step));
    return isComplete ? std::optional (param) : std::nullopt;
}

// Reads the parameters of a formula from the table into which the user types them, up to the first row that isn't
// complete. Returns false if there is anything in this row or below it: the user is still typing.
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

// Finds where a column of the table begins. Each column is as wide as its title needs: the columns share the width of
// the table by the number of characters in their titles.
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

// Places the cells of the table in which the user enters the parameters of a formula.
void CParamComponent::resized()
{
    // The column before the names has no cells: it only shows the numbers of the rows.
    for (int row = 0; row < numRows; ++row)
        for (int column = nameColumn; column < numColumns; ++column)
        {
            // A pixel at the top and at the right is left to the lines between the cells.
            const auto area = getCellArea (row, column).withTrimmedTop (1).withTrimmedRight (1);
            cells[(size_t) row][(size_t) (column - nameColumn)]->setBounds (area);
        }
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
