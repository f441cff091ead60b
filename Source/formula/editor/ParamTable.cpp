#include "formula/editor/ParamTable.h"

#include "constants/Formulas.h"
#include "formula/Inputs.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int headerHeight = 26, rowHeight = 24, nameLength = 21, valueLength = 15, decimals = 6;
constexpr int headerRow = -1;

// Titles in the order of the columns; each column is as wide as its title needs.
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
        const int point = text.indexOfChar ('.');
        const bool tooLong = text.length() > valueLength || (point >= 0 && text.length() - point - 1 > decimals);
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
    for (int i = 0; i < numRows * (numColumns - 1); ++i)
    {
        auto& cell = *cells.emplace_back (std::make_unique<CParamTextEditor> (*this));
        addAndMakeVisible (cell);
        cell.setFont (makeYaHeiFont (16.0f));
        cell.setColour (juce::TextEditor::outlineColourId, juce::Colours::transparentWhite);
        cell.setColour (juce::TextEditor::focusedOutlineColourId, juce::Colours::transparentWhite);
        cell.setIndents (3, 0);
        cell.setSelectAllWhenFocused (true);
        cell.setEscapeAndReturnKeysConsumed (false);
        if (i % (numColumns - 1) == 0)                   // a row begins with the name
            cell.setInputFilter (new CParamNameInputFilter, true);
        else
            cell.setInputFilter (new CParamValueInputFilter, true);
        cell.onTextChange = [this]
        {
            if (onEdited)
                onEdited();
        };
    }
}

CParamComponent::~CParamComponent() = default;

CParamComponent::Texts CParamComponent::toTexts (const ParamRow& row) const
{
    Texts texts (row.name);
    for (int column = 2; column < numColumns; ++column)
        texts.add (juce::String (formatParamValue (row.*columns[column].value)));
    return texts;
}

void CParamComponent::setTexts (const std::vector<Texts>& rows)
{
    for (int row = 0; row < numRows; ++row)
        for (int column = 1; column < numColumns; ++column)
        {
            const auto text = row < (int) rows.size() ? rows[(size_t) row][column - 1] : juce::String();
            if (auto& cell = getEditor (row, column); cell.getText() != text)
            {
                cell.setText (text, false);
                cell.moveCaretToTop (false);
            }
        }
}

void CParamComponent::setRows (const std::vector<ParamRow>& rows)
{
    std::vector<Texts> texts;
    for (const auto& row : rows)
        texts.push_back (toTexts (row));
    setTexts (texts);
}

std::vector<CParamComponent::Texts> CParamComponent::getTypedRows() const
{
    std::vector<Texts> typedRows;
    for (int row = 0; row < numRows; ++row)
    {
        Texts texts;
        for (int column = 1; column < numColumns; ++column)
            texts.add (getEditor (row, column).getText());
        if (texts.joinIntoString ({}).isNotEmpty())
            typedRows.push_back (texts);
    }
    return typedRows;
}

// The formula's source declares the same parameters as this table, and the user has edited both. This is a three-way merge: a parameter that
// he has changed, added or deleted in the source since `formerSource` is taken from there. All others stay as he typed them here.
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

// Reads the rows from the top, as far as they are complete. Returns false if anything is typed in the cells below them.
bool CParamComponent::readRows (std::vector<ParamRow>& rows) const
{
    int row = 0;
    for (; row < numRows; ++row)
    {
        ParamRow found { .name = getEditor (row, 1).getText().trim() };
        bool isComplete = found.name.isNotEmpty();
        for (int column = 2; column < numColumns && isComplete; ++column)
        {
            const auto value = readNumber (getEditor (row, column).getText());
            isComplete = value.has_value();
            found.*columns[column].value = value.value_or (0);
        }
        if (! isComplete)
            break;
        rows.push_back (found);
    }
    return std::all_of (cells.begin() + row * (numColumns - 1), cells.end(), [] (const auto& cell) { return cell->isEmpty(); });
}

bool CParamComponent::isEditing() const { return hasKeyboardFocus (true); }

// Colours the row in which the user types.
void CParamComponent::markRow()
{
    for (int row = 0; row < numRows; ++row)
    {
        bool isEdited = false;
        for (int column = 1; column < numColumns; ++column)
            isEdited |= getEditor (row, column).hasKeyboardFocus (true);
        for (int column = 1; column < numColumns; ++column)
            getEditor (row, column).setColour (juce::TextEditor::backgroundColourId, juce::Colour (isEdited ? formulaColours::marked : 0xffffffff));
    }
}

// The area of a cell. Each column is as wide as its title needs: they share the width of the table by the number of characters.
juce::Rectangle<int> CParamComponent::getCell (int row, int column) const
{
    int charactersBefore = 0, allCharacters = 0;
    for (int i = 0; i < numColumns; ++i)
    {
        charactersBefore += i < column ? columns[i].characters : 0;
        allCharacters += columns[i].characters;
    }
    const int left = charactersBefore * getWidth() / allCharacters;
    const int right = (charactersBefore + columns[column].characters) * getWidth() / allCharacters;
    const int top = row == headerRow ? 0 : headerHeight + rowHeight * row;
    return { left, top, right - left, row == headerRow ? headerHeight : rowHeight };
}

void CParamComponent::resized()
{
    for (int row = 0; row < numRows; ++row)
        for (int column = 1; column < numColumns; ++column)
            getEditor (row, column).setBounds (getCell (row, column).withTrimmedTop (1).withTrimmedRight (1));
}

void CParamComponent::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    g.setColour (findColour (skin::formula::paramHeader));
    g.fillRect (0, 0, getWidth(), headerHeight);
    g.setFont (makeYaHeiFont (16.0f));
    for (int column = 0; column < numColumns; ++column)
    {
        const auto header = getCell (headerRow, column);
        g.setColour (findColour (skin::formula::paramTitle));
        drawText (g, juce::String::fromUTF8 (columns[column].title), header, juce::Justification::centred, true);
        if (column + 1 == numColumns)
            break;
        g.setColour (findColour (skin::formula::paramSeparator));
        g.fillRect (header.getRight() - 1, 0, 1, headerHeight);
        g.setColour (juce::Colour (formulaColours::gridLine));
        g.fillRect (header.getRight() - 1, headerHeight, 1, getHeight() - headerHeight);
    }
    g.setColour (findColour (skin::formula::paramHeaderLine));
    g.fillRect (0, headerHeight, getWidth(), 1);
    for (int row = 0; row < numRows; ++row)
    {
        const auto cell = getCell (row, 0);
        g.setColour (juce::Colour (formulaColours::faintText));
        drawText (g, juce::String (row + 1), cell, juce::Justification::centred, true);
        g.setColour (juce::Colour (formulaColours::gridLine));
        if (row > 0)
            g.fillRect (0, cell.getY(), getWidth(), 1);
    }
}
