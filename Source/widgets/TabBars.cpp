#include "widgets/TabBars.h"

#include "QZ_Common/FunctionRights.h"
#include "widgets/Buttons.h"
#include "widgets/DoubleClicks.h"
#include "widgets/Fonts.h"
#include "widgets/Images.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int margin = 10, overhang = 3;                 // tabs are taller than the bar, which cuts them
constexpr int scrollButtonWidth = 16, minimizeButtonSize = 20, popupArrowWidth = 14, iconGap = 4;
constexpr int longestTabHistory = 10;
constexpr float fontHeight = 18.0f;

// A tab with a picture before its caption, or a badge after it.
class TabButton : public CHvButton
{
public:
    explicit TabButton (const TabItem& item) : CHvButton (item.text), iconName (item.icon), badge (item.badge)
    {
        if (iconName.isNotEmpty())
            icon = loadImageFile (iconName);
    }

    int getIconWidth() const  { return icon.isValid() ? icon.getWidth() + iconGap : 0; }
    int getBadgeWidth() const { return badge.isValid() ? badge.getWidth() + iconGap : 0; }

    void lookAndFeelChanged() override
    {
        if (iconName.isNotEmpty())
            icon = loadImageFile (iconName);
        CHvButton::lookAndFeelChanged();
    }

    // Draws the icon at the left, the badge at the right, and the caption in the middle between them.
    void drawText (juce::Graphics& g, bool over, bool down) override
    {
        g.setOpacity (1.0f);
        g.drawImageAt (icon, margin, (getHeight() - icon.getHeight()) / 2);
        g.drawImageAt (badge, getWidth() - margin - badge.getWidth(), (getHeight() - badge.getHeight()) / 2);
        const float captionShift = (float) (getIconWidth() - getBadgeWidth()) * 0.5f;
        juce::Graphics::ScopedSaveState state (g);
        g.addTransform (juce::AffineTransform::translation (captionShift, 0.0f));
        CHvButton::drawText (g, over, down);
    }

private:
    juce::String iconName;
    juce::Image icon, badge;
};
}

struct CTabBarComponent::Tab
{
    TabItem item;
    TabButton button;
    std::unique_ptr<CArrowButton> arrow;
    int width = 0;                                       // with the arrow

    // A tab whose item has a menu gets an arrow that opens the menu.
    explicit Tab (const TabItem& newItem) : item (newItem), button (newItem)
    {
        if (item.hasMenu)
            arrow = std::make_unique<CArrowButton> (item.id, ArrowDirection::down);
        measure();
    }

    // Wide enough for the bold caption of a tab that is on, so that no tab moves when another one is chosen.
    void measure()
    {
        width = getTextWidth (makeYaHeiFont (fontHeight, juce::Font::bold), button.getButtonText()) + 2 * margin
              + button.getIconWidth() + button.getBadgeWidth() + (arrow != nullptr ? popupArrowWidth : 0);
    }

    void setVisible (bool isVisible)
    {
        button.setVisible (isVisible);
        if (arrow != nullptr)
            arrow->setVisible (isVisible);
    }

    // Places the tab, with the arrow at its right end. The upper and lower edges of the tab lie outside the bar, which hides them.
    void place (int x, int barHeight)
    {
        juce::Rectangle<int> area (x, -overhang, width, barHeight + 2 * overhang);
        if (arrow != nullptr)
            arrow->setBounds (area.removeFromRight (popupArrowWidth).withSizeKeepingCentre (popupArrowWidth, barHeight));
        button.setBounds (area);
    }

    void setOn (bool on, bool bold)
    {
        button.setToggleState (on, juce::dontSendNotification);
        button.setFont (makeYaHeiFont (fontHeight, bold ? juce::Font::bold : juce::Font::plain));
    }
};

class CTabBarComponent::SmallButton : public juce::Button
{
public:
    explicit SmallButton (ArrowDirection pointsTo) : juce::Button ({}), direction (pointsTo) { setWantsKeyboardFocus (false); }

    // Draws a thin arrow. While the button is on, the arrow points to the opposite side.
    void paintButton (juce::Graphics& g, bool over, bool) override
    {
        juce::Path arrowToRight;
        arrowToRight.startNewSubPath (-2.5f, -4.0f);
        arrowToRight.lineTo (1.5f, 0.0f);
        arrowToRight.lineTo (-2.5f, 4.0f);
        const int quarterTurns = (int) direction + (getToggleState() ? 2 : 0);
        const auto turned = juce::AffineTransform::rotation ((float) quarterTurns * juce::MathConstants<float>::halfPi);
        const auto colour = findColour (over && isEnabled() ? skin::tabBar::textHover : skin::tabBar::text);
        g.fillAll (findColour (skin::tabBar::background));
        g.setColour (colour.withMultipliedAlpha (isEnabled() ? 1.0f : 0.4f));
        g.strokePath (arrowToRight, juce::PathStrokeType (1.5f), turned.translated (getLocalBounds().toFloat().getCentre()));
    }

private:
    ArrowDirection direction;
};

// At the right end of the bar, two buttons scroll the tabs, and a third one hides the content of the panel or shows it again.
CTabBarComponent::CTabBarComponent (TabBarListener* newListener)
    : listener (newListener), scrollLeft (std::make_unique<SmallButton> (ArrowDirection::left)),
      scrollRight (std::make_unique<SmallButton> (ArrowDirection::right)),
      minimizeButton (std::make_unique<DoubleClickCountsOnce<SmallButton>> (ArrowDirection::down))
{
    scrollLeft->onClick = [this] { scrollBy (-1); };
    scrollRight->onClick = [this] { scrollBy (1); };
    minimizeButton->onClick = [this] { toggleContent(); };
    for (auto* button : { scrollLeft.get(), scrollRight.get(), minimizeButton.get() })
        addChildComponent (button);
}

CTabBarComponent::~CTabBarComponent() = default;

void CTabBarComponent::setListener (TabBarListener* newListener)
{
    listener = newListener;
    resized();
}

// Adds a tab that is off. It is painted before the buttons at the right end, so that these aren't covered where the tabs are too long.
void CTabBarComponent::appendTab (const TabItem& item)
{
    constexpr int behindAllOthers = 0;
    auto& tab = *tabs.emplace_back (std::make_unique<Tab> (item));
    tab.button.setComponentID (item.id);
    tab.button.setWantsKeyboardFocus (false);
    tab.button.addListener (this);
    setTabOn (getNumTabs() - 1, false);
    for (const auto& [buttonId, skinId] : getTabColours())
        tab.button.setColour (buttonId, findColour (skinId));
    addAndMakeVisible (tab.button, behindAllOthers);
    if (tab.arrow != nullptr)
    {
        tab.arrow->setWantsKeyboardFocus (false);
        tab.arrow->addListener (this);
        addAndMakeVisible (*tab.arrow, behindAllOthers);
    }
}

// Reads the tabs and the bar's own settings from the description of a page.
void CTabBarComponent::loadTabs (const juce::var& description)
{
    height = description.getProperty ("height", height);
    position = description.getProperty ("position", position);           // above or below the content of the panel
    reportsClicksOnCurrentTab = description.getProperty ("reclick", reportsClicksOnCurrentTab);
    minimizeButton->setToggleState (description.getProperty ("minimized", false), juce::dontSendNotification);
    std::vector<TabItem> items;
    if (const auto* list = description.getProperty ("item", {}).getArray())
        for (const auto& item : *list)
            items.push_back ({ .id = item["id"].toString(), .text = item["text"].toString(), .icon = item["icon"].toString(),
                               .groupId = item["groupid"], .hasMenu = item["menu"] });
    recreateTabs (items);
    const int current = findTab (description.getProperty ("current", {}).toString());
    if (! tabs.empty())
        markAsCurrent (juce::jmax (0, current));
    resized();
}

void CTabBarComponent::recreateTabs (const std::vector<TabItem>& items)
{
    tabs.clear();
    tabHistory.clear();
    firstVisibleTab = 0;
    for (const auto& item : items)
        appendTab (item);
}

void CTabBarComponent::replaceTabs (const std::vector<TabItem>& items)
{
    recreateTabs (items);
    resized();
}

// Tells for each colour of a tab's button which colour of the skin it is.
std::vector<CTabBarComponent::ColourMapping> CTabBarComponent::getTabColours() const
{
    return { { skin::button::fill, skin::tabBar::tab },           { skin::button::text, skin::tabBar::text },
             { skin::button::fillHover, skin::tabBar::tabHover }, { skin::button::textHover, skin::tabBar::textHover },
             { skin::button::fillOn, skin::tabBar::tabOn },       { skin::button::textOn, skin::tabBar::textOn } };
}

// Replaces all tabs, and returns which one is current now: the first tab that the user may use, or the very first if he may use none.
int CTabBarComponent::setTabs (const std::vector<TabItem>& items)
{
    recreateTabs (items);
    const auto mayUse = [] (const TabItem& item) { return Function_Mgr::getInstance()->checkPermission (item.id) == FunctionRight::usable; };
    const auto usable = std::find_if (items.begin(), items.end(), mayUse);
    const int current = usable != items.end() ? (int) (usable - items.begin()) : 0;
    if (! tabs.empty())
        markAsCurrent (current);
    resized();
    return current;
}

// Adds a tab, unless it has no caption, or the bar already has a tab with the same caption or id. Returns whether the tab was added.
bool CTabBarComponent::addTab (const TabItem& item)
{
    const auto isSame = [&item] (const auto& tab)
    {
        return tab->button.getButtonText() == item.text || (item.id.isNotEmpty() && tab->item.id == item.id);
    };
    if (item.text.isEmpty() || std::any_of (tabs.begin(), tabs.end(), isSame))
        return false;
    appendTab (item);
    layOutTabs();
    return true;
}

void CTabBarComponent::removeTab (int index)
{
    if (index < 0 || index >= getNumTabs())
        return;
    tabs.erase (tabs.begin() + index);
    layOutTabs();
}

// Gives a tab another id and caption for good. setTabText changes only what is on show, until restoreTabTexts is called.
void CTabBarComponent::changeTab (int index, const juce::String& id, const juce::String& text)
{
    if (index < 0 || index >= getNumTabs() || text.isEmpty())
        return;
    tabs[(size_t) index]->item.id = id;
    tabs[(size_t) index]->item.text = text;
    setTabText (index, text);
}

int CTabBarComponent::getNumTabs() const { return (int) tabs.size(); }

int CTabBarComponent::findTab (const juce::String& id) const
{
    for (size_t i = 0; i < tabs.size(); ++i)
        if (tabs[i]->item.id == id)
            return (int) i;
    return -1;
}

const TabItem& CTabBarComponent::getTab (int index) const { return tabs[(size_t) index]->item; }
bool CTabBarComponent::isTabOn (int index) const          { return tabs[(size_t) index]->button.getToggleState(); }
void CTabBarComponent::setTabOn (int index, bool on)      { tabs[(size_t) index]->setOn (on, on && isBoldWhenOn()); }

// Empty for a tab that is scrolled away.
juce::Rectangle<int> CTabBarComponent::getTabBounds (int index) const
{
    if (index < 0 || index >= getNumTabs() || ! tabs[(size_t) index]->button.isVisible())
        return {};
    return tabs[(size_t) index]->button.getBounds();
}

juce::Rectangle<int> CTabBarComponent::getTabScreenBounds (int index) const
{
    const auto bounds = getTabBounds (index);
    return bounds.isEmpty() ? bounds : localAreaToGlobal (bounds);
}

int CTabBarComponent::getCurrentIndex() const
{
    for (int i = 0; i < getNumTabs(); ++i)
        if (isTabOn (i))
            return i;
    return -1;
}

juce::String CTabBarComponent::getCurrentTabName() const
{
    const int current = getCurrentIndex();
    return current >= 0 ? getTab (current).id : juce::String();
}

juce::String CTabBarComponent::getTabText (int index) const { return index >= 0 ? tabs[(size_t) index]->button.getButtonText() : juce::String(); }
juce::String CTabBarComponent::getCurrentTabText() const    { return getTabText (getCurrentIndex()); }
TabEvent CTabBarComponent::makeEvent (int index) { return { *this, index, getTab (index).id, tabs[(size_t) index]->button.getButtonText() }; }

void CTabBarComponent::markAsCurrent (int index)
{
    for (int i = 0; i < getNumTabs(); ++i)
        setTabOn (i, i == index);
    keepInView (index);
}

void CTabBarComponent::setCurrentIndex (int index)
{
    if (index >= 0 && index < getNumTabs())
        handleTabClick (index);
}

void CTabBarComponent::selectTabByName (const juce::String& id)
{
    if (const int index = findTab (id); index >= 0)
        markAsCurrent (index);
}

void CTabBarComponent::turnOffCurrentTab()
{
    if (const int current = getCurrentIndex(); current >= 0)
        setTabOn (current, false);
}

// Goes back to the tab that was current before. Returns false if there is none.
bool CTabBarComponent::selectPreviousTab()
{
    while (! tabHistory.isEmpty())
    {
        const int index = findTab (tabHistory[tabHistory.size() - 1]);
        tabHistory.remove (tabHistory.size() - 1);
        if (index < 0)                                   // that tab was removed meanwhile
            continue;
        markAsCurrent (index);
        tellListener (index);
        return true;
    }
    return false;
}

// Makes the clicked tab the current one. The tab that was current before is remembered, so that selectPreviousTab leads back to it.
void CTabBarComponent::handleTabClick (int index)
{
    const int former = getCurrentIndex();
    if (index == former && ! reportsClicksOnCurrentTab)
        return;
    if (index != former && former >= 0)
    {
        tabHistory.add (getTab (former).id);
        if (tabHistory.size() > longestTabHistory)
            tabHistory.remove (0);
    }
    markAsCurrent (index);
    tellListener (index);
}

void CTabBarComponent::tellListener (int index)
{
    if (listener != nullptr)
        listener->tabChanged (makeEvent (index));
}

void CTabBarComponent::toggleContent()
{
    minimizeButton->setToggleState (! minimizeButton->getToggleState(), juce::dontSendNotification);
    handleMinimizeClick();
}

void CTabBarComponent::handleMinimizeClick()
{
    if (listener != nullptr)
        listener->tabChanged ({ *this, 0, {}, "minimized" });
}

// The user has clicked a tab, or the arrow in a tab that opens a menu. If the content of the panel is hidden, it shows again for the chosen tab.
void CTabBarComponent::buttonClicked (juce::Button* button)
{
    for (size_t i = 0; i < tabs.size(); ++i)
    {
        if (button == tabs[i]->arrow.get())
            return handleArrowClick ((int) i);
        if (button == &tabs[i]->button)
        {
            const bool isContentHidden = minimizeButton->getToggleState();
            if (isContentHidden)
                toggleContent();
            return handleTabClick ((int) i);
        }
    }
}

// A click beside the tabs is told without an id and a text.
void CTabBarComponent::mouseUp (const juce::MouseEvent& event)
{
    if (listener != nullptr && event.mouseWasClicked())
        listener->tabChanged ({ *this, 0, {}, {} });
}

void CTabBarComponent::setTabText (int index, const juce::String& text)
{
    if (index < 0 || index >= getNumTabs() || text.isEmpty())
        return;
    auto& tab = *tabs[(size_t) index];
    tab.button.setButtonText (text);
    tab.measure();
    layOutTabs();
}

void CTabBarComponent::setTabTexts (const juce::StringArray& texts)
{
    for (int i = 0; i < juce::jmin (texts.size(), getNumTabs()); ++i)
        setTabText (i, texts[i]);
}

void CTabBarComponent::restoreTabTexts()
{
    for (int i = 0; i < getNumTabs(); ++i)
        setTabText (i, getTab (i).text);
}

void CTabBarComponent::renameCurrentTab (const juce::String& text) { setTabText (getCurrentIndex(), text); }

// The width of the tabs from `first` to the one before `end`, with the gaps between them.
int CTabBarComponent::getWidthOfTabs (int first, int end) const
{
    int width = 0;
    for (int i = first; i < end; ++i)
        width += tabs[(size_t) i]->width + (i > first ? getGapBefore (i) : 0);
    return width;
}

// The width that the bar has for its tabs. If not all tabs fit, the buttons that scroll them need room, too.
int CTabBarComponent::getRoomForTabs() const
{
    const int room = getWidth() - getWidthOfAddedButtons() - (minimizeButton->isVisible() ? minimizeButtonSize : 0);
    const bool doAllFit = getWidthOfTabs (0, getNumTabs()) <= room;
    return doAllFit ? room : juce::jmax (0, room - 2 * scrollButtonWidth);
}

// Scrolls the bar as little as possible until the whole tab can be seen, and places all tabs. The index may be -1, which stands for no tab.
void CTabBarComponent::keepInView (int index)
{
    const bool isBarPlaced = getWidth() > 0;
    if (index >= 0 && isBarPlaced)
    {
        const int room = getRoomForTabs();
        firstVisibleTab = juce::jmin (firstVisibleTab, index);
        while (firstVisibleTab < index && getWidthOfTabs (firstVisibleTab, index + 1) > room)
            ++firstVisibleTab;
    }
    layOutTabs();
}

void CTabBarComponent::scrollBy (int numTabs)
{
    firstVisibleTab = juce::jlimit (0, juce::jmax (0, getNumTabs() - 1), firstVisibleTab + numTabs);
    layOutTabs();
}

// Places the tabs and all buttons of the bar. If there isn't enough room for all tabs, two buttons scroll them.
void CTabBarComponent::layOutTabs()
{
    // The button that hides the content of the panel stands at the right end.
    auto area = getLocalBounds();
    if (minimizeButton->isVisible())
        minimizeButton->setBounds (area.removeFromRight (minimizeButtonSize));

    // Some kinds of bars add buttons of their own behind the tabs, which need room, too.
    auto areaOfTabs = area;
    areaOfTabs.removeFromRight (getWidthOfAddedButtons());

    const bool hasScrollButtons = getWidthOfTabs (0, getNumTabs()) > areaOfTabs.getWidth();
    scrollLeft->setVisible (hasScrollButtons);
    scrollRight->setVisible (hasScrollButtons);
    if (hasScrollButtons)
    {
        scrollRight->setBounds (areaOfTabs.removeFromRight (scrollButtonWidth));
        scrollLeft->setBounds (areaOfTabs.removeFromRight (scrollButtonWidth));
    }

    const int tabsEnd = placeTabs (areaOfTabs.getWidth());
    const int addedButtonsStart = hasScrollButtons ? scrollRight->getRight() : tabsEnd;
    placeAddedButtons ({ addedButtonsStart, 0, area.getRight() - addedButtonsStart, getHeight() });
    repaint();
}

// Shows the tabs that fit, and hides the others. Returns where the last shown tab ends.
int CTabBarComponent::placeTabs (int room)
{
    scrollBackIntoFreeRoom (room);
    scrollLeft->setEnabled (firstVisibleTab > 0);
    scrollRight->setEnabled (getWidthOfTabs (firstVisibleTab, getNumTabs()) > room);
    int tabsEnd = 0;
    for (int i = 0; i < getNumTabs(); ++i)
    {
        auto& tab = *tabs[(size_t) i];
        const bool isShown = isTabInSight (i, room);
        tab.setVisible (isShown);
        if (! isShown)
            continue;
        tabsEnd = getWidthOfTabs (firstVisibleTab, i + 1);
        tab.place (tabsEnd - tab.width, getHeight());
    }
    return tabsEnd;
}

// Shows earlier tabs again if there is room for them, besides all tabs that follow.
void CTabBarComponent::scrollBackIntoFreeRoom (int room)
{
    while (firstVisibleTab > 0 && getWidthOfTabs (firstVisibleTab - 1, getNumTabs()) <= room)
        --firstVisibleTab;
}

bool CTabBarComponent::isTabInSight (int index, int room) const
{
    return index == firstVisibleTab || (index > firstVisibleTab && getWidthOfTabs (firstVisibleTab, index + 1) <= room);
}

void CTabBarComponent::resized()
{
    minimizeButton->setVisible (listener != nullptr && listener->wantsMinimizeButton());
    keepInView (getCurrentIndex());
}

void CTabBarComponent::mouseWheelMove (const juce::MouseEvent&, const juce::MouseWheelDetails& wheel)
{
    if (scrollLeft->isVisible())
        scrollBy (wheel.deltaY > 0 ? -1 : 1);
}

void CTabBarComponent::lookAndFeelChanged()
{
    for (auto& tab : tabs)
        for (const auto& [buttonId, skinId] : getTabColours())
            tab->button.setColour (buttonId, findColour (skinId));
}

void CTabBarComponent::paint (juce::Graphics& g) { g.fillAll (findColour (skin::tabBar::background)); }

void CTabBarButtonWithPopupMenu::tellClick (const TabEvent& event, TabClickKind kind)
{
    if (listener != nullptr)
        listener->tabClicked (event, kind);
}

void CTabBarButtonWithPopupMenu::tellListener (int index)     { tellClick (makeEvent (index), TabClickKind::tab); }
void CTabBarButtonWithPopupMenu::handleArrowClick (int index) { tellClick (makeEvent (index), TabClickKind::popupArrow); }
void CTabBarButtonWithPopupMenu::handleMinimizeClick()        { tellClick ({ *this, -1, {}, "minimized" }, TabClickKind::tab); }

// Gives the tab of a renamed watch list the list's new name.
void CTabBarButtonWithPopupMenu::renameTab (const juce::String& oldText, const juce::String& newText)
{
    for (int i = 0; i < getNumTabs(); ++i)
        if (getTabText (i) == oldText)
            return setTabText (i, newText);
}

void CGroupTabBarComponent::handleTabClick (int index)
{
    markAsCurrent (index);
    tellListener (index);
}

// Turns off the other tabs of the same group. One without a group is a plain button that is never on.
void CGroupTabBarComponent::markAsCurrent (int index)
{
    const int group = getTab (index).groupId;
    if (group <= 0)
        return;
    for (int i = 0; i < getNumTabs(); ++i)
        if (getTab (i).groupId == group)
            setTabOn (i, i == index);
}

int CGroupTabBarComponent::getGapBefore (int index) const { return index > 0 && getTab (index).groupId != getTab (index - 1).groupId ? 12 : 0; }

// Draws a line in the gap between two groups.
void CGroupTabBarComponent::paint (juce::Graphics& g)
{
    CTabBarComponent::paint (g);
    g.setColour (findColour (skin::tabBar::text).withMultipliedAlpha (0.4f));
    for (int i = 1; i < getNumTabs(); ++i)
    {
        constexpr int inset = 4;
        const int x = getTabBounds (i).getX(), gap = getGapBefore (i);
        const bool isHiddenOrLeftmost = x <= 0;
        if (gap > 0 && ! isHiddenOrLeftmost)
            g.fillRect (x - gap / 2, inset, 1, getHeight() - 2 * inset);
    }
}

void CTabBarWithBorderLine::paint (juce::Graphics& g) { g.fillAll (findColour (skin::tabBar::tab)); }

void CTabBarWithBorderLine::paintOverChildren (juce::Graphics& g)
{
    g.setColour (findColour (skin::window::pageGaps));
    g.fillRect (getLocalBounds().removeFromBottom (1));
}

std::unique_ptr<CTabBarWithBorderLine> makeTabBarWithBorderLine (TabBarListener* listener)
{
    auto bar = std::make_unique<CTabBarWithBorderLine> (listener);
    bar->setWantsKeyboardFocus (false);
    return bar;
}
