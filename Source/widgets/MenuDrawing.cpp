#include "widgets/MenuDrawing.h"

#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
void drawSeparator (juce::Graphics& g, juce::LookAndFeel& colours, juce::Rectangle<int> area)
{
    const int y = area.getY() + area.getHeight() / 2 - 1;
    g.setColour (colours.findColour (skin::window::border));
    g.fillRect (area.reduced (5, 0).withY (y).withHeight (1));
}

// Cuts the room for the icon or tick off the area's left side.
void drawIconOrTick (juce::Graphics& g, juce::LookAndFeel& look, const MenuItemDrawing& item, juce::Rectangle<int>& area)
{
    if (item.icon != nullptr)
    {
        constexpr float gap = 6.0f, opacity = 1.0f;
        const auto icon = item.icon->getDrawableBounds();
        const float x = 0.15f * (float) area.getWidth(), y = (float) area.getY() + ((float) area.getHeight() - icon.getHeight()) / 2.0f;
        item.icon->drawWithin (g, { x, y, icon.getWidth(), icon.getHeight() }, juce::RectanglePlacement::stretchToFit, opacity);
        area.removeFromLeft ((int) (x + icon.getWidth() + gap));
        return;
    }
    const auto box = area.removeFromLeft (area.getHeight()).reduced (6).toFloat();
    if (item.ticked)
    {
        const auto tick = look.getTickShape (1.0f);
        g.fillPath (tick, tick.getTransformToScaleToFit (box, true));
    }
}

juce::Colour getTextColour (const juce::LookAndFeel& colours, const MenuItemDrawing& item)
{
    if (! item.active)
        return colours.findColour (skin::window::menuTextInactive);
    if (item.highlighted)
        return colours.findColour (skin::window::menuTextHover);
    return item.textColour != nullptr ? *item.textColour : colours.findColour (skin::window::menuText);
}

// Cuts the room for the arrow off the area's right side.
void drawSubmenuArrow (juce::Graphics& g, float height, juce::Rectangle<int>& area)
{
    const auto x = (float) area.removeFromRight ((int) height).getX(), y = (float) area.getCentreY();
    juce::Path arrow;
    arrow.addTriangle (x, y - height / 2.0f, x, y + height / 2.0f, x + 0.6f * height, y);
    g.fillPath (arrow);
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
    if (item.highlighted)
    {
        g.setColour (colours.findColour (skin::window::menuHover));
        g.fillRect (area);
    }
    g.setColour (getTextColour (colours, item));
    g.setFont (font.withHeight (juce::jlimit (0.1f, font.getHeight(), (float) item.area.getHeight() / 1.3f)));       // smaller in a low entry

    drawIconOrTick (g, colours, item, area);
    if (item.hasSubMenu)
        drawSubmenuArrow (g, 0.6f * font.getAscent(), area);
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
    constexpr int smallestWidth = 120, tickWidth = 30, arrowAndMargins = 20;
    width = std::max (smallestWidth, tickWidth + getTextWidth (font, text) + arrowAndMargins);
    height = 28;
}
