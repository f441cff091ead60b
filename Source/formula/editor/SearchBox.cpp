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
    void listBoxItemDoubleClicked (int row, const juce::MouseEvent&) override { choose (row); }

    // Shows a match, with the keyword in blue.
    void paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool selected) override
    {
        if (selected)
            g.fillAll (juce::Colour (formulaColours::marked));
        if (row >= getNumRows())
            return;
        const auto match = owner.matches[row];
        const int keywordStart = std::max (0, match.indexOfIgnoreCase (owner.lastText));
        const int keywordEnd = keywordStart + owner.lastText.length();
        g.setFont (makeYaHeiFont (15.0f));
        drawPieces (g, { { match.substring (0, keywordStart), formulaColours::text },
                         { match.substring (keywordStart, keywordEnd), formulaColours::focusedFrame },
                         { match.substring (keywordEnd), formulaColours::text } },
                    { 3, 0, width - 3, height });
    }

private:
    void choose (int row)
    {
        if (row >= 0 && row < getNumRows())
            owner.choose (owner.matches[row]);
    }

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
    button.onClick = [this] { findExact(); };
    button.setColour (skin::formula::button, juce::Colour (searchBlue));

    list.setModel (model.get());
    list.setRowHeight (rowHeight);
    list.setOutlineThickness (1);
    list.setWantsKeyboardFocus (false);                  // after a click into it, too, the user types on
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

void CLookComponent::closeLists()
{
    list.setVisible (false);
    notFound.setVisible (false);
}

// Lists what matches the keyword, at each change of it.
void CLookComponent::search()
{
    const auto keyword = toSearchText (editor.getText());
    if (keyword == lastText)
        return;
    lastText = keyword;
    matches.clear();
    closeLists();
    if (keyword.isEmpty())
        return;
    matches = findMatches (keyword);
    if (matches.isEmpty())
        return tellNothingFound();

    list.updateContent();
    list.setBounds (getX(), getBottom(), editorWidth, rowHeight * std::min (matches.size(), mostRows) + 2);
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

// The button, or Return without a list: goes to the formula or function that has exactly the typed name.
void CLookComponent::findExact()
{
    const auto name = toSearchText (editor.getText());
    if (name.isEmpty())
        return;
    const auto found = findMatches (name);
    const int index = found.indexOf (name, true);
    if (index >= 0)
        choose (found[index]);
    else if (! list.isVisible())
        tellNothingFound();
}

void CLookComponent::choose (juce::String match)         // a copy: the list of matches is cleared here
{
    closeLists();
    clearKeyword();
    onChosen (match);
}

void CLookComponent::editorKeyPressed (const juce::KeyPress& key)
{
    // While a list or note is open below the field, Escape closes only that, and not the whole window.
    editor.setEscapeAndReturnKeysConsumed (list.isVisible() || notFound.isVisible());
    if (key == juce::KeyPress::escapeKey)
        return closeLists();
    if (key == juce::KeyPress::returnKey && ! list.isVisible())
        return findExact();
    if (! list.isVisible())
        return;
    const int numMatches = matches.size();
    const int row = list.getSelectedRow();
    if (key == juce::KeyPress::downKey)
        list.selectRow ((row + 1) % numMatches);
    else if (key == juce::KeyPress::upKey)
        list.selectRow ((std::max (row, 0) + numMatches - 1) % numMatches);
    else if (key == juce::KeyPress::returnKey && row >= 0)
        choose (matches[row]);
}

// The note that nothing was found stays until the user goes on elsewhere.
void CLookComponent::focusOfChildComponentChanged (FocusChangeType)
{
    if (! hasKeyboardFocus (true))
        notFound.setVisible (false);
}
