#include "widgets/Toggles.h"

#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"

#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int imageGap = 4, secondTextGap = 2, captionGap = 2;
constexpr int radioPictures = 48, checkPictures = 49, crossPictures = 61;

// Gives a button one picture for when it is off, and one for when it is on or pressed. Both keep their own size.
void setUnscaledPictures (juce::ImageButton& button, const juce::Image& off, const juce::Image& on)
{
    constexpr bool resizesButton = false, scalesPictures = false, keepsProportions = true;
    constexpr float opaque = 1.0f;
    const juce::Colour noOverlay;
    button.setImages (resizesButton, scalesPictures, keepsProportions, off, opaque, noOverlay, off, opaque, noOverlay, on, opaque, noOverlay);
}

// The picture that names a kind of choice, such as 技术 or 资金. 0: there is no such kind.
int findKindPicture (const juce::String& kind)
{
    static constexpr struct { const char* kind; int picture; } kinds[] = {
        { "技术", 108 }, { "上涨状态", 109 }, { "下跌状态", 110 }, { "震荡状态", 111 }, { "资金", 112 }, { "组合", 113 }
    };
    for (const auto& entry : kinds)
        if (kind == juce::CharPointer_UTF8 (entry.kind))
            return entry.picture;
    return 0;
}
}

//======================================================================================================================
CToggleButton::CToggleButton (const juce::String& caption, const juce::String& newSecondText, const juce::String& newKey)
    : juce::ToggleButton (caption), secondText (newSecondText), key (newKey)
{
    setFont (makeYaHeiFont (17.0f));
    loadPictures();
}

CToggleButton::CToggleButton (const ToggleImages& newImages, const juce::String& caption)
    : juce::ToggleButton (caption), images (newImages), hasImagesOfOwner (true)
{
    setFont (makeYaHeiFont (17.0f));
}

// Takes the pictures of the present skin, unless the owner has given others.
void CToggleButton::loadPictures()
{
    const auto pictures = findPictures (checkPictures);
    if (hasImagesOfOwner || pictures.empty())
        return;
    const auto &off = pictures[0], &offUnderMouse = pictures[1], &on = pictures[2];
    images = { on, off, offUnderMouse };
}

// The user presses a key while this check box has the keyboard. The space bar does what a click does. So does Return,
// by the toolkit's keyPressed, unless the owner has another use for it (onReturnKey).
bool CToggleButton::keyPressed (const juce::KeyPress& pressed)
{
    if (isEnabled() && onReturnKey != nullptr && pressed.isKeyCode (juce::KeyPress::returnKey))
        onReturnKey();
    else if (isEnabled() && pressed == juce::KeyPress (juce::KeyPress::spaceKey))
        triggerClick();
    else
        return juce::ToggleButton::keyPressed (pressed);

    // Tells the toolkit that the key was used.
    return true;
}

// Sets the font of the caption. The second text behind the caption is somewhat smaller.
void CToggleButton::setFont (const juce::Font& newFont)
{
    font = newFont;
    fontOfSecondText = font.withHeight (font.getHeight() * 0.8f);
    repaint();
}

// The width that the box needs with its caption, and with the smaller second text if there is one.
int CToggleButton::getSuitWidth() const
{
    const int width = images.off.getWidth() + imageGap + getTextWidth (font, getButtonText()) + 1;
    return secondText.isEmpty() ? width : width + secondTextGap + getTextWidth (fontOfSecondText, secondText);
}

void CToggleButton::paintButton (juce::Graphics& g, bool over, bool)
{
    const auto& imageWhenOff = over ? images.offOver : images.off;
    const auto& image = getToggleState() ? images.on : imageWhenOff;
    if (image.isValid())
        g.drawImageAt (image, 0, (getHeight() - image.getHeight()) / 2);

    const auto textArea = getLocalBounds().withTrimmedLeft (images.off.getWidth() + imageGap);
    g.setColour (findColour (textColourId).withMultipliedAlpha (isEnabled() ? 1.0f : 0.5f));
    g.setFont (font);
    drawText (g, getButtonText(), textArea, juce::Justification::centredLeft);
    if (secondText.isNotEmpty())
    {
        g.setFont (fontOfSecondText);
        drawText (g, secondText, textArea, juce::Justification::bottomRight);
    }
}

//======================================================================================================================
struct CRadioButton::Caption : juce::Label
{
    // The text beside the mark of a radio button.
    explicit Caption (const juce::String& text) : juce::Label ({}, text)
    {
        setBorderSize ({});
        setJustificationType (juce::Justification::centredLeft);
        setFont (makeYaHeiFont (17.0f));
        setMinimumHorizontalScale (1.0f);                // a long text is cut rather than squeezed
        updateColour();
    }

    void mouseUp (const juce::MouseEvent& event) override
    {
        juce::Label::mouseUp (event);
        const bool isReleasedOverCaption = contains (event.getPosition());
        if (isReleasedOverCaption && onClick != nullptr)
            onClick();
    }

    // Blue under the mouse. Otherwise the colour that the owner has chosen, or that of the skin if he hasn't.
    void updateColour()
    {
        const auto usualColour = ownColour.isTransparent() ? getSkinColour (skin::selection::text) : ownColour;
        setColour (textColourId, isUnderMouse ? juce::Colour (0xff169dff) : usualColour);
    }

    void lookAndFeelChanged() override
    {
        updateColour();
        runCallback (onNewSkin);
    }

    std::function<void()> onClick, onNewSkin;
    juce::Colour ownColour;
    bool isUnderMouse = false;
};

// Makes a radio button. Of those with the same groupId, only one is on. Its mark is a button of its own beside the
// caption, and a click on the caption does what a click on the mark does.
CRadioButton::CRadioButton (int groupId, bool isOnAtFirst, const juce::String& text)
    : mark (std::make_unique<juce::ImageButton>()), caption (std::make_unique<Caption> (text))
{
    loadMarkPictures();
    mark->setClickingTogglesState (true);
    mark->setRadioGroupId (groupId, juce::dontSendNotification);
    mark->setToggleState (isOnAtFirst, juce::dontSendNotification);

    // The toolkit also calls mark->onClick when another button of the group was chosen, which has turned this one off.
    mark->onClick = [this]
    {
        const bool isChosen = mark->getToggleState();
        if (isChosen)
            runCallback (onClick);
    };
    caption->onClick = [this] { mark->triggerClick(); };

    // Each skin of the program (dark or light) has its own pictures.
    caption->onNewSkin = [this] { loadMarkPictures(); };

    // The caption lights up while the mouse is over either part.
    mark->addMouseListener (this, true);
    caption->addMouseListener (this, true);
}

void CRadioButton::loadMarkPictures()
{
    const auto pictures = findPictures (radioPictures);
    if (pictures.empty())
        return;
    const auto &off = pictures[0], &on = pictures[1];
    setUnscaledPictures (*mark, off, on);
    markSize = on.getWidth();
}

CRadioButton::~CRadioButton()
{
    mark->removeMouseListener (this);
    caption->removeMouseListener (this);
}

void CRadioButton::addToParent (juce::Component* parent)
{
    if (parent == nullptr)
        return;
    parent->addAndMakeVisible (*mark);
    parent->addAndMakeVisible (*caption);
}

void CRadioButton::setBounds (int x, int y, int width, int height)
{
    mark->setBounds (x, y + (height - markSize) / 2, markSize, markSize);
    caption->setBounds (x + markSize + captionGap, y, width - markSize - captionGap, height);
}

int CRadioButton::getPreferredWidth() const { return captionGap + getTextWidth (caption->getFont(), caption->getText()) + markSize; }

juce::Rectangle<int> CRadioButton::getBounds() const
{
    return { mark->getX(), mark->getY(), caption->getWidth() + mark->getWidth() + captionGap, caption->getHeight() };
}

juce::String CRadioButton::getText() const { return caption->getText(); }
void CRadioButton::setEnabled (bool enabled)
{
    mark->setEnabled (enabled);
    caption->setEnabled (enabled);
}

void CRadioButton::setToggleState (bool on) { mark->setToggleState (on, juce::dontSendNotification); }
bool CRadioButton::getToggleState() const { return mark->getToggleState(); }
void CRadioButton::triggerClick() { mark->triggerClick(); }
void CRadioButton::setFont (const juce::Font& font) { caption->setFont (font); }

void CRadioButton::setTextColour (juce::Colour colour)
{
    caption->ownColour = colour;
    caption->updateColour();
}

// Over the mark or the caption, the caption lights up.
void CRadioButton::mouseEnter (const juce::MouseEvent&)
{
    caption->isUnderMouse = mark->isEnabled();
    caption->updateColour();
}

void CRadioButton::mouseExit (const juce::MouseEvent&)
{
    caption->isUnderMouse = false;
    caption->updateColour();
}

//======================================================================================================================
// A picture after the caption names the kind of the choice. The picture's place stays empty if there is no such kind.
CImgRadioButton::CImgRadioButton (int groupId, bool isOnAtFirst, const juce::String& text, const juce::String& kind)
    : CRadioButton (groupId, isOnAtFirst, text)
{
    kindPicture.id = findKindPicture (kind);
    kindPicture.setImagePlacement (juce::RectanglePlacement::centred);
    if (const auto picture = findPicture (kindPicture.id); picture.isValid())
    {
        kindPicture.setImage (picture);
        kindWidth = picture.getWidth();
        kindHeight = picture.getHeight();
    }
}

// Takes the picture of the present skin. If the skin has no such picture, the former one stays.
void CImgRadioButton::KindPicture::lookAndFeelChanged()
{
    if (const auto picture = findPicture (id); picture.isValid())
        setImage (picture);
}

void CImgRadioButton::addToParent (juce::Component* parent)
{
    CRadioButton::addToParent (parent);
    if (parent != nullptr)
        parent->addAndMakeVisible (kindPicture);
}

// Places the mark and the caption, and behind them the picture that names the kind of the choice.
void CImgRadioButton::setBounds (int x, int y, int width, int height)
{
    CRadioButton::setBounds (x, y, width - captionGap - kindWidth, height);
    kindPicture.setBounds (x + width - kindWidth, y + height - kindHeight, kindWidth, kindHeight);
}

int CImgRadioButton::getPreferredWidth() const { return CRadioButton::getPreferredWidth() + kindWidth + captionGap; }

juce::Rectangle<int> CImgRadioButton::getBounds() const
{
    const auto bounds = CRadioButton::getBounds();
    return bounds.withWidth (bounds.getWidth() + captionGap + kindPicture.getWidth());
}

//======================================================================================================================
// Makes a caption with a cross before it, by which the user can take the caption away. The cross shows while the
// mouse is over the caption or the cross, or as long as showCross() keeps it.
COffButton::COffButton (const juce::String& caption, juce::Colour textColour) : captionButton (caption, CHvButton::horizontalText)
{
    // The caption has no background, and keeps its colour under the mouse.
    captionButton.setFont (makeYaHeiFont (20.0f));
    for (int id : { skin::button::fill, skin::button::fillHover })
        captionButton.setColour (id, juce::Colours::transparentBlack);
    for (int id : { skin::button::text, skin::button::textHover, skin::button::textOn })
        captionButton.setColour (id, textColour);

    // The cross appears and disappears when the mouse enters or leaves one of the parts.
    constexpr bool alsoOverParts = true;
    addMouseListener (this, alsoOverParts);
    addAndMakeVisible (captionButton);

    // The cross looks the same while it is pressed.
    if (const auto picture = findPicture (crossPictures); picture.isValid())
    {
        setUnscaledPictures (cross, picture, picture);
        crossWidth = picture.getWidth();
    }

    // A click on the cross tells the owner to take the caption away.
    cross.onClick = [this] { runCallback (onOff, captionButton.getButtonText()); };

    // Unlike addAndMakeVisible, this leaves the cross hidden at first.
    addChildComponent (cross);
}

COffButton::~COffButton() { removeMouseListener (this); }

void COffButton::mouseEnter (const juce::MouseEvent&) { updateCross(); }
void COffButton::mouseExit (const juce::MouseEvent&) { updateCross(); }

// The cross stays while the mouse is between it and the caption. The toolkit's isMouseOver wouldn't do: it forgets the mouse when the cross
// appears right under that.
void COffButton::updateCross() { cross.setVisible (isCrossKept || reallyContains (getMouseXYRelative().toFloat(), true)); }

void COffButton::showCross (bool shown)
{
    isCrossKept = shown;
    updateCross();
}

int COffButton::getPreferredWidth() const { return getTextWidth (captionButton.getFont(), captionButton.getButtonText()) + crossWidth + 11; }

void COffButton::resized()
{
    captionButton.setBounds (getLocalBounds().withTrimmedLeft (crossWidth));
    cross.setBounds (0, (getHeight() - crossWidth) / 2, crossWidth, crossWidth);
}
