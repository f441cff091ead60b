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
constexpr int historyLength = 10;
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

    void drawText (juce::Graphics& g, bool over, bool down) override
    {
        g.setOpacity (1.0f);
        g.drawImageAt (icon, margin, (getHeight() - icon.getHeight()) / 2);
        g.drawImageAt (badge, getWidth() - margin - badge.getWidth(), (getHeight() - badge.getHeight()) / 2);
        juce::Graphics::ScopedSaveState state (g);
        g.addTransform (juce::AffineTransform::translation ((float) (getIconWidth() - getBadgeWidth()) * 0.5f, 0.0f));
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

    void measure()
    {
        width = getTextWidth (makeYaHeiFont (fontHeight, juce::Font::bold), button.getButtonText()) + 2 * margin
              + button.getIconWidth() + button.getBadgeWidth() + (arrow != nullptr ? popupArrowWidth : 0);
    }

    void setOn (bool on, bool bold)
    {
        button.setToggleState (on, juce::dontSendNotification);
        button.setFont (makeYaHeiFont (fontHeight, bold ? juce::Font::bold : juce::Font::plain));
    }
};

// A chevron. Direction in turns: 0 right, 0.25 down.
class CTabBarComponent::SmallButton : public juce::Button
{
public:
    explicit SmallButton (float pointsTo) : juce::Button ({}), direction (pointsTo) { setWantsKeyboardFocus (false); }

    void paintButton (juce::Graphics& g, bool over, bool) override
    {
        g.fillAll (findColour (skin::tabBar::background));
        juce::Path path;
        path.startNewSubPath (-2.5f, -4.0f);
        path.lineTo (1.5f, 0.0f);
        path.lineTo (-2.5f, 4.0f);

        // Turned over while on.
        const float turns = direction + (getToggleState() ? 0.5f : 0.0f);
        const auto centre = getLocalBounds().toFloat().getCentre();
        g.setColour (findColour (over && isEnabled() ? skin::tabBar::textOver : skin::tabBar::text).withMultipliedAlpha (isEnabled() ? 1.0f : 0.4f));
        g.strokePath (path, juce::PathStrokeType (1.5f),
                      juce::AffineTransform::rotation (turns * juce::MathConstants<float>::twoPi).translated (centre));
    }

private:
    float direction;
};

//==============================================================================
CTabBarComponent::CTabBarComponent (TabBarListener* newListener)
    : listener (newListener), scrollLeft (std::make_unique<SmallButton> (0.5f)), scrollRight (std::make_unique<SmallButton> (0.0f)),
      minimizeButton (std::make_unique<DoubleClickCountsOnce<SmallButton>> (0.25f))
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

void CTabBarComponent::append (const TabItem& item)
{
    auto& tab = *tabs.emplace_back (std::make_unique<Tab> (item));
    tab.button.setComponentID (item.id);
    tab.button.setWantsKeyboardFocus (false);
    tab.button.addListener (this);
    tab.setOn (false, false);
    for (const auto& [buttonId, skinId] : getTabColours())
        tab.button.setColour (buttonId, findColour (skinId));
    addAndMakeVisible (tab.button, 0);                   // below the buttons at the right end
    if (tab.arrow != nullptr)
    {
        tab.arrow->setWantsKeyboardFocus (false);
        tab.arrow->addListener (this);
        addAndMakeVisible (*tab.arrow, 0);
    }
}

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
    fill (items);

    const int current = findTab (description.getProperty ("current", {}).toString());
    if (! tabs.empty())
        markAsCurrent (juce::jmax (0, current));
    resized();
}

void CTabBarComponent::fill (const std::vector<TabItem>& items)
{
    tabs.clear();
    history.clear();
    firstShown = 0;
    for (const auto& item : items)
        append (item);
}

void CTabBarComponent::replaceTabs (const std::vector<TabItem>& items)
{
    fill (items);
    resized();
}

std::vector<CTabBarComponent::ColourMapping> CTabBarComponent::getTabColours() const
{
    return { { skin::button::fill, skin::tabBar::tab },
             { skin::button::fillOver, skin::tabBar::tabOver },
             { skin::button::fillOn, skin::tabBar::tabOn },
             { skin::button::text, skin::tabBar::text },
             { skin::button::textOver, skin::tabBar::textOver },
             { skin::button::textOn, skin::tabBar::textOn } };
}

int CTabBarComponent::setTabs (const std::vector<TabItem>& items)
{
    fill (items);
    const auto usable = std::find_if (items.begin(), items.end(), [] (const auto& item)
                                      { return Function_Mgr::getInstance()->checkPermission (item.id) == FunctionRight::usable; });
    const int current = usable != items.end() ? (int) (usable - items.begin()) : 0;
    if (! tabs.empty())
        markAsCurrent (current);
    resized();
    return current;
}

bool CTabBarComponent::addTab (const TabItem& item)
{
    const bool known = std::any_of (tabs.begin(), tabs.end(), [&item] (const auto& tab)
                                    { return tab->button.getButtonText() == item.text || (item.id.isNotEmpty() && tab->item.id == item.id); });
    if (item.text.isEmpty() || known)
        return false;
    append (item);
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

bool CTabBarComponent::selectPreviousTab()
{
    while (! history.isEmpty())
    {
        const int index = findTab (history[history.size() - 1]);
        history.remove (history.size() - 1);
        if (index < 0)                                   // that tab was removed meanwhile
            continue;
        markAsCurrent (index);
        tellListener (index);
        return true;
    }
    return false;
}

void CTabBarComponent::handleTabClick (int index)
{
    const int former = getCurrentIndex();
    if (index == former && ! reportsClicksOnCurrentTab)
        return;

    if (index != former && former >= 0)
    {
        history.add (getTab (former).id);
        history.removeRange (0, history.size() - historyLength);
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

void CTabBarComponent::buttonClicked (juce::Button* button)
{
    for (size_t i = 0; i < tabs.size(); ++i)
    {
        if (button == &tabs[i]->button)
        {
            if (minimizeButton->getToggleState())
                minimizeButton->onClick();               // the user wants to see what he chose
            return handleTabClick ((int) i);
        }
        if (button == tabs[i]->arrow.get())
            return handleArrowClick ((int) i);
    }
}

void CTabBarComponent::mouseUp (const juce::MouseEvent& event)
{
    if (listener != nullptr && event.mouseWasClicked())
        listener->tabChanged ({ *this, 0, {}, {} });         // beside the tabs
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

int CTabBarComponent::getWidthOfTabs (int from, int to) const
{
    int width = 0;
    for (int i = from; i < to; ++i)
        width += tabs[(size_t) i]->width + (i > from ? getGapBefore (i) : 0);
    return width;
}

int CTabBarComponent::getRoom() const
{
    const int room = getWidth() - getExtraWidth() - (minimizeButton->isVisible() ? minimizeButtonSize : 0);
    return getWidthOfTabs (0, getNumTabs()) > room ? juce::jmax (0, room - 2 * scrollButtonWidth) : room;
}

void CTabBarComponent::keepInView (int index)
{
    const int room = getRoom();
    if (index >= 0 && getWidth() > 0)                    // else the bar has no size yet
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

void CTabBarComponent::layOutTabs()
{
    auto area = getLocalBounds();
    if (minimizeButton->isVisible())
        minimizeButton->setBounds (area.removeFromRight (minimizeButtonSize));
    const int end = area.getRight();
    area.removeFromRight (getExtraWidth());

    const bool tooLong = getWidthOfTabs (0, getNumTabs()) > area.getWidth();
    scrollLeft->setVisible (tooLong);
    scrollRight->setVisible (tooLong);
    if (tooLong)
    {
        scrollRight->setBounds (area.removeFromRight (scrollButtonWidth));
        scrollLeft->setBounds (area.removeFromRight (scrollButtonWidth));
        while (firstShown > 0 && getWidthOfTabs (firstShown - 1, getNumTabs()) <= area.getWidth())
            --firstShown;                                // no empty room behind the last tab
        scrollLeft->setEnabled (firstShown > 0);
        scrollRight->setEnabled (getWidthOfTabs (firstShown, getNumTabs()) > area.getWidth());
    }
    else
        firstShown = 0;

    int x = 0;
    for (int i = 0; i < getNumTabs(); ++i)
    {
        auto& tab = *tabs[(size_t) i];
        const int gap = i > firstShown ? getGapBefore (i) : 0;
        const bool shown = i == firstShown || (i > firstShown && x + gap + tab.width <= area.getRight());
        tab.button.setVisible (shown);
        if (tab.arrow != nullptr)
            tab.arrow->setVisible (shown);
        if (! shown)
        {
            if (i > firstShown)
                x = area.getRight();                     // none after the first that doesn't fit
            continue;
        }

        x += gap;
        juce::Rectangle<int> place (x, -overhang, tab.width, getHeight() + 2 * overhang);
        if (tab.arrow != nullptr)
            tab.arrow->setBounds (place.removeFromRight (popupArrowWidth).withSizeKeepingCentre (popupArrowWidth, getHeight()));
        tab.button.setBounds (place);
        x += tab.width;
    }
    x = tooLong ? scrollRight->getRight() : x;
    placeExtras ({ x, 0, end - x, getHeight() });
    repaint();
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

void CGroupTabBarComponent::markAsCurrent (int index)
{
    const int group = getTab (index).groupId;
    if (group <= 0)                                      // a plain button
        return;
    for (int i = 0; i < getNumTabs(); ++i)
        if (getTab (i).groupId == group)
            setTabOn (i, i == index);
}

int CGroupTabBarComponent::getGapBefore (int index) const
{
    return index > 0 && getTab (index).groupId != getTab (index - 1).groupId ? 12 : 0;
}

void CGroupTabBarComponent::paint (juce::Graphics& g)
{
    CTabBarComponent::paint (g);
    g.setColour (findColour (skin::tabBar::text).withMultipliedAlpha (0.4f));
    for (int i = 1; i < getNumTabs(); ++i)
        if (const int x = getTabBounds (i).getX(), gap = getGapBefore (i); gap > 0 && x > 0)     // 0: the first on show, or scrolled away
            g.fillRect (x - gap / 2, 4, 1, getHeight() - 8);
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
