#include "formula/editor/SearchBox.h"

#include "QZ_Common/Text.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int rowHeight = 24, mostRows = 10, editorWidth = 145, longKeyword = 8;
constexpr uint32_t searchBlue = 0xff1563a9;
}

class CLookComponent::Matches final : public juce::ListBoxModel
{
public:
    explicit Matches (CLookComponent& newOwner) : owner (newOwner) {}

    int getNumRows() override { return owner.matches.size(); }
    void listBoxItemDoubleClicked (int row, const juce::MouseEvent&) override
    {
        if (row < getNumRows())                          // The user may have typed on between the clicks.
            owner.choose (owner.matches[row]);
    }

    void paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool selected) override
    {
        if (row >= getNumRows())
            return;
        if (selected)
            g.fillAll (juce::Colour (formulaColours::marked));
        const auto match = owner.matches[row];
        const auto keyword = owner.lastText;
        const int keywordStart = std::max (0, match.indexOfIgnoreCase (keyword));
        const int keywordEnd = keywordStart + keyword.length();
        g.setFont (makeYaHeiFont (15.0f));
        drawPieces (g, { { match.substring (0, keywordStart), formulaColours::text },
                         { match.substring (keywordStart, keywordEnd), formulaColours::focusedFrame },
                         { match.substring (keywordEnd), formulaColours::text } },
                    { 3, 0, width - 3, height });
    }

private:
    CLookComponent& owner;
};

CLookComponent::CLookComponent() : button ("查找"_s, CFormulaDrawButton::confirm, 50), model (std::make_unique<Matches> (*this))
{
    addAndMakeVisible (editor);
    addAndMakeVisible (button);
    editor.setFont (makeYaHeiFont (15.0f));
    editor.setTextToShowWhenEmpty ("请输入关键字"_s, juce::Colour (formulaColours::hint));
    editor.showsHintWhileFocused = true;
    editor.setInputRestrictions (maxNameCharacters);
    editor.setColour (juce::TextEditor::focusedOutlineColourId, juce::Colour (searchBlue));
    editor.listener = this;
    editor.onTextChange = [this] { search(); };
    button.onClick = [this] { chooseTypedName(); };
    button.setColour (skin::formula::button, juce::Colour (searchBlue));

    list.setModel (model.get());
    list.setRowHeight (rowHeight);
    list.setOutlineThickness (1);
    list.setWantsKeyboardFocus (false);                  // The user may click into the list and type on.
    list.setColour (juce::ListBox::outlineColourId, juce::Colour (searchBlue));
    notFound.setColour (juce::Label::backgroundColourId, juce::Colours::white);
    notFound.setColour (juce::Label::outlineColourId, juce::Colour (formulaColours::text));
    notFound.setFont (makeYaHeiFont (15.0f));
}

CLookComponent::~CLookComponent() { list.setModel (nullptr); }

void CLookComponent::addToParent (juce::Component& parent)
{
    parent.addAndMakeVisible (*this);
    parent.addChildComponent (list);
    parent.addChildComponent (notFound);
}

void CLookComponent::resized()
{
    editor.setBounds (0, 0, editorWidth, getHeight());
    button.setBounds (editorWidth, 0, getWidth() - editorWidth, getHeight());
}

void CLookComponent::clearKeyword() { editor.setText ({}, true); }

void CLookComponent::hideResults()
{
    list.setVisible (false);
    notFound.setVisible (false);
}

// Called whenever the user has changed the keyword: lists what matches it.
void CLookComponent::search()
{
    const auto keyword = toSearchText (editor.getText());
    if (keyword == lastText)
        return;
    lastText = keyword;
    matches.clear();
    hideResults();
    if (keyword.isEmpty())
        return;
    matches = findMatches (keyword);
    if (matches.isEmpty())
        return tellNothingFound();

    list.updateContent();
    list.setBounds (getX(), getBottom(), editorWidth, rowHeight * std::min (matches.size(), mostRows) + 2 * list.getOutlineThickness());
    list.selectRow (0);
    list.scrollToEnsureRowIsOnscreen (0);
    list.setVisible (true);
    list.toFront (false);
    list.repaint();
}

void CLookComponent::tellNothingFound()
{
    const auto keyword = "\"" + editor.getText() + "\"";
    const bool needsTwoLines = editor.getText().length() > longKeyword;
    notFound.setText (keyword + (needsTwoLines ? "\n" : "") + " 未找到匹配项"_s, juce::dontSendNotification);
    notFound.setBounds (getX(), getBottom(), needsTwoLines ? getWidth() : editorWidth, needsTwoLines ? 2 * rowHeight : rowHeight);
    notFound.setVisible (true);
    notFound.toFront (false);
}

// Chooses the formula or function whose whole name the user has typed into the search field, in capitals or not.
// He asks for this by the search button or the Return key.
void CLookComponent::chooseTypedName()
{
    const auto name = toSearchText (editor.getText());
    if (name.isEmpty())
        return;

    // findMatches() also finds longer names that contain the typed one. Only the same name is chosen.
    const auto matchingNames = findMatches (name);
    const int index = matchingNames.indexOf (name, /*ignoreCase*/ true);
    if (index >= 0)
        return choose (matchingNames[index]);

    // The list below the search field may be open, and offer longer names. If it is closed, say that nothing was found.
    if (! list.isVisible())
        tellNothingFound();
}

// Hands over what the user has chosen. `match` is a copy, because the list of matches is emptied together with the keyword.
void CLookComponent::choose (juce::String match)
{
    hideResults();
    clearKeyword();
    onChosen (match);
}

// Acts on a key that the user presses in the search field (`editor`), before the field itself gets the key.
// Below the field, a list of matching names may be open, or a note that nothing was found.
void CLookComponent::editorKeyPressed (const juce::KeyPress& key)
{
    // Escape closes the list or the note. If neither is shown, the field passes the key on to the window, which closes.
    const bool isListOpen = list.isVisible(), areResultsShown = isListOpen || notFound.isVisible();
    editor.setEscapeAndReturnKeysConsumed (areResultsShown);

    // Return chooses the selected name, or without a list the typed one. The arrow keys go round and round in the list.
    const int selectedRow = list.getSelectedRow(), lastRow = matches.size() - 1;
    if (key == juce::KeyPress::escapeKey)
        hideResults();
    else if (key == juce::KeyPress::returnKey && ! isListOpen)
        chooseTypedName();
    else if (key == juce::KeyPress::returnKey && selectedRow >= 0)
        choose (matches[selectedRow]);
    else if (key == juce::KeyPress::downKey && isListOpen)
        list.selectRow (selectedRow < lastRow ? selectedRow + 1 : 0);
    else if (key == juce::KeyPress::upKey && isListOpen)
        list.selectRow (selectedRow > 0 ? selectedRow - 1 : lastRow);
}

// The note that nothing was found stays until the user goes on elsewhere.
void CLookComponent::focusOfChildComponentChanged (FocusChangeType)
{
    if (! hasKeyboardFocus (true))
        notFound.setVisible (false);
}
