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

namespace
{
// The search field finds indicators by the initials of their names. Of the program's own indicators, it offers only those that users get.
void giveFormulasToSearch()
{
    std::vector<std::string> initials, names;
    const auto& store = *CFormulaMgr::getInstance();
    for (const auto& formula : store.getAllFormulas())
    {
        const bool isInternal = formula->isHouseIndicator() && ! store.isListedFormula (formula->getName());
        if (isInternal)
            continue;
        initials.push_back (formula->getInitials());
        names.push_back (formula->getName());
    }
    v1::QZdata_updateFormulaInfo (initials, names, IndicatorKind);
}
}

TaskbarComponent::TaskbarComponent (Listener& menuListener) : listener (menuListener)
{
    setSize (22, 22);                                    // some trays hide a smaller icon
    if (const auto images = findPictures (productPicture); ! images.empty())
        setIconImage (images.front(), images.front());
    setIconTooltip (ProductWindowTitle);
}

void TaskbarComponent::mouseDown (const juce::MouseEvent& event)
{
    if (event.mods.isRightButtonDown())
        startTimer (50);                                 // then the menu opens
}

// A right click on the tray icon has started this timer. The toolkit is done with the click by now, so the icon's menu can open.
void TaskbarComponent::timerCallback()
{
    stopTimer();
    juce::PopupMenu menu;
    menu.addItem (exitItem, "退出"_s);
    menu.showMenuAsync ({}, toMessageThread (*this, [] (TaskbarComponent& self, int id)
    {
        if (id == exitItem)
            self.listener.onTrayMenuItem (id);
    }));
}

void TaskbarComponent::mouseDoubleClick (const juce::MouseEvent& event)
{
    if (event.mods.isLeftButtonDown())
        listener.onTrayDoubleClick();
}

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
    border.setBorderThickness (juce::BorderSize<int> (4));
    border.setAlwaysOnTop (true);
    Component::addChildComponent (border);               // not the window's own function, which allows only the content
    setFullScreen (true);
    setWantsKeyboardFocus (false);
    setFocusContainerType (FocusContainerType::none);
    setVisible (true);
    giveFormulasToSearch();
    CFormulaMgr::getInstance()->onFormulasChanged = giveFormulasToSearch;
    addMouseListener (this, true);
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
    border.setBounds (getLocalBounds());
    border.setVisible (! isFullScreen());                // its edges are pulled to resize the window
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

// Minimises the program's other windows with the main one, or brings them back. Pinned windows stay. The window manager sees to modal dialogs itself.
void MainWindow::minimisationStateChanged (bool isNowMinimised)
{
    if (content != nullptr)
        content->minimisationStateChanged (isNowMinimised);

    auto& desktop = juce::Desktop::getInstance();
    for (int i = desktop.getNumComponents(); --i >= 0;)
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

// Before the program ends, each open dialog for formulas asks about unsaved changes, and closes. False: the user wants to go on there.
static bool closeFormulaDialogs()
{
    auto& dialogs = *juce::ModalComponentManager::getInstance();
    for (int i = dialogs.getNumModalComponents(); --i >= 0;)
    {
        auto* dialog = dynamic_cast<CModifiableTipDlg*> (dialogs.getModalComponent (i));
        if (dialog == nullptr)
            continue;
        if (dialog->isCurrentlyBlockedByAnotherModalComponent())
        {
            dialogs.bringModalComponentsToFront();
            return false;
        }
        dialog->closeButtonPressed();
        const bool isStillOpen = dialog->isCurrentlyModal (false);
        if (isStillOpen)
            return false;
        dialog->setVisible (false);                      // the code that opened it removes it only later
    }
    return true;
}

// The window manager or the tray's menu asks to close the program.
void MainWindow::closeButtonPressed()
{
    if (closeFormulaDialogs())
        content->confirmExit ("托盘"_s);
}

void MainWindow::onTrayMenuItem (int id)
{
    if (id == TaskbarComponent::exitItem)
        closeButtonPressed();
}
