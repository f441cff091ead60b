#include "K_Chart/pane/FlagBadges.h"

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

void drawCaret (juce::Graphics& g, juce::Rectangle<float> badge)
{
    juce::Path caret;
    caret.startNewSubPath (badge.getX() + 1.0f, badge.getY());
    caret.lineTo (badge.getCentreX(), badge.getY() - badge.getHeight() * 0.25f);
    caret.lineTo (badge.getRight() - 1.0f, badge.getY());
    g.strokePath (caret, juce::PathStrokeType (lineWidth));
}
}

//======================================================================================================================
void CSymbolComponent::setItems (const std::vector<SymbolItem>& newItems)
{
    items = newItems;
    const float top = items.empty() ? 0.0f : items.back().area.getY();
    for (auto& item : items)
        item.area.setPosition (1.0f, item.area.getY() - top + 1.0f);
    repaint();
}

void CSymbolComponent::paint (juce::Graphics& g)
{
    for (const auto& item : items)
        drawBadge (g, item);
}

void CSymbolComponent::mouseExit (const juce::MouseEvent&)
{
    if (onMouseLeft != nullptr)
        onMouseLeft();
}

//======================================================================================================================
CUniverseSymbol::CUniverseSymbol()
{
    setInterceptsMouseClicks (false, true);
    popup.onMouseLeft = [this] { hidePopup(); };
    addChildComponent (popup);
}

void CUniverseSymbol::setSymbols (int barStep, const std::map<float, int>& masks)
{
    size = juce::jlimit (smallest, largest, barStep);
    columns.clear();
    for (const auto& [centre, mask] : masks)
    {
        std::vector<SymbolItem> column;
        for (const auto& flag : symbolFlags)
            if ((mask & flag.bit) != 0)
                column.push_back ({ juce::String::fromUTF8 (flag.text), juce::Colour (flag.colour), {} });
        if (! column.empty())
            columns[(int) (centre - (float) size * 0.5f)] = std::move (column);
    }
    layoutColumns();
    repaint();
}

void CUniverseSymbol::layoutColumns()
{
    for (auto& [left, column] : columns)
    {
        float bottom = (float) getHeight() - 1.0f;
        for (auto& badge : column)
        {
            badge.area = { (float) left, bottom - (float) size, (float) size, (float) size };
            bottom -= (float) (size + gap);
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

void CUniverseSymbol::openPopup (const std::vector<SymbolItem>& column)
{
    popup.setItems (column);
    const auto area = column.back().area.getUnion (column.front().area).expanded (1.0f).toNearestInt();
    popup.setBounds (area.translated (0, area.getHeight()));
    popup.setVisible (true);
    animator.animateComponent (&popup, area, 1.0f, openingTime, false, 0.0, 0.0);
    repaint();
}

void CUniverseSymbol::mouseAt (juce::Point<float> position)
{
    if (popup.isVisible())
    {
        if (animator.getComponentDestination (&popup).toFloat().contains (position))       // the popup may still be on its way there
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

void CUniverseSymbol::paint (juce::Graphics& g)
{
    for (const auto& [left, column] : columns)
    {
        drawBadge (g, column.front());
        if (column.size() > 1 && ! (popup.isVisible() && getOpenColumn() == left))
            drawCaret (g, column.front().area);
    }
}
