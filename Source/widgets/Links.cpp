// Buttons that look like text or a plain sign.
#include "widgets/Buttons.h"

#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
void drawLinkText (juce::Graphics& g, const juce::Button& button, const juce::Font& font, juce::Colour colour, juce::Justification justification)
{
    g.setColour (colour);
    g.setFont (font);
    drawText (g, button.getButtonText(), button.getLocalBounds().reduced (1, 0),
              justification.getOnlyHorizontalFlags() | juce::Justification::verticallyCentred);
}
}

CArrowButton::CArrowButton (const juce::String& id, ArrowDirection newDirection) : juce::Button (id), direction (newDirection)
{
    setWantsKeyboardFocus (false);
}

void CArrowButton::setColour (juce::Colour newColour)
{
    colour = newColour;
    repaint();
}

// Draws a button that consists of nothing but a small filled arrow.
void CArrowButton::paintButton (juce::Graphics& g, bool isMouseOver, bool)
{
    // The arrow points to the right at first. Its middle is the point 0, 0, around which it can be turned.
    const auto size = std::min (8.0f, (float) std::min (getWidth(), getHeight()) - 2.0f);
    juce::Path arrow;
    arrow.addTriangle (-size * 0.3f, -size * 0.5f, size * 0.3f, 0.0f, -size * 0.3f, size * 0.5f);

    const bool hasOwnColour = ! colour.isTransparent();
    const auto usualColour = hasOwnColour ? colour : findColour (skin::window::menuText);
    g.setColour (isMouseOver ? findColour (skin::window::menuHover) : usualColour);

    // The directions right, down, left and up have the numbers 0 to 3: each is a quarter turn further.
    const auto quarterTurns = (float) direction;
    const auto turned = juce::AffineTransform::rotation (quarterTurns * juce::MathConstants<float>::halfPi);
    g.fillPath (arrow, turned.translated ((float) getWidth() * 0.5f, (float) getHeight() * 0.5f));
}

CLinkButton::CLinkButton (const juce::String& caption) : juce::Button (caption), font (makeYaHeiFont (18.0f))
{
    setMouseCursor (juce::MouseCursor::PointingHandCursor);
}

void CLinkButton::setFont (const juce::Font& newFont)
{
    font = newFont;
    repaint();
}

void CLinkButton::paintButton (juce::Graphics& g, bool over, bool down)
{
    auto shownFont = font;
    shownFont.setUnderline (over || font.isUnderlined());
    const auto colour = findColour (over ? skin::link::textHover : skin::link::text);
    drawLinkText (g, *this, shownFont, down ? colour.darker (0.2f) : colour, juce::Justification::centred);
}

// Makes a text that opens a web page when it is clicked. If `entrance` names the way that leads to it in the program
// (page, panel, tab), the usage statistics count the clicks.
CHyperlinkButton::CHyperlinkButton (const juce::String& caption, const juce::URL& address, const juce::StringArray& entrance)
    : juce::HyperlinkButton (caption, address), font (makeYaHeiFont (16.0f))
{
    if (! entrance.isEmpty())
    {
        clickReporter = { caption, entrance };
        addListener (&clickReporter);
    }
}

void CHyperlinkButton::paintButton (juce::Graphics& g, bool over, bool down)
{
    auto colour = findColour (textColourId);
    if (! isEnabled())
        colour = colour.withMultipliedAlpha (0.4f);
    else if (over)
        colour = colour.darker (down ? 1.3f : 0.4f);
    drawLinkText (g, *this, font, colour, getJustificationType());
}

CFormulaHyperlinkButton::CFormulaHyperlinkButton (const juce::String& caption, const juce::URL& address)
    : juce::HyperlinkButton (caption, address), font (makeYaHeiFont (18.0f, juce::Font::underlined))
{
}

void CFormulaHyperlinkButton::setFont (const juce::Font& newFont, juce::Justification newJustification)
{
    font = newFont;
    justification = newJustification;
    repaint();
}

// Paints a button that looks like a link: an underlined text, which turns red under the mouse.
void CFormulaHyperlinkButton::paintButton (juce::Graphics& g, bool isUnderMouse, bool)
{
    constexpr juce::uint32 red = 0xffff1616;
    auto colour = findColour (textColourId);
    if (! isEnabled())
        colour = colour.withMultipliedAlpha (0.4f);
    else if (isUnderMouse)
        colour = juce::Colour (red);
    drawLinkText (g, *this, font, colour, justification);
}
