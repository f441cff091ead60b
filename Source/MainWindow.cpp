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

// An indicator is a formula that computes something from the prices of a share, such as a curve for the chart. The user
// finds indicators by typing a few letters into the search field. This tells the search which ones there are.
static void giveIndicatorsToSearch()
{
    std::vector<std::string> initials, names;
    const auto& store = *CFormulaMgr::getInstance();
    for (const auto& formula : store.getAllFormulas())
    {
        // "House indicators" are the program's own ones. Some of them aren't on offer, and must not be found.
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

// Opens the menu of the program's icon in the tray of the desktop. A right click on the icon has started this timer a
// moment ago, as the toolkit can't open the menu while it handles the click.
void TaskbarComponent::timerCallback()
{
    stopTimer();
    juce::PopupMenu menu;
    menu.addItem (exitItem, "退出"_s);
    const auto tellListener = [] (TaskbarComponent& self, int chosenItem) { self.listener.onTrayMenuItem (chosenItem); };
    menu.showMenuAsync ({}, toMessageThread (*this, tellListener));
}

void TaskbarComponent::mouseDoubleClick (const juce::MouseEvent& event)
{
    if (event.mods.isLeftButtonDown())
        listener.onTrayDoubleClick();
}

// Adds the border by which the user resizes a window with the mouse. `window` is passed as a Component, because in
// debug builds the toolkit complains if something is added to its own class, DocumentWindow.
static void addBorder (juce::Component& window, juce::ResizableBorderComponent& border)
{
    // The border is 4 pixels wide. It lies in front of all else in the window, or else the mouse wouldn't reach it.
    border.setBorderThickness (juce::BorderSize<int> (4));
    border.setAlwaysOnTop (true);

    // The border is hidden at first, while the window fills the screen. MainWindow::resized() shows it later.
    window.addChildComponent (border);
}

// Opens the program's main window, which fills the screen at first.
MainWindow::MainWindow (const juce::String& title) : DocumentWindow (title, juce::Colour (0xff282d39), allButtons, true)
{
    // From now on, other windows open on the same screen, and are minimised together with this one.
    platform::setMainWindow (*this);

    // The window has no title bar. The menu bar in its content takes the place of that.
    setOpaque (true);
    setTitleBarHeight (0);
    setUsingNativeTitleBar (false);
    setResizable (true, true);
    limits.setSizeLimits (smallestWidth, smallestHeight, 10000, 10000);
    setConstrainer (&limits);

    // The window returns to this size when it no longer fills the screen.
    centreWithSize (smallestWidth, smallestHeight);

    trayIcon = std::make_unique<TaskbarComponent> (static_cast<TaskbarComponent::Listener&> (*this));
    content = std::make_unique<MainContentComponent>();
    setContentNonOwned (content.get(), false);
    addBorder (*this, border);
    setFullScreen (true);

    // The content takes the keyboard, not the window itself.
    setWantsKeyboardFocus (false);
    setFocusContainerType (FocusContainerType::none);
    setVisible (true);

    // `true`: the window also hears of the mouse on everything inside it. So the user can drag it by the menu bar.
    addMouseListener (this, true);

    // The search field also finds indicators: figures that charts compute from prices by a formula.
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

// The main window was minimised, or has come back. The program's other windows do the same.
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

        // The user can pin a window, which then always stays in sight. The desktop takes care of modal dialogs itself.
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

    // Asks the user whether to save his changes, and waits for the answer. As long as a dialog is open, it is modal.
    dialog.closeButtonPressed();
    const bool isStillOpen = dialog.isCurrentlyModal (false);

    // The function that opened the dialog removes it only later. Until then, it would stay in sight.
    if (! isStillOpen)
        dialog.setVisible (false);
    return ! isStillOpen;
}

// Before the program ends, this closes all dialogs in which the user edits formulas. Each asks him about changes that
// he hasn't saved. Returns false if a dialog stays open, so that the program must not end.
static bool closeFormulaDialogs()
{
    // The manager's list has all dialogs that wait for the user. A closed one leaves the list, so this goes backwards.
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
