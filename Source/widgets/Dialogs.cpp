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
    {
        if (condition (*desktop.getComponent (i)))
            return true;
    }
    return false;
}

static bool isKeptOnTop (const juce::Component& window) { return window.isVisible() && window.isAlwaysOnTop(); }
bool isAnyWindowOnTop() { return isAnyDesktopWindow (isKeptOnTop); }

// True for a temporary window that can be used beside dialogs, such as a notice that opens by itself: the window manager shows it above all dialogs.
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

CQZCommonDialog::CQZCommonDialog (const juce::String& title, juce::Component* newContent, const DialogOptions& options)
    : juce::DocumentWindow (title, juce::Colour(), options.buttons, false),
      content (newContent), belongsOnDesktop (options.addToDesktop), border (options.border)
{
    setTitleBarHeight (30);
    setContentNonOwned (newContent, true);
    setDropShadowEnabled (false);
    setTitleBarTextCentred (false);
    setWantsKeyboardFocus (false);                       // the content's first control takes the keyboard
    constexpr bool alsoForContent = true;
    addMouseListener (this, alsoForContent);
    centreWithSize (getWidth(), getHeight());
    const bool isTitleBarOffScreen = getY() < 0;
    if (isTitleBarOffScreen)
        setTopLeftPosition (getX(), 0);
    juce::Desktop::getInstance().addFocusChangeListener (this);
}

CQZCommonDialog::~CQZCommonDialog()
{
    juce::Desktop::getInstance().removeFocusChangeListener (this);
    removeMouseListener (this);
}

// Gives the dialog a window of its own on the desktop, unless the dialog was made for a place within another window.
void CQZCommonDialog::joinDesktop()
{
    if (! belongsOnDesktop || isOnDesktop())
        return;

    // Without the keyboard, a window can't be closed by its cross. So the dialog takes the keyboard if nothing in the content does.
    const bool contentTakesKeyboard = createKeyboardFocusTraverser()->getDefaultComponent (this) != nullptr;
    if (! contentTakesKeyboard)
        setWantsKeyboardFocus (true);

    // The dialog is moved before its window opens: a window that moves while it opens may end up in the upper left corner.
    platform::moveToMainScreen (*this);
    juce::TopLevelWindow::addToDesktop();
}

// Shows the dialog and waits until the user has answered it. While the program changes to another user, the answer is "cancel" at once.
int CQZCommonDialog::runModal()
{
    if (isUserChanging())
        return dialogCancel;
    const ModalCall cancelledWhenUserChanges ([this] { exitModalState (dialogCancel); });
    juce::PopupMenu::dismissAllActiveMenus();
    modal = true;

    // A dialog that is opened by another dialog has to stay above that dialog, where the user can answer it. This is set before the window opens:
    // the toolkit would later open another window in place of this one.
    const bool isOpenedByDialog = getCurrentlyModalComponent() != nullptr;
    setAlwaysOnTop (isOpenedByDialog || mustDialogsBeOnTop());
    joinDesktop();
    enterModalState (true);
    takeKeyboardFromFormerWindow();
    return runModalLoop();
}

// When the dialog closes, the toolkit would give the keyboard back to the control that had it before, even if another window has opened meanwhile.
// The toolkit doesn't do so if the window of that control has lost the keyboard.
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
    if (isNewOnDesktop && mustDialogsBeOnTop())          // The toolkit would replace a window that is open already.
        setAlwaysOnTop (true);
    joinDesktop();
    modal = false;
    setVisible (true);
}

juce::BorderSize<int> CQZCommonDialog::getBorderThickness() CONST_SINCE_JUCE_8
{
    return border ? juce::DocumentWindow::getBorderThickness() : juce::BorderSize<int>();
}

// Called by the close button, by Escape, and when the desktop asks to close the dialog. If another dialog waits above this one, the user has to
// answer that dialog first.
void CQZCommonDialog::closeButtonPressed()
{
    if (modal && isCurrentlyBlockedByAnotherModalComponent())
        return juce::ModalComponentManager::getInstance()->bringModalComponentsToFront();
    if (modal)
        return exitModalState (dialogClosed);
    setVisible (false);
    runCallback (onClose);
}

// Draws a frame around the button that has the keyboard. If the button is partly scrolled out of sight, the frame encloses the visible part.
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

// Space presses the button that has the keyboard, and Escape closes the dialog. Modifier keys are ignored: after Alt+F4, which may have opened the
// dialog, the toolkit may believe that Alt is still held.
bool CQZCommonDialog::keyPressed (const juce::KeyPress& key)
{
    auto* button = dynamic_cast<juce::Button*> (getCurrentlyFocusedComponent());
    if (button != nullptr && key.isKeyCode (juce::KeyPress::spaceKey))
    {
        button->triggerClick();
        return true;
    }

    const bool canBeClosed = escapeCloses && getCloseButton() != nullptr;
    if (canBeClosed && key.isKeyCode (juce::KeyPress::escapeKey))
    {
        closeButtonPressed();
        return true;
    }
    return juce::DocumentWindow::keyPressed (key);
}

// While the dialog waits for its answer, the toolkit asks whether a click or key may still reach another window. Some windows may be used beside
// dialogs. Keys for a window that has just closed go there, too, and do nothing: otherwise the dialog would get them.
bool CQZCommonDialog::canModalEventBeSentToComponent (const juce::Component* target)
{
    const auto* window = target != nullptr ? target->getTopLevelComponent() : nullptr;
    if (window == nullptr)
        return false;
    const bool hasClosed = ! window->isVisible();
    return hasClosed || dynamic_cast<const WindowBesideDialogs*> (window) != nullptr;
}

// The user moves the dialog by its frame. With dragFromContent, the content moves the dialog as well, except where a control stands.
void CQZCommonDialog::mouseDown (const juce::MouseEvent& event)
{
    const bool isOnFrame = event.eventComponent == this;
    const bool isOnContent = content != nullptr && event.eventComponent == content.getComponent();
    isDragged = isOnFrame || (isOnContent && dragFromContent);
    if (isDragged)
        dragger.startDraggingComponent (this, event.getEventRelativeTo (this));
}

void CQZCommonDialog::mouseDrag (const juce::MouseEvent& event)
{
    if (isDragged)
        dragger.dragComponent (this, event.getEventRelativeTo (this), nullptr);
}

// A dialog with a soft shadow around it in place of a border line.
ShadowDialogEx::ShadowDialogEx (const juce::String& title, juce::Component* newContent)
    : CQZCommonDialog (title, newContent), shadowLook (std::make_unique<LookAndFeel_S4>())
{
    setLookAndFeel (shadowLook.get());
    setContentComponentSize (newContent->getWidth(), newContent->getHeight());           // The shadow needs a larger window.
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

DocumentTopWindow::DocumentTopWindow (const juce::String& name, juce::Colour background, int buttons, bool addToDesktop)
    : juce::DocumentWindow (name, background, buttons, addToDesktop)
{
    constexpr int smallestWidth = 370, smallestHeight = 238, noLimit = 32768;
    setResizeLimits (smallestWidth, smallestHeight, noLimit, noLimit);
    pin.onClick = [this] { togglePin(); };
    Component::addChildComponent (pin);                  // In a window, only this function adds a control beside the content.
    showPinState();
    setAlwaysOnTop (pinned);
}

// Keeps the window above all others, or lets other windows cover it again. The toolkit replaces the desktop window for that. The content is hidden
// meanwhile, because a web page in it would be lost with the old window. The window isn't maximised meanwhile, because the new window would take the
// size of a maximised window for its normal size.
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
    const auto& unpinnedPicture = pictures[0], &pictureUnderMouse = pictures[1], &pinnedPicture = pictures[2];
    setPictures (pin, pinned ? pinnedPicture : unpinnedPicture, pictureUnderMouse);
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
