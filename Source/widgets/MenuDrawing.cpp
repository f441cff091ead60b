// Popup menus: how the skins draw them, where they open, and their Return key.
#include "widgets/LookAndFeels.h"

#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
// Draws the icon of a menu entry at the left, and returns the area beside it.
juce::Rectangle<int> drawIcon (juce::Graphics& g, const juce::Drawable& icon, juce::Rectangle<int> area)
{
    constexpr float gap = 6.0f, opacity = 1.0f;
    const auto size = icon.getDrawableBounds();
    const float distanceFromMenuEdge = 0.15f * (float) area.getWidth();
    const float y = (float) area.getY() + ((float) area.getHeight() - size.getHeight()) / 2.0f;
    icon.drawWithin (g, { distanceFromMenuEdge, y, size.getWidth(), size.getHeight() }, juce::RectanglePlacement::stretchToFit, opacity);
    return area.withTrimmedLeft ((int) (distanceFromMenuEdge + size.getWidth() + gap));
}

juce::Colour getTextColour (const juce::LookAndFeel& look, bool active, bool highlighted, const juce::Colour* ownColour)
{
    if (! active)
        return look.findColour (skin::window::menuTextInactive);
    if (highlighted)
        return look.findColour (skin::window::menuTextHover);
    return ownColour != nullptr ? *ownColour : look.findColour (skin::window::menuText);
}

void drawSubmenuArrow (juce::Graphics& g, float height, juce::Rectangle<int> area)
{
    const auto x = (float) area.getX(), y = (float) area.getCentreY();
    juce::Path arrow;
    arrow.addTriangle (x, y - height / 2.0f, x, y + height / 2.0f, x + 0.6f * height, y);
    g.fillPath (arrow);
}

void drawSeparator (juce::Graphics& g, juce::Rectangle<int> area)
{
    constexpr int margin = 5;
    const int y = area.getY() + area.getHeight() / 2 - 1;
    g.fillRect (area.getX() + margin, y, area.getWidth() - 2 * margin, 1);
}

// Whether the user could choose an entry by mistake when he lets go of the mouse button that has opened the menu. One
// pixel beside the menu is too close, too.
bool isTooCloseToMouse (juce::Rectangle<int> menu, juce::Point<int> mouse) { return menu.expanded (1, 0).contains (mouse); }

// Moves a menu a little to the left or right, away from the mouse.
juce::Rectangle<int> moveAside (juce::Rectangle<int> menu, juce::Point<int> mouse)
{
    constexpr int distance = 4;
    const bool isMouseInLeftHalf = mouse.x < menu.getCentreX();
    return menu.translated (isMouseInLeftHalf ? distance : -distance, 0);
}

// Whether a menu has opened at the left of the mouse, as a submenu does if there is no room at the right.
bool isLeftOfMouse (juce::Rectangle<int> menu, juce::Point<int> mouse)
{
    return mouse.x > menu.getRight() && menu.getVerticalRange().contains (mouse.y);
}

// Returns where a new menu should open, so that the user doesn't choose an entry or close the menu by mistake.
juce::Rectangle<int> moveAwayFromMouse (juce::Rectangle<int> menu, juce::Point<int> mouse)
{
    if (isTooCloseToMouse (menu, mouse))
        return moveAside (menu, mouse);

    // The toolkit would close a submenu at the left of its parent menu if there were no gap between the two menus.
    if (isLeftOfMouse (menu, mouse))
        return menu.translated (-1, 0);
    return menu;
}

struct ReturnKeyOfMenus final : juce::KeyListener
{
    // In the toolkit's menus, the Return key chooses the marked entry, but does nothing if that entry has a submenu.
    // Here it opens the submenu.
    bool keyPressed (const juce::KeyPress& key, juce::Component* window) override
    {
        if (! key.isKeyCode (juce::KeyPress::returnKey))
            return false;

        // First the toolkit handles the key. If it chooses an entry, the menu closes, and may be deleted.
        const juce::Component::SafePointer<juce::Component> menu (window);
        menu->keyPressed (key);

        // If the menu is still open, the entry has a submenu.
        const bool isStillOpen = menu != nullptr && menu->isVisible();
        if (isStillOpen)
            openSubmenu (*menu);
        return true;
    }

    static void openSubmenu (juce::Component& menu) { menu.keyPressed (juce::KeyPress (juce::KeyPress::rightKey)); }
};
}

void LookAndFeelBase::drawPopupMenuBackground (juce::Graphics& g, int width, int height)
{
    g.fillAll (findColour (skin::window::menuFill));
    g.setColour (findColour (skin::window::menuOutline));
    g.drawRect (0, 0, width, height);
}

void LookAndFeelBase::drawPopupMenuItem (juce::Graphics& g, const juce::Rectangle<int>& entryArea, bool separator, bool active, bool highlighted,
                                         bool ticked, bool hasSubMenu, const juce::String& text, const juce::String& shortcut,
                                         const juce::Drawable* icon, const juce::Colour* textColour)
{
    if (separator)
    {
        g.setColour (findColour (skin::window::border));
        return drawSeparator (g, entryArea);
    }
    auto area = entryArea.reduced (1);
    if (highlighted)
    {
        g.setColour (findColour (skin::window::menuHover));
        g.fillRect (area);
    }

    g.setColour (getTextColour (*this, active, highlighted, textColour));
    if (icon != nullptr)
        area = drawIcon (g, *icon, area);
    else
    {
        const auto tickArea = area.removeFromLeft (area.getHeight()).reduced (6).toFloat();
        if (ticked)
        {
            const auto tick = getTickShape (1.0f);
            g.fillPath (tick, tick.getTransformToScaleToFit (tickArea, true));
        }
    }
    const auto font = getPopupMenuFont();
    if (hasSubMenu)
    {
        const float arrowHeight = 0.6f * font.getAscent();
        drawSubmenuArrow (g, arrowHeight, area.removeFromRight ((int) arrowHeight));
    }
    const float largestFontHeight = (float) entryArea.getHeight() / 1.3f;
    g.setFont (font.withHeight (std::min (font.getHeight(), largestFontHeight)));
    area.removeFromRight (3);
    g.drawFittedText (text, area, juce::Justification::centredLeft, 1);
    if (shortcut.isNotEmpty())
        drawText (g, shortcut, area.withTrimmedRight (5), juce::Justification::centredRight);
}

void LookAndFeelBase::getIdealPopupMenuItemSize (const juce::String& text, bool separator, int standardHeight, int& width, int& height)
{
    if (separator)
    {
        width = 50;
        height = standardHeight > 0 ? standardHeight / 10 : 10;
        return;
    }
    constexpr int smallestWidth = 120, tickWidth = 30, arrowAndMargins = 20;
    width = std::max (smallestWidth, tickWidth + getTextWidth (getPopupMenuFont(), text) + arrowAndMargins);
    height = 28;
}

// Prepares a menu that is about to open: it keeps away from the mouse, and gets a Return key.
void LookAndFeelBase::preparePopupMenuWindow (juce::Component& menuWindow)
{
    const auto place = moveAwayFromMouse (menuWindow.getBounds(), juce::Desktop::getMousePosition());
    menuWindow.setTopLeftPosition (place.getPosition());
    static ReturnKeyOfMenus returnKeyOfAllMenus;
    menuWindow.addKeyListener (&returnKeyOfAllMenus);
}
