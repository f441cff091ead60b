// Buttons that look like text or a plain sign.
#include "widgets/Buttons.h"

#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
void drawLinkText (juce::Graphics& g, const juce::Button& button, const juce::Font& font, juce::Colour colour,
                   juce::Justification justification)
{
    g.setColour (colour);
    g.setFont (font);
    drawText (g, button.getButtonText(), button.getLocalBounds().reduced (1, 0),
              justification.getOnlyHorizontalFlags() | juce::Justification::verticallyCentred);
}
}

//======================================================================================================================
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
    juce::Path arrow;
    arrow.addTriangle (-size * 0.3f, -size * 0.5f, size * 0.3f, 0.0f, -size * 0.3f, size * 0.5f);
    const auto own = colour.isTransparent() ? findColour (skin::window::menuText) : colour;
    g.setColour (over ? findColour (skin::window::menuOver) : own);
    const float turns = 0.25f * (float) direction;
    g.fillPath (arrow, juce::AffineTransform::rotation (turns * juce::MathConstants<float>::twoPi)
                           .translated ((float) getWidth() * 0.5f, (float) getHeight() * 0.5f));
}

//======================================================================================================================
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
    auto lit = font;
    lit.setUnderline (over || font.isUnderlined());
    const auto colour = findColour (over ? skin::link::textOver : skin::link::text);
    drawLinkText (g, *this, lit, down ? colour.darker (0.2f) : colour, juce::Justification::centred);
}

//======================================================================================================================
CHyperlinkButton::CHyperlinkButton (const juce::String& caption, const juce::URL& address, const juce::StringArray& entrance)
    : juce::HyperlinkButton (caption, address), font (makeYaHeiFont (16.0f))
{
    if (! entrance.isEmpty())
    {
        usage = { caption, entrance };
        addListener (&usage);
    }
}

void CHyperlinkButton::paintButton (juce::Graphics& g, bool over, bool down)
{
    const auto colour = findColour (textColourId);
    drawLinkText (g, *this, font,
                  ! isEnabled() ? colour.withMultipliedAlpha (0.4f)
                  : over        ? colour.darker (down ? 1.3f : 0.4f)
                                : colour,
                  getJustificationType());
}

//======================================================================================================================
CFormulaHyperlinkButton::CFormulaHyperlinkButton (const juce::String& caption, const juce::URL& address)
    : juce::HyperlinkButton (caption, address), font (makeYaHeiFont (18.0f, juce::Font::underlined))
{
}

void CFormulaHyperlinkButton::setFont (const juce::Font& newFont, juce::Justification newJustification)
{
    font = newFont;
    justification = newJustification;
    HyperlinkButton::setFont (font, false, justification);
}

void CFormulaHyperlinkButton::paintButton (juce::Graphics& g, bool over, bool)
{
    const auto colour = findColour (textColourId);
    drawLinkText (g, *this, font,
                  ! isEnabled() ? colour.withMultipliedAlpha (0.4f)
                  : over        ? juce::Colour (0xffff1616)
                                : colour,
                  justification);
}
