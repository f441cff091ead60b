#include "shell/PageTabs.h"

#include "QZ_Common/MessageThread.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int closePicture = 39, leftArrowPicture = 40, rightArrowPicture = 41;
constexpr int smallestFreeWidth = 80;                    // a new tab needs more than this
constexpr int smallestTab = 85, gapAfterMoreButton = 1, iconX = 5, iconY = 2, iconSize = 18;
constexpr int closeMargin = 5;                           // right of the close button
constexpr float captionHeight = 19.0f;
}

//======================================================================================================================
ButtonWithCloseComponent::ButtonWithCloseComponent (Listener& tabListener, const PageRecord& record)
    : listener (tabListener), page (record), closable (! isHomePage (record.pageFile))
{
    for (const int background : { skin::button::fill, skin::button::fillHover, skin::button::fillOn })
        captionButton.setColour (background, juce::Colours::transparentBlack);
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
    if (closable && ! closeImages.empty())
        closeButton.setSize (closeImages[0].getWidth(), closeImages[0].getHeight());
    page.icon = findPageIcon (page.pageFile);
    updateLook();
}

// The selected tab belongs to the page on show, which may have a new caption by now.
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
    namespace colours = skin::pageTabs;
    captionButton.setColour (skin::button::text, findColour (selected ? colours::textSelected : colours::text));
    captionButton.setColour (skin::button::textHover, findColour (selected ? colours::textSelected : colours::textHover));
    captionButton.setFont (makeYaHeiFont (captionHeight, selected ? juce::Font::bold : juce::Font::plain));

    if (! closeImages.empty())
    {
        const auto &usualCross = closeImages[0], &brightCross = closeImages[1];
        setPictures (closeButton, selected ? brightCross : usualCross, brightCross);
    }
    repaint();
}

// Where the caption begins: right of the icon, if the page has one.
int ButtonWithCloseComponent::getCaptionX() const { return page.icon.isValid() ? iconX + iconSize : 8; }

// The caption is measured in bold, as the selected tab shows it. So a tab keeps its width when it is selected.
int ButtonWithCloseComponent::getPreferredWidth() const
{
    constexpr int captionMargins = 20;
    const int textWidth = getTextWidth (makeYaHeiFont (captionHeight, juce::Font::bold), captionButton.getButtonText());
    const int closeWidth = closable ? closeButton.getWidth() + closeMargin : 0;
    return juce::jmax (smallestTab, getCaptionX() + textWidth + captionMargins + closeWidth);
}

void ButtonWithCloseComponent::resized()
{
    auto area = getLocalBounds().withTrimmedLeft (getCaptionX());
    if (closable)
    {
        area.removeFromRight (closeMargin);
        const auto placeOfCross = area.removeFromRight (closeButton.getWidth());
        closeButton.setBounds (placeOfCross.withSizeKeepingCentre (closeButton.getWidth(), closeButton.getHeight()));
    }
    captionButton.setBounds (area);
}

void ButtonWithCloseComponent::paint (juce::Graphics& g)
{
    const int unselectedFill = hovered ? skin::pageTabs::tabHover : skin::pageTabs::tab;
    g.fillAll (findColour (selected ? skin::pageTabs::tabSelected : unselectedFill));
    if (page.icon.isValid())
        g.drawImageAt (page.icon, iconX, iconY);

    const auto lineBeforeNextTab = getLocalBounds().removeFromRight (1);
    g.setColour (findColour (skin::window::pageGaps));
    g.fillRect (lineBeforeNextTab);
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

    moreButton.onClick = [this] { scrollToOtherEnd(); };
    addChildComponent (moreButton);                      // in sight when there isn't room for all tabs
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

// The tab for a page; null: the page needs a new one. Pages with the same title share a tab.
ButtonWithCloseComponent* LabelPageComponent::findTab (const PageRecord& page) const
{
    const auto found = std::ranges::find_if (tabs, [&] (const auto& tab) { return tab->getPage().title == page.title; });
    return found == tabs.end() ? nullptr : found->get();
}

// Whether the page has a tab, or there is room for a new one. If there isn't, the user is told.
bool LabelPageComponent::canOpen (const juce::String& file)
{
    const bool hasTab = findTab (CPageMgr::getInstance()->getPage (file)) != nullptr;
    if (hasTab || freeWidth > smallestFreeWidth)
        return true;
    showQZMessageBox ("提示"_s, "很抱歉，页签栏已满，无法打开新页签！\n请您酌情关闭页签后使用"_s);
    return false;
}

// A page has opened: its tab is selected, or made if there is none.
void LabelPageComponent::onPageAdded (const PageRecord& page)
{
    if (findTab (page) == nullptr)
        addTab (page);

    auto& tab = *findTab (page);
    tab.setPage (page);                                  // the tab may have shown another page with the same title
    select (tab);
}

void LabelPageComponent::select (ButtonWithCloseComponent& tab)
{
    if (currentTab != nullptr && currentTab != &tab)
        currentTab->setSelected (false);
    currentTab = &tab;
    tab.setSelected (true);
    layOutWithCurrentTabInView();
}

// Shows the tabs that are hidden because there isn't room for all.
void LabelPageComponent::scrollToOtherEnd()
{
    isScrolledToEnd = ! isScrolledToEnd;
    layOut();
}

// Shows a hidden tab. The tab bar scrolls only to its start or to its end. If neither shows the tab, the tab moves to the second place.
void LabelPageComponent::bringIntoView (const ButtonWithCloseComponent& tab)
{
    if (tab.isVisible())
        return;
    scrollToOtherEnd();
    if (! tab.isVisible())
        moveToSecondPlace (tab);
}

// Moves a tab right behind that of the home page, and scrolls to it.
void LabelPageComponent::moveToSecondPlace (const ButtonWithCloseComponent& tab)
{
    const auto place = std::ranges::find_if (tabs, [&] (const auto& other) { return other.get() == &tab; });
    auto movedTab = std::move (*place);
    tabs.erase (place);
    tabs.insert (tabs.begin() + 1, std::move (movedTab));
    isScrolledToEnd = false;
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

void LabelPageComponent::tabClicked (ButtonWithCloseComponent& tab)
{
    if (listener != nullptr)
        listener->openPageByFile (tab.getPage().pageFile);
}

// The user has clicked the close mark of a tab. The tab is still handling the click, so it is destroyed a moment later.
void LabelPageComponent::tabClosed (ButtonWithCloseComponent& clickedTab)
{
    callLater (*this, [this, tab = SafePointer (&clickedTab)]
    {
        if (tab != nullptr)
            closeTabsOf ({ tab->getPage().pageFile });
    });
}

// Removes the tabs of these pages, and forgets the pages. If the page on show is among them, the listener opens another one.
void LabelPageComponent::closeTabsOf (const juce::StringArray& files)
{
    const bool isPageOnShowClosed = files.contains (getCurrentPage());
    if (isPageOnShowClosed)
        currentTab = nullptr;
    std::erase_if (tabs, [&] (const auto& tab) { return files.contains (tab->getPage().pageFile); });
    for (const auto& file : files)
        CPageMgr::getInstance()->removePage (file);

    layOut();
    if (listener != nullptr)
        listener->pageClosed (isPageOnShowClosed);
}

// Closes pages that the user may not see any more. The tab of the page on show stays in view.
void LabelPageComponent::closePages (const juce::StringArray& files)
{
    closeTabsOf (files);
    layOutWithCurrentTabInView();
}

juce::String LabelPageComponent::getCurrentPage() const { return currentTab != nullptr ? currentTab->getPage().pageFile : juce::String(); }

// The page on show may have changed to another security, and its caption with it.
void LabelPageComponent::refreshCurrentTab()
{
    if (currentTab == nullptr)
        return;
    currentTab->refreshCaption();
    layOutWithCurrentTabInView();
}

void LabelPageComponent::setCurrentTabCaption (const juce::String& caption)
{
    if (currentTab == nullptr || caption.isEmpty())
        return;
    currentTab->setCaption (caption);
    layOutWithCurrentTabInView();
}

// Closes all pages but the home page, whose tab is always the first one, and opens the home page.
void LabelPageComponent::closeAllButFirst()
{
    // Takes the mark from the tab selected so far. This must happen before that tab is removed.
    auto& homeTab = *tabs.front();
    select (homeTab);

    for (size_t i = 1; i < tabs.size(); ++i)
        CPageMgr::getInstance()->removePage (tabs[i]->getPage().pageFile);
    tabs.resize (1);

    // Opens the home page, as if the user had clicked its tab.
    tabClicked (homeTab);
}

void LabelPageComponent::lookAndFeelChanged()
{
    updateMoreButton();
    repaint();
}

// The button that shows the hidden tabs has an arrow, which points to where these tabs are.
void LabelPageComponent::updateMoreButton()
{
    setPictures (moreButton, isScrolledToEnd ? leftArrowPicture : rightArrowPicture);
    const auto arrow = moreButton.getNormalImage();
    moreButton.setSize (arrow.getWidth(), arrow.getHeight());
}

void LabelPageComponent::resized() { layOutWithCurrentTabInView(); }

void LabelPageComponent::layOutWithCurrentTabInView()
{
    layOut();
    if (currentTab != nullptr)
        bringIntoView (*currentTab);
}

int LabelPageComponent::getWidthOfAllTabs() const
{
    int width = 0;
    for (const auto& tab : tabs)
        width += tab->getPreferredWidth();
    return width;
}

// Chooses as many tabs as there is room for. The first one, which is that of the home page, always stays.
LabelPageComponent::Tabs LabelPageComponent::chooseTabsToShow (int widthOfAllTabs) const
{
    Tabs chosen;
    for (const auto& tab : tabs)
        chosen.push_back (tab.get());
    if (widthOfAllTabs <= getWidth())
        return chosen;
    int neededWidth = widthOfAllTabs + moreButton.getWidth();
    while (chosen.size() > 1 && neededWidth >= getWidth())
    {
        const auto secondTab = chosen.begin() + 1, lastTab = chosen.end() - 1;
        const auto tabToHide = isScrolledToEnd ? secondTab : lastTab;
        neededWidth -= (*tabToHide)->getPreferredWidth();
        chosen.erase (tabToHide);
    }
    return chosen;
}

// Shows all tabs, or as many as there is room for and a button for the others.
void LabelPageComponent::layOut()
{
    const int widthOfAllTabs = getWidthOfAllTabs();
    const bool doAllFit = widthOfAllTabs <= getWidth();
    if (doAllFit)
        isScrolledToEnd = false;
    updateMoreButton();
    moreButton.setVisible (! doAllFit);

    const auto tabsToShow = chooseTabsToShow (widthOfAllTabs);
    for (const auto& tab : tabs)
        tab->setVisible (std::ranges::find (tabsToShow, tab.get()) != tabsToShow.end());
    placeSideBySide (tabsToShow);
}

// Places the visible tabs side by side. If there isn't room for all tabs, a button takes the place of the hidden ones.
// These are the last tabs or, if the user has scrolled to the end, those after the first one.
void LabelPageComponent::placeSideBySide (const Tabs& shownTabs)
{
    const auto* tabBeforeHiddenTabs = isScrolledToEnd ? shownTabs.front() : shownTabs.back();
    auto freeArea = getLocalBounds();
    for (auto* tab : shownTabs)
    {
        tab->setBounds (freeArea.removeFromLeft (tab->getPreferredWidth()));
        if (tab == tabBeforeHiddenTabs && moreButton.isVisible())
            freeArea = placeMoreButton (freeArea);
    }

    // Another tab can be added only while enough width is left.
    freeWidth = freeArea.getWidth();
}

// If there isn't room for all tabs, some are hidden, and a button in their place leads to them. This places the button
// at the left of an area, and returns the rest of the area.
juce::Rectangle<int> LabelPageComponent::placeMoreButton (juce::Rectangle<int> area)
{
    const auto place = area.removeFromLeft (moreButton.getWidth());
    moreButton.setBounds (place.withSizeKeepingCentre (moreButton.getWidth(), moreButton.getHeight()));

    // At first, the last tabs are hidden, so nothing follows the button. When the user has scrolled to the last tabs,
    // they stand at the right of the button, and need a gap.
    if (isScrolledToEnd)
        area.removeFromLeft (gapAfterMoreButton);
    return area;
}

void LabelPageComponent::paint (juce::Graphics& g) { g.fillAll (findColour (skin::pageTabs::tab)); }
