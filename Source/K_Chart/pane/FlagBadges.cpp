#include "K_Chart/pane/FlagBadges.h"

#include <ranges>

#include "widgets/Callback.h"
#include "widgets/Fonts.h"

namespace
{
constexpr int gap = 5, smallestBadge = 16, largestBadge = 26;
constexpr int openingTime = 300;                         // milliseconds
constexpr float lineWidth = 1.5f;

struct SymbolFlag { int bit; const char* text; juce::uint32 colour; };           // a kind of buyer
constexpr SymbolFlag symbolFlags[] {
    { 0x001, "公", 0xfffca64f }, { 0x002, "私", 0xff0064ff }, { 0x004, "外", 0xffff35ff }, { 0x008, "社", 0xfffffe00 }, { 0x010, "保", 0xff6cb7fc },
    { 0x020, "北", 0xffcc6699 }, { 0x040, "龙", 0xffcc99ff }, { 0x080, "主", 0xffff8000 }, { 0x100, "高", 0xffff0000 }, { 0x200, "融", 0xffff5264 } };

// Makes the badges of a bar, one for each kind of buyer that it had. They have no places yet.
std::vector<SymbolItem> makeBadges (int kindsOfBuyers)
{
    std::vector<SymbolItem> badges;
    for (const auto& [bit, text, colour] : symbolFlags)
        if ((kindsOfBuyers & bit) != 0)
            badges.push_back ({ juce::String::fromUTF8 (text), juce::Colour (colour), {} });
    return badges;
}

void drawBadge (juce::Graphics& g, const SymbolItem& badge)
{
    g.setColour (badge.colour);
    g.setFont (makeYaHeiFont (badge.area.getWidth()));
    drawText (g, badge.text, badge.area, juce::Justification::centred, true);
    g.drawEllipse (badge.area.reduced (lineWidth * 0.5f), lineWidth);
}

// Draws a small angle on top of a badge, which tells that the bar has more badges.
void drawCaret (juce::Graphics& g, juce::Rectangle<float> badge)
{
    juce::Path caret;
    caret.startNewSubPath (badge.getX() + 1.0f, badge.getY());
    caret.lineTo (badge.getCentreX(), badge.getY() - badge.getHeight() * 0.25f);
    caret.lineTo (badge.getRight() - 1.0f, badge.getY());
    g.strokePath (caret, juce::PathStrokeType (lineWidth));
}
}

// Shows badges in a pop-up, at the same places as on the chart.
void CSymbolComponent::setItems (const std::vector<SymbolItem>& badges, juce::Point<float> cornerOfPopup)
{
    items = badges;
    for (auto& badge : items)
        badge.area.setPosition (badge.area.getPosition() - cornerOfPopup);
    repaint();
}

void CSymbolComponent::paint (juce::Graphics& g)
{
    for (const auto& item : items)
        drawBadge (g, item);
}

void CSymbolComponent::mouseExit (const juce::MouseEvent&) { runCallback (onMouseExited); }

CUniverseSymbol::CUniverseSymbol()
{
    setInterceptsMouseClicks (false, true);
    popup.onMouseExited = [this] { hidePopup(); };
    addChildComponent (popup);
}

// On some days, special buyers such as funds have bought a share. Badges over the bar of that day in the chart tell
// this, one for each kind of buyer. buyersByX has the kinds as bits, by the x of the middle of the bar.
void CUniverseSymbol::setSymbols (int distanceOfBars, const std::map<float, int>& buyersByX)
{
    // A badge is as wide as the bars stand apart in pixels, within limits.
    badgeSize = juce::jlimit (smallestBadge, largestBadge, distanceOfBars);

    // The badges of a bar form a column, which is found by its left edge.
    columns.clear();
    for (const auto& [centreOfBar, kindsOfBuyers] : buyersByX)
    {
        auto badges = makeBadges (kindsOfBuyers);
        const int left = (int) (centreOfBar - (float) badgeSize * 0.5f);
        if (! badges.empty())
            columns[left] = std::move (badges);
    }
    layoutColumns();
    repaint();
}

// The badges of each bar stand one above the other, from the lower edge up. The pop-up of a bar that is gone closes.
void CUniverseSymbol::layoutColumns()
{
    const auto size = (float) badgeSize;
    for (auto& [left, column] : columns)
    {
        float top = (float) getHeight() - 1.0f - size;
        for (auto& badge : column)
        {
            badge.area = { (float) left, top, size, size };
            top -= size + (float) gap;
        }
    }
    if (! columns.contains (getOpenColumn()))
        hidePopup();
}

void CUniverseSymbol::hidePopup()
{
    animator.cancelAnimation (&popup, false);
    popup.setVisible (false);
    repaint();
}

// Badges tell which kinds of investors bought a share on a day. The chart shows one badge for each day, with a small
// angle (^) if the day has more. When the mouse is on the badge, this opens a pop-up with all badges of the day.
void CUniverseSymbol::openPopup (const std::vector<SymbolItem>& column)
{
    const auto &lowestBadge = column.front().area, &highestBadge = column.back().area;
    const auto area = highestBadge.getUnion (lowestBadge).expanded (CSymbolComponent::margin);
    popup.setItems (column, area.getPosition());

    // The pop-up starts below its place, and rises to it.
    const auto place = area.toNearestInt();
    popup.setBounds (place.translated (0, place.getHeight()));
    popup.setVisible (true);
    animator.animateComponent (&popup, place, /*alpha*/ 1.0f, openingTime, /*usesProxy*/ false, /*startSpeed*/ 0.0, /*endSpeed*/ 0.0);

    // Paint the badge in the chart again, without the angle. The angle is left out while the pop-up is open.
    repaint();
}

// An open pop-up closes when the mouse leaves its place. When the mouse is on the lowest badge of a bar, a pop-up with all badges of the bar opens.
void CUniverseSymbol::mouseAt (juce::Point<float> position)
{
    const auto placeOfPopup = animator.getComponentDestination (&popup).toFloat();
    if (popup.isVisible() && placeOfPopup.contains (position))
        return;
    if (popup.isVisible())
        hidePopup();
    for (const auto& column : std::views::values (columns))
    {
        const auto& lowestBadge = column.front();
        if (column.size() > 1 && lowestBadge.area.contains (position))
            return openPopup (column);
    }
}

void CUniverseSymbol::mouseMove (const juce::MouseEvent& event)  { mouseAt (event.getEventRelativeTo (this).position); }
void CUniverseSymbol::mouseExit (const juce::MouseEvent& event)  { mouseAt (event.getEventRelativeTo (this).position); }
void CUniverseSymbol::resized()                                  { layoutColumns(); }

// Of each bar, only the lowest badge shows. A caret tells that a pop-up has more, unless the pop-up is open.
void CUniverseSymbol::paint (juce::Graphics& g)
{
    for (const auto& [left, column] : columns)
    {
        const auto& lowestBadge = column.front();
        drawBadge (g, lowestBadge);
        const bool isOpen = popup.isVisible() && getOpenColumn() == left;
        if (column.size() > 1 && ! isOpen)
            drawCaret (g, lowestBadge.area);
    }
}
