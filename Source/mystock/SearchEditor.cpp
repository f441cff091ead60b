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
    void componentVisibilityChanged() override
    {
        if (! owner.isShowing())
            owner.hideList();
    }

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
    movementWatcher = nullptr;                           // it would react when the toolkit takes this field off its page
    if (statusSearchEditor == this)
        statusSearchEditor = nullptr;
}

// Whether a key that is typed anywhere in the window begins a search: codes, names and initials begin with a digit or letter.
bool MyEditor::beginsSearch (const juce::KeyPress& key)
{
    const auto character = key.getTextCharacter();
    // The names of some shares begin with *ST.
    return character == '*' || (character < 128 && juce::CharacterFunctions::isLetterOrDigit (character));
}

void MyEditor::setKeyboardSpirit (keyboardspirit* newList) { list = newList; }

void MyEditor::hideList()
{
    if (list != nullptr)
        list->setVisible (false);
}

// Changes the text without a search. If the user is in the field, the text is selected, so that he can type the next one over it.
void MyEditor::showText (const juce::String& text)
{
    reportedText = text;                                 // the listener isn't told
    setText (text, false);
    const int numSelected = hasKeyboardFocus (false) ? getTotalNumChars() : 0;
    setHighlightedRegion ({ 0, numSelected });
}

// The search is over: the keyboard returns to where the user was before, or else to the page.
void MyEditor::giveFocusBack()
{
    auto* bar = getParentComponent();
    const SafePointer<Component> formerOwner (focusBeforeSearch);        // focusLost clears the member
    giveAwayKeyboardFocus();                             // a page hands the keyboard on to its list only when this field has let go of it
    if (formerOwner != nullptr && formerOwner->isShowing())
        formerOwner->grabKeyboardFocus();
    else if (auto* page = bar != nullptr ? bar->getParentComponent() : nullptr; page != nullptr && page->isShowing())
        page->grabKeyboardFocus();
}

//======================================================================================================================
// Return, Escape, Up and Down go to the listener. All other keys change the text, of which the listener hears by reportNewText.
bool MyEditor::keyPressed (const juce::KeyPress& key)
{
    using Key = juce::KeyPress;
    const int code = key.getKeyCode();
    const bool hasModifier = key.getModifiers().isAnyModifierKeyDown();
    const bool endsTyping = code == Key::returnKey || code == Key::escapeKey;
    const bool movesInList = code == Key::upKey || code == Key::downKey;
    if (hasModifier || ! (endsTyping || movesInList))
        return CCustomTextEditor::keyPressed (key);

    const SafePointer<MyEditor> alive (this);
    reportNewText();                                     // the toolkit does so too late: the listener would miss the last letters
    if (alive == nullptr)
        return true;
    const auto text = reportedText;
    if (endsTyping)
        showText ({});
    const bool wasUsed = listener != nullptr && listener->editorKeyPressed (key, text);
    if (alive == nullptr)
        return true;

    const bool isListOpen = list != nullptr && list->isVisible();
    if (endsTyping && isEmpty() && ! keepFocusWhenEmpty && ! isListOpen && hasKeyboardFocus (true))
        giveFocusBack();
    const bool isForDialog = keepFocusWhenEmpty && text.isEmpty();       // in an empty field, Return and Escape confirm or close the dialog
    return wasUsed || (endsTyping && ! isForDialog);
}

// Tells the listener the text if it is new. The listener expects a key with it: the last letter, or Backspace if the text was deleted.
void MyEditor::reportNewText()
{
    const auto text = toSearchText (getText());
    if (text == reportedText || listener == nullptr)
        return;
    reportedText = text;

    const SafePointer<MyEditor> alive (this);
    const juce::KeyPress lastKey (text.isEmpty() ? juce::KeyPress::backspaceKey : (int) text.getLastCharacter());
    listener->editorKeyPressed (lastKey, text);
    if (alive != nullptr && text.isEmpty() && ! keepFocusWhenEmpty && hasKeyboardFocus (true))
        giveFocusBack();
}

// A click into the empty field lists earlier picks. A click on a text lists its matches again.
void MyEditor::mouseUp (const juce::MouseEvent& event)
{
    CCustomTextEditor::mouseUp (event);
    if (listener == nullptr || event.mods.isPopupMenu())
        return;
    if (isEmpty())
        listener->editorClicked();
    else if (list != nullptr && ! list->isVisible())
        showMatches();
}

// Opens the list with the matches of the text. The listener does so at any key, and F1 does nothing else in the list.
void MyEditor::showMatches() { listener->editorKeyPressed (juce::KeyPress (juce::KeyPress::F1Key), toSearchText (getText())); }

void MyEditor::focusGained (FocusChangeType cause)
{
    CCustomTextEditor::focusGained (cause);
    if (getText().isNotEmpty() && listener != nullptr && cause == focusChangedByMouseClick)
        showMatches();
}

// The user left the field. What he typed and didn't search for is replaced by the search whose result is on show.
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

//======================================================================================================================
namespace
{
// The status bar's search field takes what is typed anywhere in the window. It must not do so while the user types into a page's search field.
void letStatusBarTakeKeys (bool take)
{
    if (MyEditor::statusSearchEditor != nullptr)
        MyEditor::statusSearchEditor->grabFocusOnKey = take;
}
}

CFundEditor::~CFundEditor() { letStatusBarTakeKeys (true); }

// The first click into the field selects its text. A right click must not, because the toolkit would then open no menu.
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
    const bool isListOpen = getList() != nullptr && getList()->isVisible();
    if (isListOpen && listener != nullptr)
        listener->placePopup();
}

void CFundEditor::focusLost (FocusChangeType cause)
{
    MyEditor::focusLost (cause);
    letStatusBarTakeKeys (true);
}
