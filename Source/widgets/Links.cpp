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

void CArrowButton::paintButton (juce::Graphics& g, bool over, bool)
{
    const auto size = std::min (8.0f, (float) std::min (getWidth(), getHeight()) - 2.0f);
    juce::Path arrow;                                    // points to the right, around the origin
    arrow.addTriangle (-size * 0.3f, -size * 0.5f, size * 0.3f, 0.0f, -size * 0.3f, size * 0.5f);

    const bool hasOwnColour = ! colour.isTransparent();
    const auto usualColour = hasOwnColour ? colour : findColour (skin::window::menuText);
    g.setColour (over ? findColour (skin::window::menuHover) : usualColour);
    const auto quarterTurns = (float) direction;         // right, down, left and up follow each other clockwise
    g.fillPath (arrow, juce::AffineTransform::rotation (quarterTurns * juce::MathConstants<float>::halfPi)
                           .translated ((float) getWidth() * 0.5f, (float) getHeight() * 0.5f));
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

// If an entrance is given (the way that leads to the button: page, panel, tab), the usage statistics count the clicks.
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

void CFormulaHyperlinkButton::paintButton (juce::Graphics& g, bool over, bool)
{
    auto colour = findColour (textColourId);
    if (! isEnabled())
        colour = colour.withMultipliedAlpha (0.4f);
    else if (over)
        colour = juce::Colour (0xffff1616);              // red
    drawLinkText (g, *this, font, colour, justification);
}
