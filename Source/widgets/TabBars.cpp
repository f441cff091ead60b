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
constexpr int mostFormerTabs = 10;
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

    // Between the icon at the left and the badge at the right, the caption stands in the middle.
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

    explicit Tab (const TabItem& newItem) : item (newItem), button (newItem)
    {
        if (item.menu)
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

    // The arrow that opens a menu has the right end of the tab.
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

// A thin arrow that points to the other side while the button is on.
class CTabBarComponent::SmallButton : public juce::Button
{
public:
    explicit SmallButton (ArrowDirection pointsTo) : juce::Button ({}), direction (pointsTo) { setWantsKeyboardFocus (false); }

    void paintButton (juce::Graphics& g, bool over, bool) override
    {
        g.fillAll (findColour (skin::tabBar::background));
        juce::Path pointsRight;
        pointsRight.startNewSubPath (-2.5f, -4.0f);
        pointsRight.lineTo (1.5f, 0.0f);
        pointsRight.lineTo (-2.5f, 4.0f);

        const float turns = (float) direction * 0.25f + (getToggleState() ? 0.5f : 0.0f);        // each direction is a quarter turn further
        const auto centre = getLocalBounds().toFloat().getCentre();
        g.setColour (findColour (over && isEnabled() ? skin::tabBar::textHover : skin::tabBar::text).withMultipliedAlpha (isEnabled() ? 1.0f : 0.4f));
        g.strokePath (pointsRight, juce::PathStrokeType (1.5f),
                      juce::AffineTransform::rotation (turns * juce::MathConstants<float>::twoPi).translated (centre));
    }

private:
    ArrowDirection direction;
};

//==============================================================================
// The buttons at the right end scroll the tabs, and hide the panel's content or show it again. On the latter, the second click of a double click
// would undo the first.
CTabBarComponent::CTabBarComponent (TabBarListener* newListener)
    : listener (newListener), scrollLeft (std::make_unique<SmallButton> (ArrowDirection::left)),
      scrollRight (std::make_unique<SmallButton> (ArrowDirection::right)),
      minimizeButton (std::make_unique<DoubleClickCountsOnce<SmallButton>> (ArrowDirection::down))
{
    scrollLeft->onClick = [this] { scrollBy (-1); };
    scrollRight->onClick = [this] { scrollBy (1); };
    minimizeButton->onClick = [this]
    {
        minimizeButton->setToggleState (! minimizeButton->getToggleState(), juce::dontSendNotification);
        handleMinimizeClick();
    };
    for (auto* button : { scrollLeft.get(), scrollRight.get(), minimizeButton.get() })
        addChildComponent (button);
}

CTabBarComponent::~CTabBarComponent() = default;

void CTabBarComponent::setListener (TabBarListener* newListener)
{
    listener = newListener;
    resized();
}

//==============================================================================
// The tabs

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
    position = description.getProperty ("position", position);
    reportsClicksOnCurrentTab = description.getProperty ("reclick", reportsClicksOnCurrentTab);
    minimizeButton->setToggleState (description.getProperty ("minimized", false), juce::dontSendNotification);

    std::vector<TabItem> items;
    if (const auto* list = description.getProperty ("item", {}).getArray())
        for (const auto& item : *list)
            items.push_back ({ .id = item["id"].toString(), .text = item["text"].toString(), .icon = item["icon"].toString(),
                               .groupId = item["groupid"], .menu = item["menu"] });
    recreateTabs (items);

    const int current = findTab (description.getProperty ("current", {}).toString());
    if (! tabs.empty())
        markAsCurrent (juce::jmax (0, current));
    resized();
}

void CTabBarComponent::recreateTabs (const std::vector<TabItem>& items)
{
    tabs.clear();
    formerTabIds.clear();
    firstShown = 0;
    for (const auto& item : items)
        appendTab (item);
}

void CTabBarComponent::replaceTabs (const std::vector<TabItem>& items)
{
    recreateTabs (items);
    resized();
}

// The colours of a tab's button in each state, and where the skin has them.
std::vector<CTabBarComponent::ColourMapping> CTabBarComponent::getTabColours() const
{
    return { { skin::button::fill, skin::tabBar::tab },
             { skin::button::fillHover, skin::tabBar::tabHover },
             { skin::button::fillOn, skin::tabBar::tabOn },
             { skin::button::text, skin::tabBar::text },
             { skin::button::textHover, skin::tabBar::textHover },
             { skin::button::textOn, skin::tabBar::textOn } };
}

// Replaces all tabs. The first one that the user may use becomes the current one; gives its index.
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

// False: the tab has no caption, or one with the same caption or id is there already.
bool CTabBarComponent::addTab (const TabItem& item)
{
    const bool isThere = std::any_of (tabs.begin(), tabs.end(), [&item] (const auto& tab)
                                      { return tab->button.getButtonText() == item.text || (item.id.isNotEmpty() && tab->item.id == item.id); });
    if (item.text.isEmpty() || isThere)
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

int CTabBarComponent::getNumTabs() const
{
    return (int) tabs.size();
}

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

//==============================================================================
// The current tab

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

TabEvent CTabBarComponent::makeEvent (int index)
{
    return { *this, index, getTab (index).id, tabs[(size_t) index]->button.getButtonText() };
}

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

// Goes back to the tab that was current before, as Escape does on many pages. False: there is none.
bool CTabBarComponent::selectPreviousTab()
{
    while (! formerTabIds.isEmpty())
    {
        const int index = findTab (formerTabIds[formerTabIds.size() - 1]);
        formerTabIds.remove (formerTabIds.size() - 1);
        if (index < 0)                                   // that tab was removed meanwhile
            continue;
        markAsCurrent (index);
        tellListener (index);
        return true;
    }
    return false;
}

// The tabs that were current before are remembered: selectPreviousTab leads back to them.
void CTabBarComponent::handleTabClick (int index)
{
    const int former = getCurrentIndex();
    if (index == former && ! reportsClicksOnCurrentTab)
        return;

    if (index != former && former >= 0)
    {
        formerTabIds.add (getTab (former).id);
        formerTabIds.removeRange (0, formerTabIds.size() - mostFormerTabs);
    }
    markAsCurrent (index);
    tellListener (index);
}

void CTabBarComponent::tellListener (int index)
{
    if (listener != nullptr)
        listener->tabChanged (makeEvent (index));
}

void CTabBarComponent::handleMinimizeClick()
{
    if (listener != nullptr)
        listener->tabChanged ({ *this, 0, {}, "minimized" });
}

// A tab was clicked, or the arrow in it that opens a menu.
void CTabBarComponent::buttonClicked (juce::Button* button)
{
    for (size_t i = 0; i < tabs.size(); ++i)
    {
        if (button == &tabs[i]->button)
        {
            const bool isContentHidden = minimizeButton->getToggleState();
            if (isContentHidden)
                minimizeButton->onClick();               // shows it: the user wants to see what he chose
            return handleTabClick ((int) i);
        }
        if (button == tabs[i]->arrow.get())
            return handleArrowClick ((int) i);
    }
}

// A click beside the tabs is told without an id and a text.
void CTabBarComponent::mouseUp (const juce::MouseEvent& event)
{
    if (listener != nullptr && event.mouseWasClicked())
        listener->tabChanged ({ *this, 0, {}, {} });
}

//==============================================================================
// Captions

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

void CTabBarComponent::renameCurrentTab (const juce::String& text)
{
    setTabText (getCurrentIndex(), text);
}

//==============================================================================
// Layout

// The width of the tabs from one to the other, without the latter, and with the gaps between them.
int CTabBarComponent::getWidthOfTabs (int from, int to) const
{
    int width = 0;
    for (int i = from; i < to; ++i)
        width += tabs[(size_t) i]->width + (i > from ? getGapBefore (i) : 0);
    return width;
}

// The width that tabs can have on the bar. If not all of them fit, the buttons that scroll them need room, too.
int CTabBarComponent::getRoomForTabs() const
{
    const int room = getWidth() - getExtraWidth() - (minimizeButton->isVisible() ? minimizeButtonSize : 0);
    const bool fits = getWidthOfTabs (0, getNumTabs()) <= room;
    return fits ? room : juce::jmax (0, room - 2 * scrollButtonWidth);
}

// Scrolls the bar, as little as possible, until this tab can be seen.
void CTabBarComponent::keepInView (int index)
{
    const int room = getRoomForTabs();
    const bool hasSize = getWidth() > 0;
    if (index >= 0 && hasSize)
    {
        firstShown = juce::jmin (firstShown, index);
        while (firstShown < index && getWidthOfTabs (firstShown, index + 1) > room)
            ++firstShown;
    }
    layOutTabs();
}

void CTabBarComponent::scrollBy (int numTabs)
{
    firstShown = juce::jlimit (0, juce::jmax (0, getNumTabs() - 1), firstShown + numTabs);
    layOutTabs();
}

// From left to right: the tabs, the buttons that scroll them if they are too long, what a derived bar adds, and the button that hides the content.
void CTabBarComponent::layOutTabs()
{
    auto area = getLocalBounds();
    if (minimizeButton->isVisible())
        minimizeButton->setBounds (area.removeFromRight (minimizeButtonSize));
    const int extrasEnd = area.getRight();
    area.removeFromRight (getExtraWidth());

    const bool isTooLong = getWidthOfTabs (0, getNumTabs()) > area.getWidth();
    scrollLeft->setVisible (isTooLong);
    scrollRight->setVisible (isTooLong);
    if (isTooLong)
        placeScrollButtons (area);
    else
        firstShown = 0;

    const int tabsEnd = placeTabs (area.getRight());
    const int extrasStart = isTooLong ? scrollRight->getRight() : tabsEnd;
    placeExtras ({ extrasStart, 0, extrasEnd - extrasStart, getHeight() });
    repaint();
}

// Takes the room of the buttons from the area of the tabs. If the last tab can be seen, the bar is scrolled back as far as it stays in sight.
void CTabBarComponent::placeScrollButtons (juce::Rectangle<int>& area)
{
    scrollRight->setBounds (area.removeFromRight (scrollButtonWidth));
    scrollLeft->setBounds (area.removeFromRight (scrollButtonWidth));
    while (firstShown > 0 && getWidthOfTabs (firstShown - 1, getNumTabs()) <= area.getWidth())
        --firstShown;
    scrollLeft->setEnabled (firstShown > 0);
    scrollRight->setEnabled (getWidthOfTabs (firstShown, getNumTabs()) > area.getWidth());
}

// Places the tabs side by side, from the one to which the bar is scrolled to the last one that fits. The others are hidden. Gives where the tabs end.
int CTabBarComponent::placeTabs (int rightEnd)
{
    int x = 0;
    bool isFull = false;
    for (int i = 0; i < getNumTabs(); ++i)
    {
        auto& tab = *tabs[(size_t) i];
        const int gap = i > firstShown ? getGapBefore (i) : 0;
        if (i > firstShown && x + gap + tab.width > rightEnd)
            isFull = true;                               // none after the first that doesn't fit
        const bool isShown = i >= firstShown && ! isFull;
        tab.setVisible (isShown);
        if (! isShown)
            continue;
        tab.place (x + gap, getHeight());
        x += gap + tab.width;
    }
    return x;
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

void CTabBarComponent::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::tabBar::background));
}

//==============================================================================
void CTabBarButtonWithPopupMenu::tellListener (int index)
{
    if (listener != nullptr)
        listener->tabClicked (makeEvent (index), TabClickKind::tab);
}

void CTabBarButtonWithPopupMenu::handleArrowClick (int index)
{
    if (listener != nullptr)
        listener->tabClicked (makeEvent (index), TabClickKind::popupArrow);
}

void CTabBarButtonWithPopupMenu::handleMinimizeClick()
{
    if (listener != nullptr)
        listener->tabClicked ({ *this, -1, {}, "minimized" }, TabClickKind::tab);
}

// After a watch list got another name.
void CTabBarButtonWithPopupMenu::renameTab (const juce::String& oldText, const juce::String& newText)
{
    for (int i = 0; i < getNumTabs(); ++i)
        if (getTabText (i) == oldText)
            return setTabText (i, newText);
}

//==============================================================================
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

int CGroupTabBarComponent::getGapBefore (int index) const
{
    return index > 0 && getTab (index).groupId != getTab (index - 1).groupId ? 12 : 0;
}

// Draws a line in the gap between two groups.
void CGroupTabBarComponent::paint (juce::Graphics& g)
{
    CTabBarComponent::paint (g);
    g.setColour (findColour (skin::tabBar::text).withMultipliedAlpha (0.4f));
    for (int i = 1; i < getNumTabs(); ++i)
    {
        const int x = getTabBounds (i).getX(), gap = getGapBefore (i);
        const bool isFirstOrHidden = x == 0;
        if (gap > 0 && ! isFirstOrHidden)
            g.fillRect (x - gap / 2, 4, 1, getHeight() - 8);
    }
}

//==============================================================================
void CTabBarWithBorderLine::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::tabBar::tab));
}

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
