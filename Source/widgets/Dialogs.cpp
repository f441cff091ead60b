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

// Tells whether a window is a notice: a small window that comes by itself, for instance with news. Notices are opened
// as temporary windows, and can be used while a dialog is open.
static bool isNotice (const juce::Component& window)
{
    // A "peer" is the toolkit's object for a window on the desktop. Its flags say how the window was opened.
    const auto* peer = window.getPeer();
    const bool isTemporary = peer != nullptr && (peer->getStyleFlags() & juce::ComponentPeer::windowIsTemporary) != 0;
    return isTemporary && canBeUsedBesideDialogs (window);
}

// True if a new dialog would open behind another window, unless it is kept on top as well. Notices don't count: they couldn't be clicked then.
static bool wouldDialogBeCovered() { return isAnyDesktopWindow ([] (auto& window) { return isKeptOnTop (window) && ! isNotice (window); }); }
static bool isAnotherDialogOpen() { return juce::Component::getCurrentlyModalComponent() != nullptr; }

// The usual dialog of the program: a window with a title bar around some content, which the dialog doesn't own. It
// isn't on the desktop until it is shown.
CQZCommonDialog::CQZCommonDialog (const juce::String& title, juce::Component* newContent, const DialogOptions& options)
    : juce::DocumentWindow (title, juce::Colour(), options.buttons, false),
      content (newContent), belongsOnDesktop (options.addToDesktop), border (options.border)
{
    setTitleBarHeight (30);
    constexpr bool takesSizeOfContent = true;
    setContentNonOwned (newContent, takesSizeOfContent);
    setDropShadowEnabled (false);
    setTitleBarTextCentred (false);

    // The keyboard is for the first control of the content.
    setWantsKeyboardFocus (false);

    // Some dialogs can be dragged by their content, so the dialog also has to know of the mouse there.
    constexpr bool alsoForContent = true;
    addMouseListener (this, alsoForContent);

    // Even if the dialog is higher than the screen, the user must be able to reach its title bar.
    centreWithSize (getWidth(), getHeight());
    const bool isTitleBarOffScreen = getY() < 0;
    if (isTitleBarOffScreen)
        setTopLeftPosition (getX(), 0);

    // The dialog draws a frame around the button that has the keyboard, and so must know when that changes.
    juce::Desktop::getInstance().addFocusChangeListener (this);
}

CQZCommonDialog::~CQZCommonDialog()
{
    juce::Desktop::getInstance().removeFocusChangeListener (this);
    removeMouseListener (this);
}

// Opens a desktop window for the dialog, unless it has one already or belongs within another window.
void CQZCommonDialog::joinDesktop()
{
    if (! belongsOnDesktop || isOnDesktop())
        return;

    // If no control in the dialog can take the keyboard, the dialog itself has to. Otherwise the toolkit would ignore
    // clicks on the close button.
    const auto* controlForKeyboard = createKeyboardFocusTraverser()->getDefaultComponent (this);
    if (controlForKeyboard == nullptr)
        setWantsKeyboardFocus (true);

    // Move the dialog before its window opens, as an open window might jump to the upper left corner.
    platform::moveToMainScreen (*this);
    juce::TopLevelWindow::addToDesktop();
}

// Shows the dialog and waits for the user's answer, which it returns. Until then, he can't use the other windows.
// The answer is dialogCancel if another user signs in meanwhile, as the question was meant for the former one.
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

// Draws a frame around the button that has the keyboard, so that the user sees which button the space key would press.
// The content may scroll: if the button is partly out of sight, the frame encloses only the visible part.
void CQZCommonDialog::paintOverChildren (juce::Graphics& g)
{
    // The keyboard may also belong to something else, even in another window.
    const auto* button = dynamic_cast<juce::Button*> (getCurrentlyFocusedComponent());
    if (button == nullptr || ! isParentOf (button))
        return;

    // Each component between the dialog and the button may hide a part of the button.
    auto visiblePart = getLocalArea (button, button->getLocalBounds());
    for (const auto* parent = button->getParentComponent(); parent != this; parent = parent->getParentComponent())
        visiblePart = visiblePart.getIntersection (getLocalArea (parent, parent->getLocalBounds()));
    if (visiblePart.isEmpty())
        return;

    constexpr float distanceFromButton = 1.5f, cornerSize = 4.0f, lineThickness = 1.5f;
    g.setColour (juce::Colour (focusColour));
    g.drawRoundedRectangle (visiblePart.toFloat().expanded (distanceFromButton), cornerSize, lineThickness);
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

// While a dialog waits for its answer, keys and clicks for other windows don't reach these, but go to the dialog.
// This returns true if `target` lies in a window that is an exception.
bool CQZCommonDialog::canModalEventBeSentToComponent (const juce::Component* target)
{
    if (target == nullptr)
        return false;
    const auto* window = target->getTopLevelComponent();

    // The last key or click in a window that is closing isn't meant for the dialog.
    const bool isClosing = ! window->isVisible();
    return isClosing || canBeUsedBesideDialogs (*window);
}

// The user can drag the dialog by its frame. If `dragFromContent` is true, he can also drag it by its content, except
// where a control stands.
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

// JUCE calls this when the look of the dialog changes, also when the user chooses the other skin (dark or light). This
// dialog has a look of its own for its shadow, `shadowLook`, which must be given the colours of the new skin.
void ShadowDialogEx::lookAndFeelChanged()
{
    // The manager, which knows the current skin, is gone when the program ends.
    if (auto* manager = CLookAndFeelMgr::getInstance(); manager != nullptr && shadowLook != nullptr)
        shadowLook->setSkin (manager->getStyle());
    CQZCommonDialog::lookAndFeelChanged();
}

// A window that has a button with a pin in its title bar. While the window is pinned, it stays above all others.
DocumentTopWindow::DocumentTopWindow (const juce::String& name, juce::Colour background, int buttons, bool addToDesktop)
    : juce::DocumentWindow (name, background, buttons, addToDesktop)
{
    constexpr int smallestWidth = 370, smallestHeight = 238, noLimit = 32768;
    setResizeLimits (smallestWidth, smallestHeight, noLimit, noLimit);
    pinButton.onClick = [this] { togglePin(); };

    // A window has an addChildComponent() of its own, but that accepts only the window's content.
    Component::addChildComponent (pinButton);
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
