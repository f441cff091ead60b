#include "shell/PageTabs.h"

#include "QZ_Common/MessageThread.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int homePicture = 38, closePicture = 39, moreLeftPicture = 40, moreRightPicture = 41;
constexpr int smallestFreeWidth = 80;                    // a new tab needs more than this
constexpr int iconSize = 18, smallestTab = 85;

using namespace skin::button;
}

//======================================================================================================================
ButtonWithCloseComponent::ButtonWithCloseComponent (Listener& tabListener, const PageRecord& record)
    : listener (tabListener), page (record), closable (! isHomePage (record.pageFile))
{
    for (const int colour : { fill, fillHover, fillOn })
        captionButton.setColour (colour, juce::Colours::transparentBlack);
    captionButton.setButtonText (listener.getTabTitle (page));
    captionButton.onClick = [this]
    {
        if (! selected)
            listener.tabClicked (*this);
    };
    captionButton.onStateChange = [this] { setHovered (captionButton.getState() != juce::Button::buttonNormal); };
    addAndMakeVisible (captionButton);

    if (closable)
    {
        closeButton.onClick = [this] { listener.tabClosed (*this); };
        closeButton.onStateChange = [this] { setHovered (closeButton.getState() != juce::Button::buttonNormal); };
        addAndMakeVisible (closeButton);
    }
    lookAndFeelChanged();
}

void ButtonWithCloseComponent::lookAndFeelChanged()
{
    closeImages = findPictures (closePicture);
    if (isHomePage (page.pageFile))
        icon = findPicture (homePicture);
    updateLook();
}

void ButtonWithCloseComponent::setSelected (bool shouldBeSelected)
{
    selected = shouldBeSelected;
    if (selected)
        refreshCaption();
    updateLook();
}

// The tabs of the stock page and of web pages are named after what these show at the moment. Other pages always have the same caption.
void ButtonWithCloseComponent::refreshCaption()
{
    if (page.pageType != PageType::ordinary)
        captionButton.setButtonText (listener.getTabTitle (page));
}

void ButtonWithCloseComponent::setCaption (const juce::String& caption)
{
    captionButton.setButtonText (caption);
    resized();
}

void ButtonWithCloseComponent::setHovered (bool shouldBeHovered)
{
    if (hovered == shouldBeHovered)
        return;
    hovered = shouldBeHovered;
    updateLook();
}

void ButtonWithCloseComponent::updateLook()
{
    captionButton.setColour (text, findColour (selected ? skin::pageTabs::textSelected : skin::pageTabs::text));
    captionButton.setColour (textHover, findColour (selected ? skin::pageTabs::textSelected : skin::pageTabs::textHover));
    captionButton.setFont (makeYaHeiFont (19.0f, selected ? juce::Font::bold : juce::Font::plain));
    if (closeImages.size() > 1)
    {
        const auto &usualCross = closeImages[0], &selectedCross = closeImages[1];
        setPictures (closeButton, selected ? selectedCross : usualCross, selectedCross);
    }
    repaint();
}

// Where the caption begins: right of the icon, if the page has one.
int ButtonWithCloseComponent::getCaptionX() const { return icon.isValid() ? 23 : 8; }

// The caption is measured in bold, as the selected tab has it: so no tab changes its width when it is selected.
int ButtonWithCloseComponent::getPreferredWidth() const
{
    const int closeWidth = closable && ! closeImages.empty() ? closeImages.front().getWidth() : 0;
    const int textWidth = getTextWidth (makeYaHeiFont (19.0f, juce::Font::bold), captionButton.getButtonText()) + 20;
    return juce::jmax (smallestTab, getCaptionX() + textWidth + (closable ? closeWidth + 5 : 0));
}

void ButtonWithCloseComponent::resized()
{
    auto area = getLocalBounds().withTrimmedLeft (getCaptionX());
    if (closable && ! closeImages.empty())
    {
        const auto size = closeImages.front().getBounds();
        area.removeFromRight (5);
        closeButton.setBounds (area.removeFromRight (size.getWidth()).withSizeKeepingCentre (size.getWidth(), size.getHeight()));
    }
    captionButton.setBounds (area);
}

void ButtonWithCloseComponent::paint (juce::Graphics& g)
{
    g.fillAll (findColour (selected ? skin::pageTabs::tabSelected : hovered ? skin::pageTabs::tabHover : skin::pageTabs::tab));
    if (icon.isValid())
        g.drawImageAt (icon, 5, (getHeight() - iconSize) / 2 + 1);
    g.setColour (findColour (skin::window::pageGaps));
    g.fillRect (getLocalBounds().removeFromRight (1));
}

//======================================================================================================================
LabelPageComponent::LabelPageComponent()
{
    auto& manager = *CPageMgr::getInstance();
    manager.setListener (this);
    for (const auto& page : manager.getPages())
        addTab (page);
    currentTab = tabs.front().get();
    currentTab->setSelected (true);

    moreButton.onClick = [this] { switchTabsInView(); };
    addChildComponent (moreButton);
}

LabelPageComponent::~LabelPageComponent()
{
    if (auto* manager = CPageMgr::getInstanceWithoutCreating())
        manager->setListener (nullptr);
}

void LabelPageComponent::addTab (const PageRecord& page)
{
    tabs.push_back (std::make_unique<ButtonWithCloseComponent> (static_cast<ButtonWithCloseComponent::Listener&> (*this), page));
    addAndMakeVisible (*tabs.back());
}

// The tab for a page; null: it needs a new one. Ordinary pages share a tab if they have the same title, and others if they are of the same type.
ButtonWithCloseComponent* LabelPageComponent::findTab (const PageRecord& page) const
{
    const auto found = std::find_if (tabs.begin(), tabs.end(), [&] (const auto& tab)
    {
        const auto& other = tab->getPage();
        const bool needsSameTitle = page.pageType == PageType::ordinary;
        return other.pageType == page.pageType && (! needsSameTitle || other.title == page.title);
    });
    return found == tabs.end() ? nullptr : found->get();
}

bool LabelPageComponent::checkRoom() const
{
    if (freeWidth > smallestFreeWidth)
        return true;
    showQZMessageBox ("提示"_s, "很抱歉，页签栏已满，无法打开新页签！\n请您酌情关闭页签后使用"_s);
    return false;
}

// Whether the page has a tab, or there is room for another one. If there isn't, the user is told.
bool LabelPageComponent::canOpen (const juce::String& file)
{
    if (file.isEmpty())
        return true;
    const bool hasTab = findTab (CPageMgr::getInstance()->getPage (file)) != nullptr;
    return hasTab || checkRoom();
}

// A page has opened: its tab is selected, or made if there is none. False: there is no room for it.
bool LabelPageComponent::onPageAdded (const PageRecord& page)
{
    if (page.pageFile.isEmpty())
        return false;

    auto* tab = findTab (page);
    if (tab == nullptr)
    {
        if (! checkRoom())
            return false;
        addTab (page);
        tab = tabs.back().get();
    }
    tab->setPage (page);
    select (*tab);
    return true;
}

void LabelPageComponent::select (ButtonWithCloseComponent& tab)
{
    if (currentTab != nullptr && currentTab != &tab)
        currentTab->setSelected (false);
    currentTab = &tab;
    tab.setSelected (true);
    resized();
}

// Shows the newest tabs in place of the first ones, or the other way round.
void LabelPageComponent::switchTabsInView()
{
    tabsInView = tabsInView == TabsInView::first ? TabsInView::newest : TabsInView::first;
    layOut();
}

// Not all tabs may have room. If this one is neither among the first nor among the newest, it moves to the place right after the home page.
void LabelPageComponent::bringIntoView (const ButtonWithCloseComponent& tab)
{
    if (tab.isVisible())
        return;
    switchTabsInView();
    if (tab.isVisible())
        return;

    const auto found = std::find_if (tabs.begin(), tabs.end(), [&] (const auto& other) { return other.get() == &tab; });
    std::rotate (tabs.begin() + 1, found, found + 1);
    tabsInView = TabsInView::first;
    layOut();
}

// The stock page's tab is named after the security on show, and a web page's after what that page calls itself. Other pages have a fixed title.
juce::String LabelPageComponent::getTabTitle (const PageRecord& page)
{
    if (page.pageType == PageType::ordinary || listener == nullptr)
        return page.title;
    if (page.pageType == PageType::stockDetail)
        return listener->getStockName();
    const auto title = listener->getWebTitle();
    return title.isNotEmpty() ? title : page.title;
}

// The user has clicked the caption of a tab: its page opens.
void LabelPageComponent::tabClicked (ButtonWithCloseComponent& tab)
{
    const auto file = tab.getPage().pageFile;
    select (tab);
    if (listener != nullptr)
        listener->openPageByFile (file);
    refreshCurrentTab();
}

// The user has clicked the close mark of a tab. That tab is still handling the click, so it is destroyed a moment later.
void LabelPageComponent::tabClosed (ButtonWithCloseComponent& clickedTab)
{
    callLater (*this, [this, tab = SafePointer (&clickedTab)]
    {
        if (tab != nullptr)
            closeTab (*tab);
    });
}

// Removes a tab with its page. The tabs in view stay there, so that the user can go on closing them.
void LabelPageComponent::closeTab (ButtonWithCloseComponent& closedTab)
{
    const auto file = closedTab.getPage().pageFile;
    const bool wasCurrent = currentTab == &closedTab;
    if (wasCurrent)
        currentTab = nullptr;
    std::erase_if (tabs, [&] (const auto& tab) { return tab.get() == &closedTab; });
    CPageMgr::getInstance()->removePage (file);
    layOut();
    if (listener != nullptr)
        listener->pageClosed (wasCurrent);
}

juce::String LabelPageComponent::getCurrentPage() const { return currentTab != nullptr ? currentTab->getPage().pageFile : juce::String(); }

// The page on show may have changed to another security, and its caption with it.
void LabelPageComponent::refreshCurrentTab()
{
    if (currentTab == nullptr)
        return;
    currentTab->refreshCaption();
    resized();
}

void LabelPageComponent::setCurrentTabCaption (const juce::String& caption)
{
    if (currentTab == nullptr || caption.isEmpty())
        return;
    currentTab->setCaption (caption);
    resized();
}

// These pages may not be seen any more. Their tabs go, and if the page on show is among them, the listener opens another one.
void LabelPageComponent::closePages (const juce::StringArray& files)
{
    const bool closesCurrent = files.contains (getCurrentPage());
    if (closesCurrent)
        currentTab = nullptr;
    std::erase_if (tabs, [&] (const auto& tab) { return files.contains (tab->getPage().pageFile); });
    for (const auto& file : files)
        CPageMgr::getInstance()->removePage (file);
    resized();
    if (listener != nullptr)
        listener->pageClosed (closesCurrent);
}

// Only the home page, whose tab is the first one, stays, and opens.
void LabelPageComponent::closeAllButFirst()
{
    if (tabs.size() < 2)
        return;

    for (size_t i = 1; i < tabs.size(); ++i)
        CPageMgr::getInstance()->removePage (tabs[i]->getPage().pageFile);
    currentTab = nullptr;
    tabs.resize (1);
    tabClicked (*tabs.front());
}

void LabelPageComponent::lookAndFeelChanged()
{
    updateMoreButton();
    repaint();
}

// The button's arrow points to where the tabs are that it would show.
void LabelPageComponent::updateMoreButton()
{
    const auto images = findPictures (tabsInView == TabsInView::first ? moreRightPicture : moreLeftPicture);
    if (images.size() < 2)
        return;
    setPictures (moreButton, images[0], images[1]);
    moreButton.setSize (images[0].getWidth(), images[0].getHeight());
}

void LabelPageComponent::resized()
{
    layOut();
    if (currentTab != nullptr)
        bringIntoView (*currentTab);
}

// Which tabs stay in view when there isn't room for all: that of the home page, and as many of the first or of the newest as fit.
std::vector<bool> LabelPageComponent::chooseTabsInView (int widthOfAllTabs) const
{
    std::vector<bool> areInView (tabs.size(), true);
    int width = widthOfAllTabs + moreButton.getWidth();
    for (size_t i = 1; i < tabs.size() && width >= getWidth(); ++i)
    {
        const auto hiddenTab = tabsInView == TabsInView::first ? tabs.size() - i : i;        // from the end, or from the home page on
        areInView[hiddenTab] = false;
        width -= tabs[hiddenTab]->getPreferredWidth();
    }
    return areInView;
}

// Places the tabs side by side. If some are out of view, a button stands where these would be: at the end, or right behind the home page's tab.
void LabelPageComponent::layOut()
{
    int widthOfAllTabs = 0;
    for (const auto& tab : tabs)
        widthOfAllTabs += tab->getPreferredWidth();

    const bool haveAllRoom = widthOfAllTabs <= getWidth();
    if (haveAllRoom)
        tabsInView = TabsInView::first;
    updateMoreButton();
    moreButton.setVisible (! haveAllRoom);
    const auto areInView = haveAllRoom ? std::vector<bool> (tabs.size(), true) : chooseTabsInView (widthOfAllTabs);

    auto area = getLocalBounds();
    const auto placeMoreButton = [&]
    {
        moreButton.setBounds (area.removeFromLeft (moreButton.getWidth()).withSizeKeepingCentre (moreButton.getWidth(), moreButton.getHeight()));
    };
    for (size_t i = 0; i < tabs.size(); ++i)
    {
        tabs[i]->setVisible (areInView[i]);
        if (areInView[i])
            tabs[i]->setBounds (area.removeFromLeft (tabs[i]->getPreferredWidth()));
        const bool isHomeTab = i == 0;
        if (isHomeTab && tabsInView == TabsInView::newest)
        {
            placeMoreButton();
            area.removeFromLeft (1);
        }
    }
    if (! haveAllRoom && tabsInView == TabsInView::first)
        placeMoreButton();
    freeWidth = area.getWidth();
}

void LabelPageComponent::paint (juce::Graphics& g) { g.fillAll (findColour (skin::pageTabs::tab)); }
