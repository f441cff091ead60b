#include "shell/PageTabs.h"

#include "QZ_Common/MessageThread.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int closePicture = 39, moreLeftPicture = 40, moreRightPicture = 41;
constexpr int smallestFreeWidth = 80;                    // a new tab needs more than this
constexpr int iconSize = 18, smallestTab = 85;

using namespace skin::button;
}

//======================================================================================================================
ButtonWithCloseComponent::ButtonWithCloseComponent (Listener& tabListener, const PageRecord& record)
    : listener (tabListener), page (record), closable (! isHomePage (record.pageFile))
{
    for (const int colour : { fill, fillOver, fillOn })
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
    if (page.icon.isValid())
        page.icon = CPageMgr::getInstance()->getPage (page.pageFile).icon;
    updateLook();
}

void ButtonWithCloseComponent::setSelected (bool shouldBeSelected)
{
    selected = shouldBeSelected;
    if (selected && page.pageType != PageType::ordinary)
        captionButton.setButtonText (listener.getTabTitle (page));
    updateLook();
}

void ButtonWithCloseComponent::setCaption (const juce::String& caption)
{
    captionButton.setButtonText (caption);
    resized();
}

void ButtonWithCloseComponent::setHovered (bool shouldBeHovered)
{
    if (std::exchange (hovered, shouldBeHovered) != hovered)
        updateLook();
}

void ButtonWithCloseComponent::updateLook()
{
    captionButton.setColour (text, findColour (selected ? skin::pageTabs::textSelected : skin::pageTabs::text));
    captionButton.setColour (textOver, findColour (selected ? skin::pageTabs::textSelected : skin::pageTabs::textOver));
    captionButton.setFont (makeYaHeiFont (19.0f, selected ? juce::Font::bold : juce::Font::plain));
    if (closeImages.size() > 1)
        setPictures (closeButton, closeImages[selected ? 1 : 0], closeImages[1]);
    repaint();
}

int ButtonWithCloseComponent::getCaptionX() const { return page.icon.isValid() ? 23 : 8; }

int ButtonWithCloseComponent::getPreferredWidth() const
{
    const int closeWidth = closable && ! closeImages.empty() ? closeImages.front().getWidth() : 0;
    // Bold is wider, and a tab keeps its width when it is chosen.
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
    g.fillAll (findColour (selected ? skin::pageTabs::tabSelected : hovered ? skin::pageTabs::tabOver : skin::pageTabs::tab));
    if (page.icon.isValid())
        g.drawImageAt (page.icon, 5, (getHeight() - iconSize) / 2 + 1);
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

    moreButton.onClick = [this]
    {
        overflow = overflow == Overflow::showFirst ? Overflow::showNewest : Overflow::showFirst;
        layOut();
    };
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

// Ordinary pages of one title share a tab, and each of the special pages has one, whatever it shows.
ButtonWithCloseComponent* LabelPageComponent::findTab (const PageRecord& page) const
{
    const auto found = std::find_if (tabs.begin(), tabs.end(), [&] (const auto& tab)
    {
        const auto& other = tab->getPage();
        return page.pageType == PageType::ordinary ? other.pageType == page.pageType && other.title == page.title : other.pageType == page.pageType;
    });
    return found == tabs.end() ? nullptr : found->get();
}

bool LabelPageComponent::hasRoom() const
{
    if (freeWidth > smallestFreeWidth)
        return true;
    showQZMessageBox ("提示"_s, "很抱歉，页签栏已满，无法打开新页签！\n请您酌情关闭页签后使用"_s);
    return false;
}

bool LabelPageComponent::canOpen (const juce::String& file)
{
    return file.isEmpty() || findTab (CPageMgr::getInstance()->getPage (file)) != nullptr || hasRoom();
}

bool LabelPageComponent::onPageAdded (const PageRecord& page)
{
    if (page.pageFile.isEmpty())
        return false;

    auto* tab = findTab (page);
    if (tab == nullptr)
    {
        if (! hasRoom())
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

void LabelPageComponent::bringIntoView (const ButtonWithCloseComponent& tab)
{
    if (tab.isVisible())
        return;
    moreButton.onClick();
    if (tab.isVisible())
        return;

    // Hidden in both views: the tab moves to the place right after the home page.
    const auto found = std::find_if (tabs.begin(), tabs.end(), [&] (const auto& other) { return other.get() == &tab; });
    std::rotate (tabs.begin() + 1, found, found + 1);
    overflow = Overflow::showFirst;
    layOut();
}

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
    const auto file = tab.getPage().pageFile;
    select (tab);
    if (listener != nullptr)
        listener->openPageByFile (file);
    refreshCurrentTab();
}

// The user has clicked the close mark of a tab. The click is still being handled by that tab, so it goes right afterwards.
void LabelPageComponent::tabClosed (ButtonWithCloseComponent& clickedTab)
{
    callLater (*this, [this, tab = SafePointer (&clickedTab)]
    {
        if (tab != nullptr)
            closeTab (*tab);
    });
}

// The tabs in view stay there, even when the current one isn't among them: the user may want to close more of them.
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

void LabelPageComponent::refreshCurrentTab()
{
    if (currentTab == nullptr)
        return;
    currentTab->setSelected (true);
    resized();
}

void LabelPageComponent::setCurrentTabCaption (const juce::String& caption)
{
    if (currentTab == nullptr || caption.isEmpty())
        return;
    currentTab->setCaption (caption);
    resized();
}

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

void LabelPageComponent::updateMoreButton()
{
    const auto images = findPictures (overflow == Overflow::showFirst ? moreRightPicture : moreLeftPicture);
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

void LabelPageComponent::layOut()
{
    int total = 0;
    for (const auto& tab : tabs)
        total += tab->getPreferredWidth();

    const bool fits = total <= getWidth();
    if (fits)
        overflow = Overflow::showFirst;
    updateMoreButton();
    moreButton.setVisible (! fits);

    // Which tabs have to go until the others and the button fit: the last ones, or the oldest behind the home page.
    std::vector<bool> shown (tabs.size(), true);
    if (! fits)
    {
        const bool hidesLast = overflow == Overflow::showFirst;
        for (size_t i = 1; i < tabs.size() && total + moreButton.getWidth() >= getWidth(); ++i)
        {
            const auto index = hidesLast ? tabs.size() - i : i;
            shown[index] = false;
            total -= tabs[index]->getPreferredWidth();
        }
    }

    auto area = getLocalBounds();
    auto placeMoreButton = [&]
    {
        if (! fits)
            moreButton.setBounds (area.removeFromLeft (moreButton.getWidth()).withSizeKeepingCentre (moreButton.getWidth(), moreButton.getHeight()));
    };
    for (size_t i = 0; i < tabs.size(); ++i)
    {
        tabs[i]->setVisible (shown[i]);
        if (shown[i])
            tabs[i]->setBounds (area.removeFromLeft (tabs[i]->getPreferredWidth()));
        if (i == 0 && overflow == Overflow::showNewest)
        {
            placeMoreButton();
            area.removeFromLeft (1);
        }
    }
    if (overflow == Overflow::showFirst)
        placeMoreButton();
    freeWidth = area.getWidth();
}

void LabelPageComponent::paint (juce::Graphics& g) { g.fillAll (findColour (skin::pageTabs::tab)); }
