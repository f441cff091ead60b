#include "mystock/SearchEditor.h"

#include "QZ_Common/Text.h"
#include "mystock/KeyboardSpirit.h"
#include "widgets/Images.h"

MyEditor* MyEditor::statusSearchEditor = nullptr;

// The list of matches is a window beside the search field. It is hidden when the field moves or disappears.
class MyEditor::MovementWatcher : private juce::ComponentMovementWatcher
{
public:
    explicit MovementWatcher (MyEditor& editor) : ComponentMovementWatcher (&editor), owner (editor) {}

private:
    using ComponentMovementWatcher::componentMovedOrResized;
    using ComponentMovementWatcher::componentVisibilityChanged;
    void componentMovedOrResized (bool, bool) override { owner.hideList(); }
    void componentPeerChanged() override               { owner.hideList(); }
    void componentVisibilityChanged() override         { if (! owner.isShowing()) owner.hideList(); }

    MyEditor& owner;
};

MyEditor::MyEditor() : movementWatcher (std::make_unique<MovementWatcher> (*this))
{
    icon.setImagePlacement (juce::RectanglePlacement::centred);
    icon.setInterceptsMouseClicks (false, false);
    addAndMakeVisible (icon);
    addListener (this);
    setEscapeAndReturnKeysConsumed (false);
    lookAndFeelChanged();
}

MyEditor::~MyEditor()
{
    if (statusSearchEditor == this)
        statusSearchEditor = nullptr;
}

// Whether a key that is typed anywhere in the window begins a search: codes, names and their initials begin with a digit, a letter or *.
bool MyEditor::beginsSearch (const juce::KeyPress& key)
{
    const auto character = key.getTextCharacter();
    const bool isAscii = character < 128;
    return character == '*' || (isAscii && juce::CharacterFunctions::isLetterOrDigit (character));
}

bool MyEditor::isListOpen() const { return matchList != nullptr && matchList->isVisible(); }

void MyEditor::hideList()
{
    if (matchList != nullptr)
        matchList->setVisible (false);
}

// Changes the text without a search. If the user is in the field, the text is selected, so that he can type the next text over it.
void MyEditor::showText (const juce::String& text)
{
    reportedText = text;                                 // reportNewText doesn't report this text
    setText (text, false);
    const int numSelected = hasKeyboardFocus (false) ? getTotalNumChars() : 0;
    setHighlightedRegion ({ 0, numSelected });
}

// The user leaves this search field: the keyboard goes back to where he was before the search, or else to the page.
void MyEditor::giveFocusBack()
{
    // This is a copy, as giveAwayKeyboardFocus leads to focusLost, which clears focusBeforeSearch.
    const auto formerOwner = focusBeforeSearch;
    giveAwayKeyboardFocus();
    auto* page = findPage();
    if (formerOwner != nullptr && formerOwner->isShowing())
        formerOwner->grabKeyboardFocus();
    else if (page != nullptr && page->isShowing())
        page->grabKeyboardFocus();
}

// The page on which this field lies, within a bar.
juce::Component* MyEditor::findPage() const
{
    auto* bar = getParentComponent();
    return bar != nullptr ? bar->getParentComponent() : nullptr;
}

// Lets Return, Escape and the arrows up and down control the search. All other keys change the text.
bool MyEditor::keyPressed (const juce::KeyPress& key)
{
    using Key = juce::KeyPress;
    const bool endsTyping = key.isKeyCode (Key::returnKey) || key.isKeyCode (Key::escapeKey);
    const bool movesInList = key.isKeyCode (Key::upKey) || key.isKeyCode (Key::downKey);
    const bool controlsSearch = (endsTyping || movesInList) && ! key.getModifiers().isAnyModifierKeyDown();
    if (! controlsSearch)
        return CCustomTextEditor::keyPressed (key);
    const SafePointer<MyEditor> self (this);
    reportNewText();                                     // The toolkit may not have reported the latest letters yet.
    if (self == nullptr)                                 // The listener may close the page with this field.
        return true;
    const auto typedText = reportedText;                 // a copy, as finishTyping changes reportedText
    return endsTyping ? finishTyping (key, typedText) : listener->editorKeyPressed (key, typedText);
}

// The user has pressed Return or Escape in this search field: empties the field, and tells the listener what was typed.
// Returns false if the key is left to the dialog or page around the field. A dialog may then close.
bool MyEditor::finishTyping (const juce::KeyPress& key, const juce::String& typedText)
{
    const SafePointer<MyEditor> self (this);
    showText ({});
    const bool hasListenerUsedKey = listener->editorKeyPressed (key, typedText);

    // The listener may have closed the page with this field.
    if (self == nullptr)
        return true;

    // If the user has typed nothing into a field in a dialog or page, Return and Escape are meant for that.
    const bool isKeyUsed = hasListenerUsedKey || ! isEmptyFieldInDialog (typedText);
    endSearchUnlessContinued();
    return isKeyUsed;
}

// Search fields in dialogs and pages keep the keyboard when they are empty, unlike the one in the status bar. If the user
// has typed nothing there, Return and Escape are meant for the dialog or page.
bool MyEditor::isEmptyFieldInDialog (const juce::String& typedText) const
{
    const bool isInDialog = keepsFocusWhenEmpty;
    return isInDialog && typedText.isEmpty();
}

// Ends the search, unless the listener has put another text into the field, or has opened a list.
void MyEditor::endSearchUnlessContinued()
{
    if (isEmpty() && ! isListOpen())
        endSearch();
}

// Returns the keyboard to where the user was before the search. In dialogs, the field keeps it.
void MyEditor::endSearch()
{
    if (! keepsFocusWhenEmpty && hasKeyboardFocus (true))
        giveFocusBack();
}

// Guesses from a text which key the user pressed last: that of the last letter or, if the text is empty, Backspace.
static int guessLatestKey (const juce::String& text) { return text.isEmpty() ? juce::KeyPress::backspaceKey : (int) text.getLastCharacter(); }

// Tells the listener which text is in this search field, if the user has changed the text. If he has deleted the text,
// the search ends.
void MyEditor::reportNewText()
{
    // Blanks don't count for a search, so they are left out.
    const auto text = toSearchText (getText());
    if (text == reportedText)
        return;
    reportedText = text;

    // The listener also expects the key that was pressed. The toolkit has only told that the text has changed, so the
    // key is guessed from the text.
    const juce::KeyPress latestKey (guessLatestKey (text));

    // The listener may close the page with this field.
    const SafePointer<MyEditor> self (this);
    listener->editorKeyPressed (latestKey, text);
    if (self != nullptr && text.isEmpty())
        endSearch();
}

// A click into the empty field lists what the user chose earlier. A click on a text lists its matches again.
void MyEditor::mouseUp (const juce::MouseEvent& event)
{
    CCustomTextEditor::mouseUp (event);
    if (event.mods.isPopupMenu())
        return;
    if (isEmpty())
        listener->editorClicked();
    else if (! isListOpen())
        showMatches();
}

// Opens the list with the matches of the text. The listener does so at any key, and F1 does nothing else in the list.
void MyEditor::showMatches() { listener->editorKeyPressed (juce::KeyPress (juce::KeyPress::F1Key), toSearchText (getText())); }

void MyEditor::focusGained (FocusChangeType cause)
{
    CCustomTextEditor::focusGained (cause);
    if (getText().isNotEmpty() && cause == focusChangedByMouseClick)
        showMatches();
}

// Shows the text of the latest search again when the user leaves the field.
void MyEditor::focusLost (FocusChangeType cause)
{
    showText (textOfShownSearch);
    focusBeforeSearch = nullptr;
    hideList();
    CCustomTextEditor::focusLost (cause);
}

void MyEditor::resized()
{
    CCustomTextEditor::resized();
    icon.setBounds (getWidth() - 21, 3, 15, juce::jmax (0, getHeight() - 6));
}

void MyEditor::lookAndFeelChanged()
{
    CCustomTextEditor::lookAndFeelChanged();
    icon.setImage (loadImageFile ("keyspirit_search"));
}

// The status bar's search field takes what is typed anywhere in the window. It must not do so while the user types into a page's search field.
static void letStatusBarTakeKeys (bool take)
{
    if (MyEditor::statusSearchEditor != nullptr)
        MyEditor::statusSearchEditor->grabFocusOnKey = take;
}

CFundEditor::~CFundEditor() { letStatusBarTakeKeys (true); }

// The first click into the field selects its text. A right click must not select the text, because the toolkit would then open no menu.
void CFundEditor::mouseDown (const juce::MouseEvent& event)
{
    const bool opensMenu = event.mods.isPopupMenu();
    setSelectAllWhenFocused (! opensMenu);
    MyEditor::mouseDown (event);
    setSelectAllWhenFocused (true);
}

// A double click selects no word: what is typed next is added to the text.
void CFundEditor::mouseDoubleClick (const juce::MouseEvent& event)
{
    MyEditor::mouseDoubleClick (event);
    moveCaretToEnd();
}

void CFundEditor::focusGained (FocusChangeType cause)
{
    letStatusBarTakeKeys (false);
    MyEditor::focusGained (cause);
}

void CFundEditor::focusLost (FocusChangeType cause)
{
    MyEditor::focusLost (cause);
    letStatusBarTakeKeys (true);
}
