#include "widgets/Buttons.h"

#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr uint32_t orange = 0xffff6600;
}

//======================================================================================================================
CHvButton::CHvButton (const juce::String& caption, int newStyle) : juce::TextButton (caption), style (newStyle)
{
    if (style == verticalText)
        font.setHeight ((float) lineHeight);
    toggleState.referTo (getToggleStateValue());
    toggleState.addListener (this);
}

CHvButton::CHvButton (const juce::String& caption, const juce::StringArray& entrance) : CHvButton (caption)
{
    usage = { caption, entrance };
    addListener (&usage);
}

void CHvButton::setFont (const juce::Font& newFont)
{
    font = newFont;
    repaint();
}

void CHvButton::setCornerSize (float size)
{
    cornerSize = size;
    repaint();
}

void CHvButton::setJustification (juce::Justification newJustification)
{
    justification = newJustification;
    repaint();
}

void CHvButton::setSecondText (const juce::String& newText)
{
    secondText = newText;
    repaint();
}

int CHvButton::getPreferredWidth() const { return getWidth(); }

int CHvButton::getPreferredHeight() const
{
    return style == verticalText ? (int) ((float) (getButtonText().length() * lineHeight) + (float) topMargin * 2.5f) : lineHeight;
}

void CHvButton::styleAsCancel (float darkerUnderMouse)
{
    const juce::Colour grey (0xff999999);
    setColour (skin::button::fill, grey);
    setColour (skin::button::fillOver, grey.darker (darkerUnderMouse));
}

void CHvButton::styleAsAction()
{
    setColour (skin::button::fill, juce::Colour (orange));
    setColour (skin::button::fillOver, juce::Colour (orange).withAlpha (0.8f));
    setCornerSize (5.0f);
}

void CHvButton::valueChanged (juce::Value&)
{
    runCallback (onToggleChanged, getToggleState());
}

juce::Colour CHvButton::getBackgroundColour (bool over, bool) const
{
    if (! isEnabled())
        return findColour (isColourSpecified (skin::button::disabledFill) ? skin::button::disabledFill : skin::window::disabledFill);
    return findColour (getToggleState() ? skin::button::fillOn : over ? skin::button::fillOver : skin::button::fill);
}

juce::Colour CHvButton::getTextColour (bool over, bool) const
{
    if (! isEnabled() && isColourSpecified (skin::button::disabledText))
        return findColour (skin::button::disabledText);
    return findColour (getToggleState() ? skin::button::textOn : over ? skin::button::textOver : skin::button::text);
}

void CHvButton::paintButton (juce::Graphics& g, bool over, bool down)
{
    const auto area = getLocalBounds().toFloat();
    const auto colour = getBackgroundColour (over, down);
    if (cornerSize > 0.0f)
    {
        g.setColour (colour);
        g.fillRoundedRectangle (area, cornerSize);
    }
    else
        getLookAndFeel().drawButtonBackground (g, *this, colour, over, down);

    if (const auto frameColour = findColour (getToggleState() ? skin::button::frameOn : skin::button::frame); ! frameColour.isTransparent())
    {
        g.setColour (frameColour);
        g.drawRoundedRectangle (area.reduced (0.5f), cornerSize, 1.0f);
    }
    drawText (g, over, down);
}

void CHvButton::drawText (juce::Graphics& g, bool over, bool down)
{
    g.setColour (getTextColour (over, down));
    g.setFont (font);
    if (style == verticalText)
    {
        auto area = getLocalBounds().withTrimmedTop (topMargin).withX (sideMargin).withWidth (lineHeight);
        const auto caption = getButtonText();
        constexpr int overhang = 2;                      // a character may be wider than its line is high
        for (auto character = caption.getCharPointer(); ! character.isEmpty();)
            ::drawText (g, juce::String::charToString (character.getAndAdvance()), area.removeFromTop (lineHeight).expanded (overhang, 0),
                        juce::Justification::centred, false);
        return;
    }
    const auto area = getLocalBounds().reduced (5, 0);
    ::drawText (g, getButtonText(), area, justification);
    if (secondText.isNotEmpty())
    {
        g.setColour (findColour (over ? skin::button::secondTextOver : skin::button::secondText));
        ::drawText (g, secondText, area, juce::Justification::centredRight);
    }
}

//======================================================================================================================
juce::Colour CHvButtonEx::getBackgroundColour (bool over, bool down) const
{
    if (! isEnabled())
        return findColour (skin::window::disabledFill);
    return findColour (getToggleState() || down ? skin::button::fillOn : over ? skin::button::fillOver : skin::button::fill);
}

juce::Colour CHvButtonEx::getTextColour (bool over, bool down) const
{
    return findColour (getToggleState() || down ? skin::button::textOn : over ? skin::button::textOver : skin::button::text);
}

//======================================================================================================================
void GradientHvButton::styleAsInvitation()
{
    const std::array colours { juce::Colour (0xfffc2b05), juce::Colour (0xfffe733c) };
    const auto changed = [&] (auto change) { return std::array { change (colours[0]), change (colours[1]) }; };
    setGradientColours (colours, changed ([] (juce::Colour c) { return c.interpolatedWith (juce::Colours::black, 0.2f); }),
                        changed ([] (juce::Colour c) { return c.darker (0.4f); }));
    setFont (makeYaHeiFont (22.0f, juce::Font::bold));
    setCornerSize (3.0f);
    setColour (skin::button::disabledFill, juce::Colour (0xff999999));
    setColour (skin::button::disabledText, juce::Colours::white);
    setMouseCursor (juce::MouseCursor::PointingHandCursor);
}

void GradientHvButton::setGradientColours (std::array<juce::Colour, 2> normal, std::array<juce::Colour, 2> over,
                                           std::array<juce::Colour, 2> down)
{
    normalColours = normal;
    overColours = over;
    downColours = down;
    repaint();
}

void GradientHvButton::paintButton (juce::Graphics& g, bool over, bool down)
{
    const auto& colours = down ? downColours : over ? overColours : normalColours;
    if (isEnabled())
        g.setGradientFill (juce::ColourGradient::horizontal (colours[0], 0.0f, colours[1], (float) getWidth()));
    else
        g.setColour (findColour (skin::button::disabledFill));
    if (cornerSize > 0.0f)
        g.fillRoundedRectangle (getLocalBounds().toFloat(), cornerSize);
    else
        g.fillRect (getLocalBounds());
    drawText (g, over, down);
}

//======================================================================================================================
SubHvButton::SubHvButton (const juce::String& caption, int newShape) : CHvButton (caption), shape (newShape) {}

void SubHvButton::setImages (const juce::Image& normal, const juce::Image& over, int newPlacement)
{
    normalImage = normal;
    overImage = over;
    placement = newPlacement;
    repaint();
}

int SubHvButton::getPreferredWidth() const { return getTextWidth (getFont(), getButtonText()) + 15 + normalImage.getWidth(); }

void SubHvButton::paintButton (juce::Graphics& g, bool over, bool down)
{
    const auto area = getLocalBounds().toFloat();
    const auto outline = area.reduced (0.5f);            // on whole pixels
    const auto fill = getBackgroundColour (over, down);
    const auto frameColour = findColour (getToggleState() ? skin::button::frameOn : skin::button::frame);

    if (shape == roundedOutline || shape == tab || shape == rectangle)
    {
        juce::Path path;
        if (shape == rectangle)
            path.addRectangle (outline);
        else if (shape == roundedOutline)
            path.addRoundedRectangle (outline, outline.getHeight() / 2.0f);
        else
            path.addRoundedRectangle (outline.getX(), outline.getY(), outline.getWidth(), outline.getHeight(), 10.0f, 10.0f, false, false, true,
                                      true);
        g.setColour (fill);
        g.fillPath (path);
        g.setColour (frameColour);
        g.strokePath (path, juce::PathStrokeType (1.0f));
    }
    else
    {
        getLookAndFeel().drawButtonBackground (g, *this, fill, over, down);
        g.setColour (frameColour);
        if (shape == underline)
            g.fillRect (area.reduced (12.0f, 0.0f).withTop (area.getBottom() - 2.0f).withHeight (1.0f));
        else if (shape == lineWhenOn && getToggleState())
            g.fillRect (area.withTop (area.getBottom() - 1.0f));
    }

    const auto textColour = findColour (getToggleState() ? skin::button::textOn : over ? skin::button::textOver : skin::button::text);
    g.setColour (textColour);
    g.setFont (getFont());
    if (! normalImage.isValid())
        return ::drawText (g, getButtonText(), getLocalBounds(), juce::Justification::centred);

    auto textArea = getLocalBounds().reduced (6, 0);
    const bool left = placement == leftOfText;
    const auto imageArea = left ? textArea.removeFromLeft (normalImage.getWidth()) : textArea.removeFromRight (normalImage.getWidth());
    const auto& image = (over || down) && overImage.isValid() ? overImage : normalImage;
    g.setOpacity (1.0f);
    g.drawImageAt (image, imageArea.getX(), (getHeight() - normalImage.getHeight()) / 2 + 1);

    g.setColour (textColour);
    ::drawText (g, getButtonText(), left ? textArea.withTrimmedLeft (3) : textArea.withTrimmedRight (2),
                left ? juce::Justification::centredLeft : juce::Justification::centredRight);
}

//======================================================================================================================
LearnFormulaButton::LearnFormulaButton (Kind newKind) : SubHvButton (newKind == learn ? "学指标"_s : "换指标"_s, rectangle), kind (newKind)
{
    setFont (makeYaHeiFont (16.0f));
    setWantsKeyboardFocus (false);
    LearnFormulaButton::lookAndFeelChanged();
}

void LearnFormulaButton::lookAndFeelChanged()
{
    using namespace skin;
    constexpr struct { int id, skinId; } colours[] = {
        { juce::TextButton::textColourOnId, learnButton::textOn }, { button::text, learnButton::text }, { button::textOver, learnButton::textOver },
        { button::textOn, learnButton::textOn }, { button::fill, learnButton::fill }, { button::fillOver, learnButton::fillOver },
        { button::fillOn, learnButton::fillOn }, { button::frame, learnButton::frame }
    };
    for (auto& colour : colours)
        setColour (colour.id, getLookAndFeel().findColour (colour.skinId));
    setColour (skin::button::frameOn, juce::Colours::transparentBlack);

    constexpr int learnPicture = 28, learnPictureUnderMouse = 27, changePicture = 30, changePictureUnderMouse = 31;
    if (kind == learn)
        setImages (getEmbeddedImage (learnPicture), getEmbeddedImage (learnPictureUnderMouse));
    else
        setImages (getEmbeddedImage (changePicture), getEmbeddedImage (changePictureUnderMouse));
}

//======================================================================================================================
titleButton::titleButton (const juce::String& id) : juce::Button (id) { setWantsKeyboardFocus (false); }

void titleButton::setText (const juce::String& newText)
{
    text = newText;
    repaint();
}

void titleButton::paintButton (juce::Graphics& g, bool over, bool down)
{
    const bool lit = over || down, orangeOn = getToggleState() && style == orangeWhenOn;
    auto area = getLocalBounds();
    g.setFont (makeYaHeiFont (16.0f));

    if (getName() == "zixuan")
    {
        g.fillAll (findColour (lit ? skin::chartButton::myStockFillOver : skin::chartButton::myStockFill));
        g.setColour (findColour (lit ? skin::chartButton::myStockTextOver : skin::chartButton::myStockText));
        auto content = area.reduced (5, 0);
        const auto sign = content.removeFromRight (content.getWidth() / 3);
        drawText (g, "自选"_s, content, juce::Justification::centredLeft);
        // Adding or removing: a plus or a minus.
        const auto centre = sign.withLeft (sign.getRight() - 9).getCentre();
        g.fillRect (centre.x - 4, centre.y, 9, 1);
        if (text == "加自选"_s)
            g.fillRect (centre.x, centre.y - 4, 1, 9);
    }
    else
    {
        g.fillAll (findColour (lit ? skin::chartButton::fillOver : skin::chartButton::fill));
        constexpr int plusPicture = 17, minusPicture = 19;               // the next number: under the mouse
        const bool plus = text == "+", minus = text == "-";
        if (plus || minus)
            g.drawImage (getEmbeddedImage ((plus ? plusPicture : minusPicture) + (lit ? 1 : 0)), area.reduced (8, 3).toFloat(),
                         juce::RectanglePlacement::centred | juce::RectanglePlacement::onlyReduceInSize);
        else
        {
            g.setColour (orangeOn           ? juce::Colour (orange)
                         : getToggleState() ? findColour (skin::chartButton::textHighlighted)
                                            : findColour (skin::chartButton::text));
            drawText (g, text, area, juce::Justification::centred);
        }
    }
    g.setColour (orangeOn ? juce::Colour (orange) : findColour (skin::chartButton::frame));
    g.drawRect (area);
}

//======================================================================================================================
NumberButton::NumberButton (const juce::StringArray& texts, const juce::String& chosenText)
{
    for (auto& text : texts)
    {
        const auto& unseenName = text;                   // by which the toolkit knows the button
        auto& button = *buttons.emplace_back (std::make_unique<titleButton> (unseenName));
        button.setText (text);
        button.style = titleButton::orangeWhenOn;
        button.setToggleState (text == chosenText, juce::dontSendNotification);
        button.onClick = [this, text] { runCallback (onChosen, text); };
        addAndMakeVisible (button);
    }
}

void NumberButton::refreshToggles()
{
    if (getChosenText == nullptr)
        return;
    const auto chosenText = getChosenText();
    for (auto& button : buttons)
        button->setToggleState (button->getText() == chosenText, juce::dontSendNotification);
}

void NumberButton::resized()
{
    constexpr int buttonWidth = 30;
    auto area = getLocalBounds().reduced (0, 1);
    for (auto& button : buttons)
        button->setBounds (area.removeFromRight (buttonWidth));
}

//======================================================================================================================
CImageButton::CImageButton() : juce::ImageButton (juce::String())
{
    setClickingTogglesState (true);
    setMouseCursor (juce::MouseCursor::PointingHandCursor);
}

void CImageButton::setImages (const juce::Image& off, const juce::Image& on)
{
    offImage = off;
    onImage = on;
    showState();
}

void CImageButton::showState()
{
    const auto& image = getToggleState() ? onImage : offImage;
    setPictures (*this, image, image);
}

void CImageButton::buttonStateChanged()
{
    if (shownState == getToggleState())
        return;
    shownState = getToggleState();
    showState();
    runCallback (onToggleChanged, shownState);
}
