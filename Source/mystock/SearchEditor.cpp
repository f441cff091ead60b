#include "mystock/SearchEditor.h"

#include "QZ_Common/Text.h"
#include "mystock/KeyboardSpirit.h"
#include "widgets/Images.h"

MyEditor* MyEditor::statusSearchEditor = nullptr;

class MyEditor::Whereabouts : private juce::ComponentMovementWatcher
{
public:
    explicit Whereabouts (MyEditor& editor) : ComponentMovementWatcher (&editor), owner (editor) {}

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

MyEditor::MyEditor() : whereabouts (std::make_unique<Whereabouts> (*this))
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
    whereabouts = nullptr;
    if (statusSearchEditor == this)
        statusSearchEditor = nullptr;
}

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

void MyEditor::showText (const juce::String& text)
{
    toldText = text;
    setText (text, false);
    setHighlightedRegion ({ 0, hasKeyboardFocus (false) ? getTotalNumChars() : 0 });      // the next search is typed over this one
}

void MyEditor::giveFocusBack()
{
    auto* bar = getParentComponent();
    const SafePointer<Component> origin (typedFrom);     // which is forgotten with the focus
    giveAwayKeyboardFocus();                             // a page hands the keyboard on to its list only when this field has let go of it
    if (origin != nullptr && origin->isShowing())
        origin->grabKeyboardFocus();
    else if (auto* page = bar != nullptr ? bar->getParentComponent() : nullptr; page != nullptr && page->isShowing())
        page->grabKeyboardFocus();
}

//======================================================================================================================
bool MyEditor::keyPressed (const juce::KeyPress& key)
{
    using Key = juce::KeyPress;
    const int code = key.getKeyCode();
    const bool plain = ! key.getModifiers().isAnyModifierKeyDown();
    const bool ends = code == Key::returnKey || code == Key::escapeKey;
    const bool moves = code == Key::upKey || code == Key::downKey;
    if (! plain || ! (ends || moves))
        return CCustomTextEditor::keyPressed (key);      // new text is told by textEditorTextChanged

    const SafePointer<MyEditor> alive (this);
    textEditorTextChanged (*this);                       // the toolkit tells new text a moment later: the last letters may be missing
    if (alive == nullptr)
        return true;
    const auto text = toldText;
    if (ends)
        showText ({});
    const bool used = listener != nullptr && listener->editorKeyPressed (key, text);
    if (alive == nullptr)
        return true;
    if (ends && isEmpty() && ! keepFocusWhenEmpty && hasKeyboardFocus (true) && (list == nullptr || ! list->isVisible()))
        giveFocusBack();
    const bool isForDialog = keepFocusWhenEmpty && text.isEmpty();
    return used || (ends && ! isForDialog);
}

void MyEditor::textEditorTextChanged (juce::TextEditor&)
{
    const auto text = toSearchText (getText());
    if (text == toldText || listener == nullptr)
        return;
    toldText = text;
    const SafePointer<MyEditor> alive (this);
    listener->editorKeyPressed (text.isEmpty() ? juce::KeyPress (juce::KeyPress::backspaceKey)
                                               : juce::KeyPress ((int) text.getLastCharacter()), text);
    if (alive != nullptr && text.isEmpty() && ! keepFocusWhenEmpty && hasKeyboardFocus (true))
        giveFocusBack();
}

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

// By a key that means nothing to the list.
void MyEditor::showMatches() { listener->editorKeyPressed (juce::KeyPress (juce::KeyPress::F1Key), toSearchText (getText())); }

void MyEditor::focusGained (FocusChangeType cause)
{
    CCustomTextEditor::focusGained (cause);
    if (getText().isNotEmpty() && listener != nullptr && cause == focusChangedByMouseClick)
        showMatches();
}

void MyEditor::focusLost (FocusChangeType cause)
{
    showText (restText);
    typedFrom = nullptr;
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
void letStatusFieldTakeKeys (bool take)
{
    if (MyEditor::statusSearchEditor != nullptr)
        MyEditor::statusSearchEditor->grabFocusOnKey = take;
}
}

CFundEditor::~CFundEditor() { letStatusFieldTakeKeys (true); }

void CFundEditor::mouseDown (const juce::MouseEvent& event)
{
    setSelectAllWhenFocused (! event.mods.isPopupMenu());                        // else the click that brings the focus opens no menu
    MyEditor::mouseDown (event);
    setSelectAllWhenFocused (true);
}

void CFundEditor::mouseDoubleClick (const juce::MouseEvent& event)
{
    MyEditor::mouseDoubleClick (event);
    moveCaretToEnd();
}

void CFundEditor::focusGained (FocusChangeType cause)
{
    letStatusFieldTakeKeys (false);
    MyEditor::focusGained (cause);
    if (auto* shown = getList(); shown != nullptr && shown->isVisible() && listener != nullptr)
        listener->placePopup();
}

void CFundEditor::focusLost (FocusChangeType cause)
{
    MyEditor::focusLost (cause);
    letStatusFieldTakeKeys (true);
}
