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

void setButtonImages (juce::ImageButton& button, const juce::Image& off, const juce::Image& over, const juce::Image& on)
{
    button.setImages (false, false, true, off, 1.0f, {}, over, 1.0f, {}, on, 1.0f, {});
}
}

//======================================================================================================================
CToggleButton::CToggleButton (const juce::String& caption, const juce::String& newSecondText, const juce::String& newKey)
    : juce::ToggleButton (caption), secondText (newSecondText), key (newKey)
{
    setFont (makeYaHeiFont (17.0f));
    CToggleButton::lookAndFeelChanged();
}

CToggleButton::CToggleButton (const ToggleImages& newImages, const juce::String& caption)
    : juce::ToggleButton (caption), images (newImages), ownImages (true)
{
    setFont (makeYaHeiFont (17.0f));
}

void CToggleButton::lookAndFeelChanged()
{
    if (! ownImages)
        if (const auto loaded = findPictures (checkPictures); ! loaded.empty())
            images = { .on = loaded[2], .off = loaded[0], .offOver = loaded[1] };
}

bool CToggleButton::keyPressed (const juce::KeyPress& pressed)
{
    if (isEnabled() && onReturnKey != nullptr && pressed.isKeyCode (juce::KeyPress::returnKey))
        onReturnKey();
    else if (isEnabled() && pressed == juce::KeyPress (juce::KeyPress::spaceKey))
        triggerClick();
    else
        return juce::ToggleButton::keyPressed (pressed);
    return true;
}

void CToggleButton::setFont (const juce::Font& newFont)
{
    font = newFont;
    secondFont = font.withHeight (font.getHeight() * 0.8f);
    repaint();
}

int CToggleButton::getSuitWidth() const
{
    const int width = images.off.getWidth() + imageGap + getTextWidth (font, getButtonText()) + 1;
    return secondText.isEmpty() ? width : width + secondTextGap + getTextWidth (secondFont, secondText);
}

void CToggleButton::paintButton (juce::Graphics& g, bool over, bool)
{
    const auto& image = getToggleState() ? images.on : over ? images.offOver : images.off;
    if (image.isValid())
        g.drawImageAt (image, 0, (getHeight() - image.getHeight()) / 2);

    const auto area = getLocalBounds().withTrimmedLeft (images.off.getWidth() + imageGap);
    g.setColour (findColour (textColourId).withMultipliedAlpha (isEnabled() ? 1.0f : 0.5f));
    g.setFont (font);
    drawText (g, getButtonText(), area, juce::Justification::centredLeft);
    if (secondText.isNotEmpty())
    {
        g.setFont (secondFont);
        drawText (g, secondText, area, juce::Justification::bottomRight);
    }
}

//======================================================================================================================
struct CRadioButton::Caption : juce::Label
{
    explicit Caption (const juce::String& text) : juce::Label ({}, text)
    {
        setBorderSize ({});
        setJustificationType (juce::Justification::centredLeft);
        setFont (makeYaHeiFont (17.0f));
        setMinimumHorizontalScale (1.0f);
        updateColour();
    }

    void mouseUp (const juce::MouseEvent& event) override
    {
        juce::Label::mouseUp (event);
        if (contains (event.getPosition()) && onClick != nullptr)
            onClick();
    }

    // Under the mouse a colour of its own, else the owner's, else the skin's.
    void updateColour()
    {
        setColour (textColourId, over                        ? juce::Colour (0xff169dff)
                                 : ownColour.isTransparent() ? getSkinColour (skin::selection::text)
                                                             : ownColour);
    }

    void lookAndFeelChanged() override
    {
        updateColour();
        runCallback (onNewSkin);
    }

    std::function<void()> onClick, onNewSkin;
    juce::Colour ownColour;
    bool over = false;
};

CRadioButton::CRadioButton (int groupId, bool on, const juce::String& text)
    : mark (std::make_unique<juce::ImageButton>()), caption (std::make_unique<Caption> (text))
{
    const auto showPictures = [this]
    {
        if (const auto images = findPictures (radioPictures); ! images.empty())
        {
            setButtonImages (*mark, images[0], images[0], images[1]);
            markSize = images[1].getWidth();
        }
    };
    showPictures();
    caption->onNewSkin = showPictures;
    mark->setClickingTogglesState (true);
    mark->setRadioGroupId (groupId, juce::dontSendNotification);
    mark->setToggleState (on, juce::dontSendNotification);
    mark->onClick = [this]
    {
        if (mark->getToggleState())
            runCallback (onClick);
    };
    caption->onClick = [this] { mark->triggerClick(); };
    mark->addMouseListener (this, true);
    caption->addMouseListener (this, true);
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

void CRadioButton::mouseEnter (const juce::MouseEvent&)
{
    caption->over = mark->isEnabled();
    caption->updateColour();
}

void CRadioButton::mouseExit (const juce::MouseEvent&)
{
    caption->over = false;
    caption->updateColour();
}

//======================================================================================================================
CImgRadioButton::CImgRadioButton (int groupId, bool on, const juce::String& text, const juce::String& plate)
    : CRadioButton (groupId, on, text)
{
    static constexpr struct { const char* plate; int picture; } plates[] = {
        { "技术", 108 }, { "上涨状态", 109 }, { "下跌状态", 110 }, { "震荡状态", 111 }, { "资金", 112 }, { "组合", 113 }
    };
    icon.setImagePlacement (juce::RectanglePlacement::centred);
    for (auto& entry : plates)
        if (plate == juce::CharPointer_UTF8 (entry.plate))
            if (const auto images = findPictures (entry.picture); ! images.empty())
            {
                icon.picture = entry.picture;
                icon.setImage (images[0]);
                iconWidth = images[0].getWidth();
                iconHeight = images[0].getHeight();
            }
}

void CImgRadioButton::Plate::lookAndFeelChanged()
{
    if (const auto images = findPictures (picture); ! images.empty())
        setImage (images[0]);
}

void CImgRadioButton::addToParent (juce::Component* parent)
{
    CRadioButton::addToParent (parent);
    if (parent != nullptr)
        parent->addAndMakeVisible (icon);
}

void CImgRadioButton::setBounds (int x, int y, int width, int height)
{
    const int rest = width - captionGap - iconWidth;
    CRadioButton::setBounds (x, y, rest, height);
    icon.setBounds (x + rest + captionGap, y + height - iconHeight, iconWidth, iconHeight);
}

int CImgRadioButton::getPreferredWidth() const { return CRadioButton::getPreferredWidth() + iconWidth + captionGap; }

juce::Rectangle<int> CImgRadioButton::getBounds() const
{
    const auto bounds = CRadioButton::getBounds();
    return bounds.withWidth (bounds.getWidth() + captionGap + icon.getWidth());
}

//======================================================================================================================
COffButton::COffButton (const juce::String& caption, juce::Colour textColour) : captionButton (caption, 0)
{
    captionButton.setFont (makeYaHeiFont (20.0f));
    for (int id : { skin::button::fill, skin::button::fillOver })
        captionButton.setColour (id, juce::Colours::transparentBlack);
    for (int id : { skin::button::text, skin::button::textOver, skin::button::textOn })
        captionButton.setColour (id, textColour);
    addMouseListener (this, true);
    addAndMakeVisible (captionButton);

    if (const auto images = findPictures (crossPictures); ! images.empty())
    {
        setButtonImages (offMark, images[0], images[0], images[0]);
        markWidth = images[0].getWidth();
    }
    offMark.onClick = [this]
    {
        runCallback (onOff, captionButton.getButtonText());
    };
    addChildComponent (offMark);
}

COffButton::~COffButton() { removeMouseListener (this); }

void COffButton::mouseEnter (const juce::MouseEvent&) { updateMark(); }
void COffButton::mouseExit (const juce::MouseEvent&) { updateMark(); }

// The cross stays while the mouse is between it and the caption. Not isMouseOver(): that one forgets the mouse when the cross
// appears right under it.
void COffButton::updateMark() { offMark.setVisible (isMarkKept || reallyContains (getMouseXYRelative().toFloat(), true)); }

void COffButton::showCross (bool shown)
{
    isMarkKept = shown;
    updateMark();
}

int COffButton::getPreferredWidth() const { return getTextWidth (captionButton.getFont(), captionButton.getButtonText()) + markWidth + 11; }

void COffButton::resized()
{
    captionButton.setBounds (getLocalBounds().withTrimmedLeft (markWidth));
    offMark.setBounds (0, (getHeight() - markWidth) / 2, markWidth, markWidth);
}
