#include "widgets/Dialogs.h"

#include "QZ_Common/UserChange.h"
#include "QZ_Common/Waiting.h"
#include "platform/desktop_windows/Screens.h"
#include "widgets/Callback.h"
#include "widgets/LookAndFeels.h"
#include "widgets/Pictures.h"

static constexpr juce::uint32 focusColour = 0xffff9900;

// The window manager leaves a notice, and the small window of a running help, above all dialogs. No dialog may be kept on top because
// of them: the toolkit would believe that it covers them, and drop their clicks.
static bool liesAboveDialogs (const juce::Component& window)
{
    const auto* peer = window.getPeer();
    return dynamic_cast<const WindowBesideDialogs*> (&window) != nullptr && peer != nullptr
        && (peer->getStyleFlags() & juce::ComponentPeer::windowIsTemporary) != 0;
}

static bool isAnyOnTop (bool evenAboveDialogs)
{
    auto& desktop = juce::Desktop::getInstance();
    for (int i = desktop.getNumComponents(); --i >= 0;)
        if (const auto* window = desktop.getComponent (i);
            window->isVisible() && window->isAlwaysOnTop() && (evenAboveDialogs || ! liesAboveDialogs (*window)))
            return true;
    return false;
}

bool isAnyWindowOnTop() { return isAnyOnTop (true); }

//======================================================================================================================
CQZCommonDialog::CQZCommonDialog (const juce::String& title, juce::Component* newContent, const DialogOptions& options)
    : juce::DocumentWindow (title, juce::Colour(), options.buttons, false),
      content (newContent), onDesktop (options.addToDesktop), border (options.border)
{
    setTitleBarHeight (30);
    setContentNonOwned (newContent, true);
    setDropShadowEnabled (false);
    setTitleBarTextCentred (false);
    setWantsKeyboardFocus (false);                       // the content's first control takes the keyboard
    addMouseListener (this, true);
    centreWithSize (getWidth(), getHeight());
    if (getY() < 0)
        setTopLeftPosition (getX(), 0);
    juce::Desktop::getInstance().addFocusChangeListener (this);
}

CQZCommonDialog::~CQZCommonDialog()
{
    juce::Desktop::getInstance().removeFocusChangeListener (this);
    removeMouseListener (this);
}

// The dialog gets its place first: a window that moves while the desktop takes it in may end up in the upper left corner.
void CQZCommonDialog::joinDesktop()
{
    if (! onDesktop || isOnDesktop())
        return;
    // The toolkit lets only the active window be closed by its cross: where nothing in the content wants the keyboard, the dialog takes it.
    if (createKeyboardFocusTraverser()->getDefaultComponent (this) == nullptr)
        setWantsKeyboardFocus (true);
    platform::moveToMainScreen (*this);
    juce::TopLevelWindow::addToDesktop();
}

int CQZCommonDialog::runModal()
{
    if (isUserLeaving())
        return dialogCancel;
    const ModalCall waiting ([this] { exitModalState (dialogCancel); });
    juce::PopupMenu::dismissAllActiveMenus();            // open menus would stay beside the dialog, and still take clicks
    modal = true;
    // A dialog that another one opens must not get below it, where nobody could answer it. Set before the desktop has the
    // window: a later change makes a new one, which loses its place.
    setAlwaysOnTop (isAnyOnTop (false) || getCurrentlyModalComponent() != nullptr);
    joinDesktop();
    enterModalState (true);
    // At the end the toolkit would give the keyboard back to who has it now, even if another window has come meanwhile.
    const auto* former = getCurrentlyFocusedComponent();
    if (auto* peer = former != nullptr ? former->getPeer() : nullptr; peer != nullptr && peer != getPeer())
        peer->handleFocusLoss();
    return runModalLoop();
}

void CQZCommonDialog::showNonModal()
{
    if (onDesktop && ! isOnDesktop())
        setAlwaysOnTop (isAlwaysOnTop() || isAnyOnTop (false));
    joinDesktop();
    modal = false;
    setVisible (true);
}

juce::BorderSize<int> CQZCommonDialog::getBorderThickness() CONST_SINCE_JUCE_8
{
    return border ? juce::DocumentWindow::getBorderThickness() : juce::BorderSize<int>();
}

// The desktop can ask to close a dialog that lies below another one. It could only end after the upper one, which is shown instead.
void CQZCommonDialog::closeButtonPressed()
{
    if (modal && isCurrentlyBlockedByAnotherModalComponent())
        return juce::ModalComponentManager::getInstance()->bringModalComponentsToFront();
    if (modal)
        return exitModalState (dialogClosed);
    setVisible (false);
    runCallback (onClose);
}

void CQZCommonDialog::paintOverChildren (juce::Graphics& g)
{
    const auto* focused = dynamic_cast<juce::Button*> (getCurrentlyFocusedComponent());
    if (focused == nullptr || ! isParentOf (focused))
        return;
    auto seen = getLocalArea (focused, focused->getLocalBounds());               // the button may have been scrolled away
    for (const auto* parent = focused->getParentComponent(); parent != this; parent = parent->getParentComponent())
        seen = seen.getIntersection (getLocalArea (parent, parent->getLocalBounds()));
    if (seen.isEmpty())
        return;
    g.setColour (juce::Colour (focusColour));
    g.drawRoundedRectangle (seen.toFloat().expanded (1.5f), 4.0f, 1.5f);
}

// The focused button sees to Return itself. Space and Escape count with any modifier: after Alt+F4, which may have opened the dialog,
// the toolkit may believe that Alt is still held.
bool CQZCommonDialog::keyPressed (const juce::KeyPress& key)
{
    if (auto* button = dynamic_cast<juce::Button*> (getCurrentlyFocusedComponent()); button != nullptr && key.isKeyCode (juce::KeyPress::spaceKey))
    {
        button->triggerClick();
        return true;
    }
    if (! escapeCloses || getCloseButton() == nullptr || ! key.isKeyCode (juce::KeyPress::escapeKey))
        return juce::DocumentWindow::keyPressed (key);
    closeButtonPressed();
    return true;
}

// A late key for a window that has just closed is not meant for the dialog below it.
bool CQZCommonDialog::canModalEventBeSentToComponent (const juce::Component* target)
{
    const auto* window = target != nullptr ? target->getTopLevelComponent() : nullptr;
    return window != nullptr && (dynamic_cast<const WindowBesideDialogs*> (window) != nullptr || ! window->isVisible());
}

// The dialog listens to all its children and moves when its frame is dragged, or a free area of the content if that is
// wanted; never by anything inside the content.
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
ShadowDialogEx::ShadowDialogEx (const juce::String& title, juce::Component* newContent)
    : CQZCommonDialog (title, newContent), shadowLook (std::make_unique<LookAndFeel_S4>())
{
    setLookAndFeel (shadowLook.get());
    setContentComponentSize (newContent->getWidth(), newContent->getHeight());
}

ShadowDialogEx::~ShadowDialogEx() { setLookAndFeel (nullptr); }

juce::BorderSize<int> ShadowDialogEx::getBorderThickness() CONST_SINCE_JUCE_8 { return juce::BorderSize<int> (5); }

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
    pin.onClick = [this]
    {
        pinned = ! pinned;
        showPinState();
        // The toolkit replaces the desktop window for this. The new one would take the maximised size for its normal one, and a web page
        // on show would be lost with the old one.
        auto* content = getContentComponent();
        const bool maximised = isFullScreen();
        if (content != nullptr)
            content->setVisible (false);
        setFullScreen (false);
        setAlwaysOnTop (pinned);
        setFullScreen (maximised);
        if (content != nullptr)
            content->setVisible (true);
    };
    Component::addChildComponent (pin);
    showPinState();
    setAlwaysOnTop (pinned);
}

void DocumentTopWindow::setPinVisible (bool visible) { pin.setVisible (visible); }

void DocumentTopWindow::showPinState()
{
    constexpr int pinPictures = 63;                      // off, under the mouse, on
    if (const auto pictures = findPictures (pinPictures); ! pictures.empty())
        pin.setImages (false, true, true, pictures[pinned ? 2 : 0], 1.0f, {}, pictures[1], 1.0f, {}, {}, 1.0f, {});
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
    const int size = bar.getHeight();
    const int buttons = (getMinimiseButton() != nullptr) + (getMaximiseButton() != nullptr) + (getCloseButton() != nullptr);
    pin.setBounds (bar.getRight() - (buttons + 1) * size, bar.getY(), size, size);
}
