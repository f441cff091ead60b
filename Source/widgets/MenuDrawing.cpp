#include "widgets/MenuDrawing.h"

#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
void drawSeparator (juce::Graphics& g, juce::LookAndFeel& colours, juce::Rectangle<int> area)
{
    area.reduce (5, 0);
    area.removeFromTop (area.getHeight() / 2 - 1);
    g.setColour (colours.findColour (skin::window::border));
    g.fillRect (area.removeFromTop (1));
}

// Cuts the room for the icon or tick off the area's left side.
void drawIconOrTick (juce::Graphics& g, juce::LookAndFeel& look, const MenuItemDrawing& item, juce::Rectangle<int>& area)
{
    if (item.icon != nullptr)
    {
        const auto size = item.icon->getDrawableBounds();
        const auto indent = 0.15f * (float) area.getWidth();
        item.icon->drawWithin (g, { indent, (float) area.getY() + ((float) area.getHeight() - size.getHeight()) / 2.0f,
                                    size.getWidth(), size.getHeight() },
                               juce::RectanglePlacement::stretchToFit, 1.0f);
        area.removeFromLeft ((int) (indent + size.getWidth() + 6.0f));
        return;
    }
    const auto box = area.removeFromLeft (area.getHeight()).reduced (6).toFloat();
    if (item.ticked)
    {
        const auto tick = look.getTickShape (1.0f);
        g.fillPath (tick, tick.getTransformToScaleToFit (box, true));
    }
}
}

void drawMenuBackground (juce::Graphics& g, const juce::LookAndFeel& colours, int width, int height)
{
    g.fillAll (colours.findColour (skin::window::menuFill));
    g.setColour (colours.findColour (skin::window::menuOutline));
    g.drawRect (0, 0, width, height);
}

void drawMenuItem (juce::Graphics& g, juce::LookAndFeel& colours, const MenuItemDrawing& item, const juce::Font& font)
{
    if (item.separator)
        return drawSeparator (g, colours, item.area);

    auto area = item.area.reduced (1);
    auto colour = item.textColour != nullptr ? *item.textColour : colours.findColour (skin::window::menuText);
    if (item.highlighted)
    {
        g.setColour (colours.findColour (skin::window::menuOver));
        g.fillRect (area);
        colour = colours.findColour (skin::window::menuTextOver);
    }
    g.setColour (item.active ? colour : colours.findColour (skin::window::menuTextInactive));
    g.setFont (font.withHeight (juce::jlimit (0.1f, font.getHeight(), (float) item.area.getHeight() / 1.3f)));

    drawIconOrTick (g, colours, item, area);
    if (item.hasSubMenu)
    {
        const auto size = 0.6f * font.getAscent();
        const auto x = (float) area.removeFromRight ((int) size).getX(), y = (float) area.getCentreY();
        juce::Path arrow;
        arrow.addTriangle (x, y - size / 2.0f, x, y + size / 2.0f, x + 0.6f * size, y);
        g.fillPath (arrow);
    }
    area.removeFromRight (3);
    g.drawFittedText (item.text, area, juce::Justification::centredLeft, 1);
    if (item.shortcut.isNotEmpty())
        drawText (g, item.shortcut, area.withTrimmedRight (5), juce::Justification::centredRight);
}

void measureMenuItem (const juce::String& text, bool separator, const juce::Font& font, int standardHeight, int& width, int& height)
{
    if (separator)
    {
        width = 50;
        height = standardHeight > 0 ? standardHeight / 10 : 10;
        return;
    }
    constexpr int tick = 30, arrowAndMargins = 20;
    width = std::max (120, tick + getTextWidth (font, text) + arrowAndMargins);
    height = 28;
}
