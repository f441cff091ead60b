#include "MainWindow.h"

#include <dvex/lookups.h>

#include "QZ_Common/MessageThread.h"
#include "constants/FunctionKeys.h"
#include "constants/Product.h"
#include "formula/FormulaStore.h"
#include "formula/editor/FormulaWidgets.h"
#include "platform/desktop_windows/Screens.h"
#include "widgets/Dialogs.h"
#include "widgets/Pictures.h"

// Lets the search field find indicators by the initials of their names. Of the program's own indicators, only those on offer now can be found.
static void giveIndicatorsToSearch()
{
    std::vector<std::string> initials, names;
    const auto& store = *CFormulaMgr::getInstance();
    for (const auto& formula : store.getAllFormulas())
    {
        if (formula->isHouseIndicator() && ! store.isListedFormula (formula->getName()))
            continue;
        initials.push_back (formula->getInitials());
        names.push_back (formula->getName());
    }
    v1::QZdata_updateFormulaInfo (initials, names, IndicatorKind);
}

TaskbarComponent::TaskbarComponent (Listener& menuListener) : listener (menuListener)
{
    setSize (22, 22);                                    // some trays hide a smaller icon
    const auto picture = findPicture (productPicture);
    setIconImage (picture, picture);
    setIconTooltip (ProductWindowTitle);
}

void TaskbarComponent::mouseDown (const juce::MouseEvent& event)
{
    if (event.mods.isRightButtonDown())
        startTimer (50);                                 // then the menu opens
}

// Opens the menu of the tray icon, shortly after a right click has started this timer. The toolkit can't open it while it handles the click.
void TaskbarComponent::timerCallback()
{
    stopTimer();
    juce::PopupMenu menu;
    menu.addItem (exitItem, "退出"_s);
    menu.showMenuAsync ({}, toMessageThread (*this, [] (TaskbarComponent& self, int chosenItem) { self.listener.onTrayMenuItem (chosenItem); }));
}

void TaskbarComponent::mouseDoubleClick (const juce::MouseEvent& event)
{
    if (event.mods.isLeftButtonDown())
        listener.onTrayDoubleClick();
}

// Adds the border by which the user resizes a window, in front of all else. A DocumentWindow would accept only its content,
// but its base class Component accepts all.
static void addBorder (juce::Component& window, juce::ResizableBorderComponent& border)
{
    border.setBorderThickness (juce::BorderSize<int> (4));
    border.setAlwaysOnTop (true);
    window.addChildComponent (border);                   // hidden while the window fills the screen
}

// Opens the program's main window, which fills the screen at first.
MainWindow::MainWindow (const juce::String& title) : DocumentWindow (title, juce::Colour (0xff282d39), allButtons, true)
{
    platform::setMainWindow (*this);
    setOpaque (true);
    setTitleBarHeight (0);
    setUsingNativeTitleBar (false);
    setResizable (true, true);
    limits.setSizeLimits (smallestWidth, smallestHeight, 10000, 10000);
    setConstrainer (&limits);
    centreWithSize (smallestWidth, smallestHeight);      // the size to which it returns from full screen

    trayIcon = std::make_unique<TaskbarComponent> (static_cast<TaskbarComponent::Listener&> (*this));
    content = std::make_unique<MainContentComponent>();
    setContentNonOwned (content.get(), false);
    addBorder (*this, border);

    setFullScreen (true);
    setWantsKeyboardFocus (false);                       // the content takes it
    setFocusContainerType (FocusContainerType::none);
    setVisible (true);
    addMouseListener (this, true);                       // also of the menu bar, by which the user drags the window

    giveIndicatorsToSearch();
    CFormulaMgr::getInstance()->onFormulasChanged = giveIndicatorsToSearch;
}

MainWindow::~MainWindow()
{
    removeMouseListener (this);
    clearContentComponent();
    content = nullptr;
}

// While nothing has the focus, as between two pages, keys come to the window itself.
bool MainWindow::keyPressed (const juce::KeyPress& key)
{
    return getCurrentlyFocusedComponent() == nullptr && content != nullptr && content->offerKey (key);
}

void MainWindow::resized()
{
    DocumentWindow::resized();
    if (content == nullptr)
        return;
    content->setBounds (getLocalBounds());
    content->getMenuBar().updateMaximiseButton();
    border.setBounds (getLocalBounds());                 // the user pulls the border to resize the window
    border.setVisible (! isFullScreen());
}

bool MainWindow::isOnMenuBar (const juce::MouseEvent& event) const { return event.eventComponent == &content->getMenuBar(); }

// The window has no title bar: the user drags it by the menu bar.
void MainWindow::mouseDown (const juce::MouseEvent& event)
{
    if (isOnMenuBar (event))
        dragger.startDraggingComponent (this, event.getEventRelativeTo (this));
}

void MainWindow::mouseDrag (const juce::MouseEvent& event)
{
    if (isOnMenuBar (event) && ! isFullScreen())
        dragger.dragComponent (this, event.getEventRelativeTo (this), &limits);
}

// The program's other windows follow when the main window is minimised or comes back. Pinned windows stay. The desktop moves modal dialogs itself.
void MainWindow::minimisationStateChanged (bool isNowMinimised)
{
    if (content != nullptr)
        content->minimisationStateChanged (isNowMinimised);

    auto& desktop = juce::Desktop::getInstance();
    for (int i = desktop.getNumComponents() - 1; i >= 0; --i)
    {
        auto* window = dynamic_cast<juce::ResizableWindow*> (desktop.getComponent (i));
        if (window == nullptr || window == this || ! window->isVisible())
            continue;
        const bool isPinned = window->isAlwaysOnTop() && dynamic_cast<DocumentTopWindow*> (window) != nullptr;
        const bool isModalDialog = window == getCurrentlyModalComponent();
        if (! isPinned && ! isModalDialog)
            window->setMinimised (isNowMinimised);
    }
}

// Before the program ends, the dialogs in which the user edits formulas must close. This closes one of them, unless he
// decides to keep it open. Returns whether it is closed.
static bool closeFormulaDialog (CModifiableTipDlg& dialog)
{
    // Another dialog lies in front of this one. It comes into view, and the user must close it first.
    if (dialog.isCurrentlyBlockedByAnotherModalComponent())
    {
        juce::ModalComponentManager::getInstance()->bringModalComponentsToFront();
        return false;
    }

    // If there are unsaved changes, this asks the user whether to save them, and waits for the answer. As long as a dialog
    // is open, it is modal.
    dialog.closeButtonPressed();
    const bool isStillOpen = dialog.isCurrentlyModal (false);

    // The function that opened the dialog removes it only later. Until then, it would stay in sight.
    if (! isStillOpen)
        dialog.setVisible (false);
    return ! isStillOpen;
}

// Closes all dialogs in which formulas are edited. False: the user keeps one open.
static bool closeFormulaDialogs()
{
    const auto& dialogs = *juce::ModalComponentManager::getInstance();
    for (int i = dialogs.getNumModalComponents() - 1; i >= 0; --i)
    {
        auto* formulaDialog = dynamic_cast<CModifiableTipDlg*> (dialogs.getModalComponent (i));
        if (formulaDialog != nullptr && ! closeFormulaDialog (*formulaDialog))
            return false;
    }
    return true;
}

// The window manager or the tray's menu asks to close the program.
void MainWindow::closeButtonPressed()
{
    if (closeFormulaDialogs())
        content->confirmExit();
}

void MainWindow::onTrayMenuItem (int id)
{
    if (id == TaskbarComponent::exitItem)
        closeButtonPressed();
}
