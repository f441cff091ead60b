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

static bool canBeUsedBesideDialogs (const juce::Component& window) { return dynamic_cast<const WindowBesideDialogs*> (&window) != nullptr; }

// Notices are the temporary windows that can be used while a dialog is open.
static bool isNotice (const juce::Component& window)
{
    const auto* peer = window.getPeer();
    const bool isTemporary = peer != nullptr && (peer->getStyleFlags() & juce::ComponentPeer::windowIsTemporary) != 0;
    return isTemporary && canBeUsedBesideDialogs (window);
}

// True if a new dialog would open behind another window, unless it is kept on top as well. Notices don't count: they couldn't be clicked then.
static bool wouldDialogBeCovered() { return isAnyDesktopWindow ([] (auto& window) { return isKeptOnTop (window) && ! isNotice (window); }); }
static bool isAnotherDialogOpen() { return juce::Component::getCurrentlyModalComponent() != nullptr; }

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

// Opens a desktop window for the dialog, unless the dialog belongs within another window.
void CQZCommonDialog::joinDesktop()
{
    if (! belongsOnDesktop || isOnDesktop())
        return;

    const auto* controlForKeyboard = createKeyboardFocusTraverser()->getDefaultComponent (this);
    if (controlForKeyboard == nullptr)
        setWantsKeyboardFocus (true);                    // Otherwise the toolkit would ignore clicks on the close button.
    platform::moveToMainScreen (*this);                  // before it opens, as an open window might jump to the upper left corner
    juce::TopLevelWindow::addToDesktop();
}

// Shows the dialog and waits for the user's answer, which it returns. Until then, he can't use the other windows.
// The answer is dialogCancel if the program changes to another user meanwhile.
int CQZCommonDialog::runModal()
{
    if (isUserChanging())
        return dialogCancel;
    const ModalCall cancelledWhenUserChanges ([this] { exitModalState (dialogCancel); });

    // An open menu would still take clicks below the dialog.
    juce::PopupMenu::dismissAllActiveMenus();
    modal = true;

    // If another window would cover the dialog, the dialog is kept above all others. joinDesktop() opens its window,
    // and has to come second: setAlwaysOnTop() would close an open window and open it again.
    setAlwaysOnTop (isAnotherDialogOpen() || wouldDialogBeCovered());
    joinDesktop();
    constexpr bool takesKeyboard = true;
    enterModalState (takesKeyboard);

    // The window that had the keyboard must notice that it has lost it, or it would take it back later.
    takeKeyboardFromOtherWindow();
    return runModalLoop();
}

// This dialog has just opened, while the user's keyboard still belongs to another window. When the dialog closes, the
// toolkit would give the keyboard back to that other window, even if the user has opened a newer one meanwhile. To
// prevent this, the other window is told now that it has lost the keyboard.
void CQZCommonDialog::takeKeyboardFromOtherWindow()
{
    const auto* controlWithKeyboard = getCurrentlyFocusedComponent();
    auto* windowWithKeyboard = controlWithKeyboard != nullptr ? controlWithKeyboard->getPeer() : nullptr;
    const auto* windowOfDialog = getPeer();
    if (windowWithKeyboard != nullptr && windowWithKeyboard != windowOfDialog)
        windowWithKeyboard->handleFocusLoss();
}

// Shows the dialog. Unlike a modal dialog, it lets the user go on with the other windows meanwhile.
void CQZCommonDialog::showNonModal()
{
    // The dialog needs a new window on the desktop, unless it has one already or belongs within another window.
    const bool needsWindow = belongsOnDesktop && ! isOnDesktop();
    if (needsWindow)
    {
        // Some windows are kept above all others. If one of them is open, the dialog must be kept there, too, or it
        // would open behind that window.
        if (wouldDialogBeCovered())
            setAlwaysOnTop (true);
        joinDesktop();
    }
    modal = false;
    setVisible (true);
}

juce::BorderSize<int> CQZCommonDialog::getBorderThickness() CONST_SINCE_JUCE_8
{
    return border ? juce::DocumentWindow::getBorderThickness() : juce::BorderSize<int>();
}

// Closes the dialog, unless the user has to answer another one first.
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

// In a dialog, the space bar presses the button that has the keyboard, and Escape closes the dialog.
bool CQZCommonDialog::keyPressed (const juce::KeyPress& key)
{
    auto* buttonWithKeyboard = dynamic_cast<juce::Button*> (getCurrentlyFocusedComponent());
    const bool canBeClosed = escapeCloses && getCloseButton() != nullptr;

    // isKeyCode() ignores the Alt key. The toolkit may believe that the user still holds it if he opened the dialog by
    // Alt+F4, which asks whether to leave the program.
    if (key.isKeyCode (juce::KeyPress::spaceKey) && buttonWithKeyboard != nullptr)
        buttonWithKeyboard->triggerClick();
    else if (key.isKeyCode (juce::KeyPress::escapeKey) && canBeClosed)
        closeButtonPressed();
    else
        return juce::DocumentWindow::keyPressed (key);
    return true;
}

// Whether a window still gets its own keys and clicks while the dialog is open. Those of other windows go to the dialog.
bool CQZCommonDialog::canModalEventBeSentToComponent (const juce::Component* target)
{
    if (target == nullptr)
        return false;
    const auto* window = target->getTopLevelComponent();
    const bool isClosing = ! window->isVisible();        // the last click in a closing window isn't meant for the dialog
    return isClosing || canBeUsedBesideDialogs (*window);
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

// Makes a dialog with a soft shadow around it in place of a border line.
ShadowDialogEx::ShadowDialogEx (const juce::String& title, juce::Component* newContent)
    : CQZCommonDialog (title, newContent), shadowLook (std::make_unique<LookAndFeel_S4>())
{
    // This look draws the shadow.
    setLookAndFeel (shadowLook.get());

    // The shadow is wider than a border line, and lies within the window. So the window has to grow around the content.
    setContentComponentSize (newContent->getWidth(), newContent->getHeight());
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
    pinButton.onClick = [this] { togglePin(); };
    Component::addChildComponent (pinButton);            // The addChildComponent of windows accepts only their content.
    showPinState();
    setAlwaysOnTop (pinned);
}

// Pins the window above all others, or unpins it.
void DocumentTopWindow::togglePin()
{
    pinned = ! pinned;
    showPinState();
    keepOnTop (pinned);
}

// Keeps the window above all others, or no longer does so.
// For this, the toolkit closes the window on the desktop, and opens a new one in its place.
void DocumentTopWindow::keepOnTop (bool isOnTop)
{
    auto* content = getContentComponent();
    const bool wasMaximised = isFullScreen();

    // A web page on show would be lost with the old window. So the content is hidden until the new one is there.
    if (content != nullptr)
        content->setVisible (false);

    // The new window would take a maximised size for its normal one. So it is maximised only afterwards.
    setFullScreen (false);
    setAlwaysOnTop (isOnTop);
    setFullScreen (wasMaximised);

    if (content != nullptr)
        content->setVisible (true);
}

void DocumentTopWindow::setPinVisible (bool visible) { pinButton.setVisible (visible); }

void DocumentTopWindow::showPinState()
{
    constexpr int pinPictures = 63;
    const auto pictures = findPictures (pinPictures);
    if (pictures.empty())
        return;
    const auto& unpinnedPicture = pictures[0], &pictureUnderMouse = pictures[1], &pinnedPicture = pictures[2];
    setPictures (pinButton, pinned ? pinnedPicture : unpinnedPicture, pictureUnderMouse);
}

void DocumentTopWindow::lookAndFeelChanged() { juce::DocumentWindow::lookAndFeelChanged(); showPinState(); }

void DocumentTopWindow::resized()
{
    juce::DocumentWindow::resized();
    const auto bar = getTitleBarArea();
    const int buttonSize = bar.getHeight();
    const int numOtherButtons = (getMinimiseButton() != nullptr) + (getMaximiseButton() != nullptr) + (getCloseButton() != nullptr);
    const int right = bar.getRight() - numOtherButtons * buttonSize;
    pinButton.setBounds (right - buttonSize, bar.getY(), buttonSize, buttonSize);
}
