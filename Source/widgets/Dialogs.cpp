#include "widgets/Dialogs.h"

#include "QZ_Common/UserChange.h"
#include "QZ_Common/Waiting.h"
#include "platform/desktop_windows/Screens.h"
#include "widgets/Callback.h"
#include "widgets/LookAndFeels.h"
#include "widgets/Pictures.h"

static constexpr juce::uint32 focusColour = 0xffff9900;

template <typename Condition> static bool isAnyDesktopWindow (Condition condition)
{
    auto& desktop = juce::Desktop::getInstance();
    for (int i = 0; i < desktop.getNumComponents(); ++i)
        if (condition (*desktop.getComponent (i)))
            return true;
    return false;
}

static bool isKeptOnTop (const juce::Component& window) { return window.isVisible() && window.isAlwaysOnTop(); }
bool isAnyWindowOnTop() { return isAnyDesktopWindow (isKeptOnTop); }

// True for notices that open by themselves, and for the small window that is there while an adviser helps from afar: the window manager shows these
// temporary windows above all dialogs.
static bool liesAboveDialogs (const juce::Component& window)
{
    const auto* peer = window.getPeer();
    const bool isTemporary = peer != nullptr && (peer->getStyleFlags() & juce::ComponentPeer::windowIsTemporary) != 0;
    return isTemporary && dynamic_cast<const WindowBesideDialogs*> (&window) != nullptr;
}

// While some window is kept on top, a dialog has to be kept there as well, or it would open behind that window. Windows that lie above all dialogs
// don't count: the toolkit would believe that a dialog kept on top covers them, and ignore clicks on them.
static bool mustDialogsBeOnTop()
{
    return isAnyDesktopWindow ([] (auto& window) { return isKeptOnTop (window) && ! liesAboveDialogs (window); });
}

//======================================================================================================================
CQZCommonDialog::CQZCommonDialog (const juce::String& title, juce::Component* newContent, const DialogOptions& options)
    : juce::DocumentWindow (title, juce::Colour(), options.buttons, false),
      content (newContent), belongsOnDesktop (options.addToDesktop), border (options.border)
{
    setTitleBarHeight (30);
    setContentNonOwned (newContent, true);
    setDropShadowEnabled (false);
    setTitleBarTextCentred (false);
    setWantsKeyboardFocus (false);                       // the content's first control takes the keyboard
    addMouseListener (this, true);                       // of the content, too: see mouseDown
    centreWithSize (getWidth(), getHeight());
    if (getY() < 0)                                      // higher than the screen: the title bar must be seen
        setTopLeftPosition (getX(), 0);
    juce::Desktop::getInstance().addFocusChangeListener (this);
}

CQZCommonDialog::~CQZCommonDialog()
{
    juce::Desktop::getInstance().removeFocusChangeListener (this);
    removeMouseListener (this);
}

// Gives the dialog a window of its own on the desktop, unless it was made for a place within another window.
void CQZCommonDialog::joinDesktop()
{
    if (! belongsOnDesktop || isOnDesktop())
        return;

    // The toolkit lets only the window with the keyboard be closed by its cross. If nothing in the content wants the keyboard, the dialog takes it.
    const bool contentWantsKeyboard = createKeyboardFocusTraverser()->getDefaultComponent (this) != nullptr;
    if (! contentWantsKeyboard)
        setWantsKeyboardFocus (true);

    platform::moveToMainScreen (*this);                  // first: a window that moves while it opens may end up in the upper left corner
    juce::TopLevelWindow::addToDesktop();
}

// Shows the dialog and waits until the user has answered it. While the program changes to another user, the answer is "cancel" at once.
int CQZCommonDialog::runModal()
{
    if (isUserChanging())
        return dialogCancel;
    const ModalCall cancelledWhenUserChanges ([this] { exitModalState (dialogCancel); });
    juce::PopupMenu::dismissAllActiveMenus();            // open menus would stay beside the dialog, and still take clicks
    modal = true;
    // A dialog that another one opens must not get below it, where nobody could answer it. This is set before the dialog has its desktop window:
    // a later change would replace that window, and lose its place.
    const bool isOpenedByDialog = getCurrentlyModalComponent() != nullptr;
    setAlwaysOnTop (isOpenedByDialog || mustDialogsBeOnTop());
    joinDesktop();
    enterModalState (true);
    takeKeyboardFromFormerWindow();
    return runModalLoop();
}

// The toolkit remembers which control had the keyboard when the dialog opened, and would give the keyboard back to it at the end: also when another
// window has opened meanwhile. A control whose window has lost the keyboard isn't remembered.
void CQZCommonDialog::takeKeyboardFromFormerWindow()
{
    const auto* focusedControl = getCurrentlyFocusedComponent();
    auto* formerWindow = focusedControl != nullptr ? focusedControl->getPeer() : nullptr;
    if (formerWindow != nullptr && formerWindow != getPeer())
        formerWindow->handleFocusLoss();
}

// Shows the dialog beside the other windows, which can be used meanwhile.
void CQZCommonDialog::showNonModal()
{
    const bool isNewOnDesktop = belongsOnDesktop && ! isOnDesktop();
    if (isNewOnDesktop)                                  // later, a change would replace the desktop window
        setAlwaysOnTop (isAlwaysOnTop() || mustDialogsBeOnTop());
    joinDesktop();
    modal = false;
    setVisible (true);
}

juce::BorderSize<int> CQZCommonDialog::getBorderThickness() CONST_SINCE_JUCE_8
{
    return border ? juce::DocumentWindow::getBorderThickness() : juce::BorderSize<int>();
}

// Called by the cross, by Escape, and by the desktop, which can also ask to close a dialog that waits behind another one. That is impossible before
// the other dialog is answered, so the other dialog comes to the front.
void CQZCommonDialog::closeButtonPressed()
{
    if (modal && isCurrentlyBlockedByAnotherModalComponent())
        return juce::ModalComponentManager::getInstance()->bringModalComponentsToFront();
    if (modal)
        return exitModalState (dialogClosed);
    setVisible (false);
    runCallback (onClose);
}

// Marks the button that has the keyboard by a frame around the part of it that isn't scrolled away.
void CQZCommonDialog::paintOverChildren (juce::Graphics& g)
{
    const auto* button = dynamic_cast<juce::Button*> (getCurrentlyFocusedComponent());
    if (button == nullptr || ! isParentOf (button))
        return;
    auto visiblePart = getLocalArea (button, button->getLocalBounds());
    for (const auto* parent = button->getParentComponent(); parent != this; parent = parent->getParentComponent())
        visiblePart = visiblePart.getIntersection (getLocalArea (parent, parent->getLocalBounds()));
    if (visiblePart.isEmpty())
        return;
    g.setColour (juce::Colour (focusColour));
    g.drawRoundedRectangle (visiblePart.toFloat().expanded (1.5f), 4.0f, 1.5f);
}

// Space presses the button that has the keyboard, and Escape the dialog's cross. Modifier keys don't matter: after Alt+F4, which may have opened the
// dialog, the toolkit may believe that Alt is still held. Return is handled by the button itself.
bool CQZCommonDialog::keyPressed (const juce::KeyPress& key)
{
    auto* button = dynamic_cast<juce::Button*> (getCurrentlyFocusedComponent());
    if (button != nullptr && key.isKeyCode (juce::KeyPress::spaceKey))
    {
        button->triggerClick();
        return true;
    }
    if (key.isKeyCode (juce::KeyPress::escapeKey) && escapeCloses && getCloseButton() != nullptr)
    {
        closeButtonPressed();
        return true;
    }
    return juce::DocumentWindow::keyPressed (key);
}

// Asked about clicks and keys for other windows while this dialog waits for its answer. Some windows may be used beside a dialog. A window that has
// just closed keeps its late keys: the dialog below would otherwise get them.
bool CQZCommonDialog::canModalEventBeSentToComponent (const juce::Component* target)
{
    const auto* window = target != nullptr ? target->getTopLevelComponent() : nullptr;
    if (window == nullptr)
        return false;
    const bool hasClosed = ! window->isVisible();
    return hasClosed || dynamic_cast<const WindowBesideDialogs*> (window) != nullptr;
}

// The dialog hears of every press on it and on its content. It moves when its frame is dragged, and by free areas of the content if dragFromContent
// says so, but never by a control in the content.
void CQZCommonDialog::mouseDown (const juce::MouseEvent& event)
{
    const bool onFrame = event.eventComponent == this;
    const bool onContent = dragFromContent && content != nullptr && event.eventComponent == content.getComponent();
    dragging = onFrame || onContent;
    if (dragging)
        dragger.startDraggingComponent (this, event.getEventRelativeTo (this));
}

void CQZCommonDialog::mouseDrag (const juce::MouseEvent& event)
{
    if (dragging)
        dragger.dragComponent (this, event.getEventRelativeTo (this), nullptr);
}

//======================================================================================================================
// A dialog with a soft shadow around it in place of a border line.
ShadowDialogEx::ShadowDialogEx (const juce::String& title, juce::Component* newContent)
    : CQZCommonDialog (title, newContent), shadowLook (std::make_unique<LookAndFeel_S4>())
{
    setLookAndFeel (shadowLook.get());
    setContentComponentSize (newContent->getWidth(), newContent->getHeight());           // the window grows, as a shadow is wider than a line
}

ShadowDialogEx::~ShadowDialogEx() { setLookAndFeel (nullptr); }

juce::BorderSize<int> ShadowDialogEx::getBorderThickness() CONST_SINCE_JUCE_8 { return juce::BorderSize<int> (5); }

// Called when the skin changes, too: the dialog's own look then takes the colours of the new skin.
void ShadowDialogEx::lookAndFeelChanged()
{
    if (auto* manager = CLookAndFeelMgr::getInstance(); manager != nullptr && shadowLook != nullptr)
        shadowLook->setSkin (manager->getStyle());
    CQZCommonDialog::lookAndFeelChanged();
}

//======================================================================================================================
DocumentTopWindow::DocumentTopWindow (const juce::String& name, juce::Colour background, int buttons, bool addToDesktop)
    : juce::DocumentWindow (name, background, buttons, addToDesktop)
{
    setResizeLimits (370, 238, 32768, 32768);
    pin.onClick = [this] { togglePin(); };
    Component::addChildComponent (pin);
    showPinState();
    setAlwaysOnTop (pinned);
}

// Keeps the window above the others, or no longer. For that, the toolkit replaces the desktop window. A web page on show would be lost with the old
// one, so the content is hidden meanwhile. The new one would take a maximised size for its normal size, so the window isn't maximised meanwhile.
void DocumentTopWindow::togglePin()
{
    pinned = ! pinned;
    showPinState();

    auto* content = getContentComponent();
    const bool isMaximised = isFullScreen();
    if (content != nullptr)
        content->setVisible (false);
    setFullScreen (false);
    setAlwaysOnTop (pinned);
    setFullScreen (isMaximised);
    if (content != nullptr)
        content->setVisible (true);
}

void DocumentTopWindow::setPinVisible (bool visible) { pin.setVisible (visible); }

void DocumentTopWindow::showPinState()
{
    constexpr int pinPictures = 63;
    const auto pictures = findPictures (pinPictures);
    if (pictures.empty())
        return;
    const auto& off = pictures[0], &underMouse = pictures[1], &on = pictures[2];
    setPictures (pin, pinned ? on : off, underMouse);
}

void DocumentTopWindow::lookAndFeelChanged()
{
    juce::DocumentWindow::lookAndFeelChanged();
    showPinState();
}

void DocumentTopWindow::resized()
{
    juce::DocumentWindow::resized();
    const auto bar = getTitleBarArea();
    const int buttonSize = bar.getHeight();
    const int numOtherButtons = (getMinimiseButton() != nullptr) + (getMaximiseButton() != nullptr) + (getCloseButton() != nullptr);
    const int right = bar.getRight() - numOtherButtons * buttonSize;
    pin.setBounds (right - buttonSize, bar.getY(), buttonSize, buttonSize);
}
