#include "K_Chart/pane/FlagBadges.h"

#include "widgets/Callback.h"
#include "widgets/Fonts.h"

namespace
{
constexpr int gap = 5, smallest = 16, largest = 26;
constexpr int openingTime = 300;                         // milliseconds
constexpr float lineWidth = 1.5f;

struct SymbolFlag { int bit; const char* text; juce::uint32 colour; };
constexpr SymbolFlag symbolFlags[] {
    { 0x001, "公", 0xfffca64f }, { 0x002, "私", 0xff0064ff }, { 0x004, "外", 0xffff35ff }, { 0x008, "社", 0xfffffe00 }, { 0x010, "保", 0xff6cb7fc },
    { 0x020, "北", 0xffcc6699 }, { 0x040, "龙", 0xffcc99ff }, { 0x080, "主", 0xffff8000 }, { 0x100, "高", 0xffff0000 }, { 0x200, "融", 0xffff5264 } };

void drawBadge (juce::Graphics& g, const SymbolItem& badge)
{
    g.setColour (badge.colour);
    g.setFont (makeYaHeiFont (badge.area.getWidth()));
    drawText (g, badge.text, badge.area, juce::Justification::centred, true);
    g.drawEllipse (badge.area.reduced (lineWidth * 0.5f), lineWidth);
}

// A small angle on top of a badge tells that there are more badges for this bar.
void drawCaret (juce::Graphics& g, juce::Rectangle<float> badge)
{
    juce::Path caret;
    caret.startNewSubPath (badge.getX() + 1.0f, badge.getY());
    caret.lineTo (badge.getCentreX(), badge.getY() - badge.getHeight() * 0.25f);
    caret.lineTo (badge.getRight() - 1.0f, badge.getY());
    g.strokePath (caret, juce::PathStrokeType (lineWidth));
}
}

// Shows a column of badges, given from the bottom up. Their places on the chart become places within this pop-up.
void CSymbolComponent::setItems (const std::vector<SymbolItem>& newItems)
{
    items = newItems;
    const float topOfColumn = items.empty() ? 0.0f : items.back().area.getY();
    for (auto& item : items)
        item.area.setPosition (1.0f, item.area.getY() - topOfColumn + 1.0f);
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

// Makes a column of badges over each bar, one for each flag that is set.
void CUniverseSymbol::setSymbols (int barStep, const std::map<float, int>& flagsOfBars)
{
    badgeSize = juce::jlimit (smallest, largest, barStep);
    columns.clear();
    for (const auto& [centreOfBar, flagsOfBar] : flagsOfBars)
    {
        std::vector<SymbolItem> column;
        for (const auto& symbol : symbolFlags)
            if ((flagsOfBar & symbol.bit) != 0)
                column.push_back ({ juce::String::fromUTF8 (symbol.text), juce::Colour (symbol.colour), {} });
        const int left = (int) (centreOfBar - (float) badgeSize * 0.5f);
        if (! column.empty())
            columns[left] = std::move (column);
    }
    layoutColumns();
    repaint();
}

// The badges of each bar stand one above the other, from the lower edge up. If the open column is gone, its pop-up closes.
void CUniverseSymbol::layoutColumns()
{
    for (auto& [left, column] : columns)
    {
        float bottom = (float) getHeight() - 1.0f;
        for (auto& badge : column)
        {
            badge.area = { (float) left, bottom - (float) badgeSize, (float) badgeSize, (float) badgeSize };
            bottom -= (float) (badgeSize + gap);
        }
    }
    if (columns.find (getOpenColumn()) == columns.end())
        hidePopup();
}

void CUniverseSymbol::hidePopup()
{
    if (! popup.isVisible())
        return;
    animator.cancelAnimation (&popup, false);
    popup.setVisible (false);
    repaint();
}

// Shows all badges of a bar in a pop-up, which rises to their place from below.
void CUniverseSymbol::openPopup (const std::vector<SymbolItem>& column)
{
    popup.setItems (column);
    const auto place = column.back().area.getUnion (column.front().area).expanded (1.0f).toNearestInt();       // from the highest badge to the lowest
    popup.setBounds (place.translated (0, place.getHeight()));
    popup.setVisible (true);
    animator.animateComponent (&popup, place, 1.0f, openingTime, false, 0.0, 0.0);
    repaint();
}

// Over the lowest badge of a bar, a pop-up with all of its badges opens. The pop-up closes when the mouse leaves it.
void CUniverseSymbol::mouseAt (juce::Point<float> position)
{
    if (popup.isVisible())
    {
        const auto placeOfPopup = animator.getComponentDestination (&popup).toFloat();     // the pop-up may still be rising to this place
        if (placeOfPopup.contains (position))
            return;
        hidePopup();
    }
    for (const auto& [left, column] : columns)
        if (column.size() > 1 && column.front().area.contains (position))
            return openPopup (column);
}

void CUniverseSymbol::mouseMove (const juce::MouseEvent& event)  { mouseAt (event.getEventRelativeTo (this).position); }
void CUniverseSymbol::mouseExit (const juce::MouseEvent& event)  { mouseAt (event.getEventRelativeTo (this).position); }
void CUniverseSymbol::resized()                                  { layoutColumns(); }

// Only the lowest badge of each bar shows. The others are in the pop-up.
void CUniverseSymbol::paint (juce::Graphics& g)
{
    for (const auto& [left, column] : columns)
    {
        const bool isOpen = popup.isVisible() && getOpenColumn() == left;
        drawBadge (g, column.front());
        if (column.size() > 1 && ! isOpen)
            drawCaret (g, column.front().area);
    }
}
