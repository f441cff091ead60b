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
// The search field finds indicators by their initials.
void giveFormulasToSearch()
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
        startTimer (50);                                 // the menu opens outside the icon's own mouse handling
}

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
    Component::addChildComponent (border);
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
    border.setVisible (! isFullScreen());
}

bool MainWindow::isOnMenuBar (const juce::MouseEvent& event) const { return event.eventComponent == &content->getMenuBar(); }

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

// Open dialogs go and come with the window, apart from those that are meant to stay in sight.
void MainWindow::minimisationStateChanged (bool isNowMinimised)
{
    if (content != nullptr)
        content->minimisationStateChanged (isNowMinimised);

    auto& desktop = juce::Desktop::getInstance();
    for (int i = desktop.getNumComponents(); --i >= 0;)
    {
        auto* window = dynamic_cast<juce::ResizableWindow*> (desktop.getComponent (i));
        if (window == nullptr || window == this || ! window->isVisible() || window == getCurrentlyModalComponent())
            continue;
        if (window->isAlwaysOnTop() && dynamic_cast<DocumentTopWindow*> (window) != nullptr)
            continue;
        window->setMinimised (isNowMinimised);
    }
}

// The window manager and the tray can close the program while dialogs are open. A dialog with unsaved work then asks about that
// first. The code that opened the dialog goes on only after the exit question, so the dialog is hidden here.
void MainWindow::closeButtonPressed()
{
    auto& dialogs = *juce::ModalComponentManager::getInstance();
    for (int i = dialogs.getNumModalComponents(); --i >= 0;)
        if (auto* dialog = dynamic_cast<CModifiableTipDlg*> (dialogs.getModalComponent (i)))
        {
            if (dialog->isCurrentlyBlockedByAnotherModalComponent())
                return dialogs.bringModalComponentsToFront();
            dialog->closeButtonPressed();
            if (dialog->isCurrentlyModal (false))
                return;
            dialog->setVisible (false);
        }
    content->confirmExit ("托盘"_s);
}

void MainWindow::onTrayMenuItem (int id)
{
    if (id == TaskbarComponent::exitItem)
        closeButtonPressed();
}
