#include "widgets/Buttons.h"

#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr uint32_t orange = 0xffff6600;
}

CHvButton::CHvButton (const juce::String& caption, int newStyle) : juce::TextButton (caption), style (newStyle)
{
    if (style == verticalText)
        font.setHeight ((float) lineHeight);
    toggleState.referTo (getToggleStateValue());
    toggleState.addListener (this);                      // calls valueChanged when the button is switched on or off
}

// The usage statistics count its clicks, together with the way that leads to the button: page, panel, tab.
CHvButton::CHvButton (const juce::String& caption, const juce::StringArray& entrance) : CHvButton (caption)
{
    clickReporter = { caption, entrance };
    addListener (&clickReporter);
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
    if (style != verticalText)
        return lineHeight;
    const int textHeight = getButtonText().length() * lineHeight;                // one character below the other
    const int bottomMargin = topMargin * 3 / 2;
    return topMargin + textHeight + bottomMargin;
}

void CHvButton::styleAsCancel (float darkerUnderMouse)
{
    const juce::Colour grey (0xff999999);
    setColour (skin::button::fill, grey);
    setColour (skin::button::fillHover, grey.darker (darkerUnderMouse));
}

void CHvButton::styleAsAction()
{
    setColour (skin::button::fill, juce::Colour (orange));
    setColour (skin::button::fillHover, juce::Colour (orange).withAlpha (0.8f));
    setCornerSize (5.0f);
}

void CHvButton::valueChanged (juce::Value&) { runCallback (onToggleChanged, getToggleState()); }

juce::Colour CHvButton::getBackgroundColour (bool over, bool) const
{
    if (! isEnabled())
        return findColour (isColourSpecified (skin::button::disabledFill) ? skin::button::disabledFill : skin::window::disabledFill);
    if (getToggleState())
        return findColour (skin::button::fillOn);
    return findColour (over ? skin::button::fillHover : skin::button::fill);
}

juce::Colour CHvButton::getTextColour (bool over, bool) const
{
    if (! isEnabled() && isColourSpecified (skin::button::disabledText))
        return findColour (skin::button::disabledText);
    if (getToggleState())
        return findColour (skin::button::textOn);
    return findColour (over ? skin::button::textHover : skin::button::text);
}

void CHvButton::paintButton (juce::Graphics& g, bool over, bool down)
{
    const auto area = getLocalBounds().toFloat();
    const auto fillColour = getBackgroundColour (over, down);
    if (cornerSize > 0.0f)
    {
        g.setColour (fillColour);
        g.fillRoundedRectangle (area, cornerSize);
    }
    else
        g.fillAll (fillColour);

    const auto frameColour = findColour (getToggleState() ? skin::button::frameOn : skin::button::frame);
    if (! frameColour.isTransparent())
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
        return drawVerticalText (g);

    const auto area = getLocalBounds().reduced (5, 0);
    ::drawText (g, getButtonText(), area, justification);
    if (secondText.isNotEmpty())
    {
        g.setColour (findColour (over ? skin::button::secondTextHover : skin::button::secondText));
        ::drawText (g, secondText, area, juce::Justification::centredRight);
    }
}

// Draws the button's text with one character below the other.
void CHvButton::drawVerticalText (juce::Graphics& g)
{
    constexpr int roomForWideCharacters = 2;
    auto column = getLocalBounds().withTrimmedTop (topMargin).withX (sideMargin).withWidth (lineHeight);
    const auto caption = getButtonText();
    for (int i = 0; i < caption.length(); ++i)
    {
        const auto place = column.removeFromTop (lineHeight).expanded (roomForWideCharacters, 0);
        ::drawText (g, caption.substring (i, i + 1), place, juce::Justification::centred, false);
    }
}

juce::Colour CHvButtonEx::getBackgroundColour (bool over, bool down) const
{
    if (! isEnabled())
        return findColour (skin::window::disabledFill);
    if (getToggleState() || down)
        return findColour (skin::button::fillOn);
    return findColour (over ? skin::button::fillHover : skin::button::fill);
}

juce::Colour CHvButtonEx::getTextColour (bool over, bool down) const
{
    if (getToggleState() || down)
        return findColour (skin::button::textOn);
    return findColour (over ? skin::button::textHover : skin::button::text);
}

// For the most important button of a window: large, from red at the left to orange at the right, darker under the mouse and when pressed.
void GradientHvButton::styleAsMainButton()
{
    const juce::Colour left (0xfffc2b05), right (0xfffe733c), black = juce::Colours::black;
    setGradientColours ({ left, right }, { left.interpolatedWith (black, 0.2f), right.interpolatedWith (black, 0.2f) },
                        { left.darker (0.4f), right.darker (0.4f) });
    setFont (makeYaHeiFont (22.0f, juce::Font::bold));
    setCornerSize (3.0f);
    setColour (skin::button::disabledFill, juce::Colour (0xff999999));
    setColour (skin::button::disabledText, juce::Colours::white);
    setMouseCursor (juce::MouseCursor::PointingHandCursor);
}

void GradientHvButton::setGradientColours (std::array<juce::Colour, 2> normal, std::array<juce::Colour, 2> over, std::array<juce::Colour, 2> down)
{
    normalColours = normal;
    overColours = over;
    downColours = down;
    repaint();
}

void GradientHvButton::paintButton (juce::Graphics& g, bool over, bool down)
{
    auto colours = normalColours;
    if (down)
        colours = downColours;
    else if (over)
        colours = overColours;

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

SubHvButton::SubHvButton (const juce::String& caption, int newShape) : CHvButton (caption), shape (newShape) {}

void SubHvButton::setImages (const juce::Image& normal, const juce::Image& over, int newImagePlacement)
{
    normalImage = normal;
    overImage = over;
    imagePlacement = newImagePlacement;
    repaint();
}

int SubHvButton::getPreferredWidth() const { return getTextWidth (getFont(), getButtonText()) + 15 + normalImage.getWidth(); }

// The line around a button, or an empty path for the shapes without a line around them.
static juce::Path makeOutline (int shape, juce::Rectangle<float> buttonArea)
{
    const auto area = buttonArea.reduced (0.5f);         // so that the line lies on whole pixels
    juce::Path outline;
    if (shape == SubHvButton::rectangle)
        outline.addRectangle (area);
    else if (shape == SubHvButton::roundedOutline)
        outline.addRoundedRectangle (area, area.getHeight() / 2.0f);
    else if (shape == SubHvButton::tab)
    {
        constexpr float corner = 10.0f;
        constexpr bool isTopRound = false, isBottomRound = true;
        outline.addRoundedRectangle (area.getX(), area.getY(), area.getWidth(), area.getHeight(), corner, corner,
                                     isTopRound, isTopRound, isBottomRound, isBottomRound);
    }
    return outline;
}

void SubHvButton::paintButton (juce::Graphics& g, bool over, bool down)
{
    constexpr int margin = 6, gapBeforeText = 3, gapAfterText = 2, imageBelowMiddle = 1;
    const auto area = getLocalBounds().reduced (margin, 0);
    const int imageWidth = normalImage.getWidth();
    const bool hasImage = normalImage.isValid(), isImageLeft = imagePlacement == leftOfText;
    paintShape (g, over, down);
    if (hasImage)
    {
        const auto& image = (over || down) && overImage.isValid() ? overImage : normalImage;
        const int imageX = isImageLeft ? area.getX() : area.getRight() - imageWidth;
        g.setOpacity (1.0f);
        g.drawImageAt (image, imageX, (getHeight() - normalImage.getHeight()) / 2 + imageBelowMiddle);
    }

    const int usualTextColour = over ? skin::button::textHover : skin::button::text;             // also of a disabled button
    g.setColour (findColour (getToggleState() ? skin::button::textOn : usualTextColour));
    g.setFont (getFont());
    if (! hasImage)
        ::drawText (g, getButtonText(), getLocalBounds(), juce::Justification::centred);
    else if (isImageLeft)
        ::drawText (g, getButtonText(), area.withTrimmedLeft (imageWidth + gapBeforeText), juce::Justification::centredLeft);
    else
        ::drawText (g, getButtonText(), area.withTrimmedRight (imageWidth + gapAfterText), juce::Justification::centredRight);
}

// The background, with a line around it or below.
void SubHvButton::paintShape (juce::Graphics& g, bool over, bool down)
{
    const auto area = getLocalBounds().toFloat();
    const auto fillColour = getBackgroundColour (over, down);
    const auto lineColour = findColour (getToggleState() ? skin::button::frameOn : skin::button::frame);
    const auto outline = makeOutline (shape, area);
    if (! outline.isEmpty())
    {
        g.setColour (fillColour);
        g.fillPath (outline);
        g.setColour (lineColour);
        g.strokePath (outline, juce::PathStrokeType (1.0f));
        return;
    }

    constexpr float underlineMargin = 12.0f;
    g.fillAll (fillColour);
    g.setColour (lineColour);
    if (shape == underline)
        g.fillRect (area.reduced (underlineMargin, 0.0f).withTop (area.getBottom() - 2.0f).withHeight (1.0f));
    else if (shape == lineWhenOn && getToggleState())
        g.fillRect (area.withTop (area.getBottom() - 1.0f));
}

LearnFormulaButton::LearnFormulaButton (Kind newKind) : SubHvButton (newKind == learn ? "学指标"_s : "换指标"_s, rectangle), kind (newKind)
{
    setFont (makeYaHeiFont (16.0f));
    setWantsKeyboardFocus (false);
    lookAndFeelChanged();
}

// Takes the colours and pictures of the current skin.
void LearnFormulaButton::lookAndFeelChanged()
{
    using namespace skin;
    constexpr struct { int buttonColour, skinColour; } colours[] = {
        { juce::TextButton::textColourOnId, learnButton::textOn }, { button::text, learnButton::text }, { button::textHover, learnButton::textHover },
        { button::textOn, learnButton::textOn }, { button::fill, learnButton::fill }, { button::fillHover, learnButton::fillHover },
        { button::fillOn, learnButton::fillOn }, { button::frame, learnButton::frame }
    };
    for (auto& [buttonColour, skinColour] : colours)
        setColour (buttonColour, getLookAndFeel().findColour (skinColour));
    setColour (button::frameOn, juce::Colours::transparentBlack);

    constexpr int learnPicture = 28, learnPictureUnderMouse = 27, changePicture = 30, changePictureUnderMouse = 31;
    if (kind == learn)
        setImages (getEmbeddedImage (learnPicture), getEmbeddedImage (learnPictureUnderMouse));
    else
        setImages (getEmbeddedImage (changePicture), getEmbeddedImage (changePictureUnderMouse));
}

titleButton::titleButton (const juce::String& id) : juce::Button (id) { setWantsKeyboardFocus (false); }

void titleButton::setText (const juce::String& newText)
{
    text = newText;
    repaint();
}

void titleButton::paintButton (juce::Graphics& g, bool over, bool down)
{
    const bool isLit = over || down, isOrange = getToggleState() && style == orangeWhenOn;
    const bool isWatchListButton = getName() == "zixuan";
    g.setFont (makeYaHeiFont (16.0f));
    if (isWatchListButton)
        paintWatchListButton (g, isLit);
    else
        paintContent (g, isLit, isOrange);
    g.setColour (isOrange ? juce::Colour (orange) : findColour (skin::chartButton::frame));
    g.drawRect (getLocalBounds());
}

// "自选" with a plus sign while a click adds the share to the watch list, or a minus sign while a click removes it.
void titleButton::paintWatchListButton (juce::Graphics& g, bool isLit)
{
    g.fillAll (findColour (isLit ? skin::chartButton::myStockFillHover : skin::chartButton::myStockFill));
    g.setColour (findColour (isLit ? skin::chartButton::myStockTextHover : skin::chartButton::myStockText));
    auto textArea = getLocalBounds().reduced (5, 0);
    const auto signArea = textArea.removeFromRight (textArea.getWidth() / 3);
    drawText (g, "自选"_s, textArea, juce::Justification::centredLeft);

    constexpr int signSize = 9;
    const auto centre = signArea.withLeft (signArea.getRight() - signSize).getCentre();
    g.fillRect (centre.x - signSize / 2, centre.y, signSize, 1);
    const bool isPlus = text == "加自选"_s;
    if (isPlus)
        g.fillRect (centre.x, centre.y - signSize / 2, 1, signSize);
}

// Draws the button's text. The texts "+" and "-" are drawn as pictures.
void titleButton::paintContent (juce::Graphics& g, bool isLit, bool isOrange)
{
    g.fillAll (findColour (isLit ? skin::chartButton::fillHover : skin::chartButton::fill));
    if (text == "+" || text == "-")
    {
        constexpr int plusPicture = 17, litPlusPicture = 18, minusPicture = 19, litMinusPicture = 20;
        const int normalPicture = text == "+" ? plusPicture : minusPicture;
        const int litPicture = text == "+" ? litPlusPicture : litMinusPicture;
        g.drawImage (getEmbeddedImage (isLit ? litPicture : normalPicture), getLocalBounds().reduced (8, 3).toFloat(),
                     juce::RectanglePlacement::centred | juce::RectanglePlacement::onlyReduceInSize);
        return;
    }
    const auto textColour = findColour (getToggleState() ? skin::chartButton::textHighlighted : skin::chartButton::text);
    g.setColour (isOrange ? juce::Colour (orange) : textColour);
    drawText (g, text, getLocalBounds(), juce::Justification::centred);
}

NumberButton::NumberButton (const juce::StringArray& texts, const juce::String& chosenText)
{
    for (auto& text : texts)
    {
        const auto& buttonId = text;
        auto& button = *buttons.emplace_back (std::make_unique<titleButton> (buttonId));
        button.setText (text);
        button.style = titleButton::orangeWhenOn;
        button.setToggleState (text == chosenText, juce::dontSendNotification);
        button.onClick = [this, text] { runCallback (onChosen, text); };
        addAndMakeVisible (button);
    }
}

// Switches on the button with the chosen text, and the others off. The owner of the buttons knows which text is chosen.
void NumberButton::refreshToggles()
{
    if (getChosenText == nullptr)
        return;
    const auto chosenText = getChosenText();
    for (auto& button : buttons)
        button->setToggleState (button->getText() == chosenText, juce::dontSendNotification);
}

// The first button stands at the right end.
void NumberButton::resized()
{
    constexpr int buttonWidth = 30;
    auto area = getLocalBounds().reduced (0, 1);
    for (auto& button : buttons)
        button->setBounds (area.removeFromRight (buttonWidth));
}

CImageButton::CImageButton() : juce::ImageButton (juce::String())
{
    setClickingTogglesState (true);
    setMouseCursor (juce::MouseCursor::PointingHandCursor);
}

void CImageButton::setImages (const juce::Image& off, const juce::Image& on)
{
    offImage = off;
    onImage = on;
    showImageOfState();
}

void CImageButton::showImageOfState()
{
    const auto& image = getToggleState() ? onImage : offImage;
    setPictures (*this, image, image);
}

// The toolkit calls this also when the mouse comes, leaves or presses the button. Only switching on or off is reported.
void CImageButton::buttonStateChanged()
{
    const bool isSwitchedOn = getToggleState();
    if (isSwitchedOn == wasOn)
        return;
    wasOn = isSwitchedOn;
    showImageOfState();
    runCallback (onToggleChanged, isSwitchedOn);
}
