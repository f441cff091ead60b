#include "info/LiveOverlay.h"

#include "constants/ConstantText.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"

namespace
{
struct StateLook { ConstantText text; juce::uint32 colour; bool isLink; };
constexpr StateLook stateLooks[] { { "", 0, false }, { "解盘中", 0xffff0000, true }, { "未开始", 0xff31384b, false },
                                   { "文件上传中", 0xff31384b, false }, { "回看", 0xffff6600, true } };

const StateLook& lookOf (LiveStateButton::State state) { return stateLooks[static_cast<size_t> (state)]; }
}

LiveStateButton::LiveStateButton() : juce::Button ({}) {}

void LiveStateButton::setState (State newState)
{
    state = newState;
    setButtonText (lookOf (state).text);
    setMouseCursor (lookOf (state).isLink ? juce::MouseCursor::PointingHandCursor : juce::MouseCursor::NormalCursor);
    repaint();
}

// The caption is drawn character by character, as they stand a little apart.
void LiveStateButton::paintButton (juce::Graphics& g, bool, bool)
{
    constexpr int fontHeight = 20, space = 2, pitch = fontHeight + space;
    g.setColour (juce::Colour (lookOf (state).colour));
    g.fillRoundedRectangle (getLocalBounds().toFloat(), 6.0f);
    g.setColour (juce::Colours::white);
    g.setFont (makeYaHeiFont (fontHeight));
    const auto caption = getButtonText();
    const int captionWidth = pitch * caption.length() - space;
    int x = (getWidth() - captionWidth) / 2;
    for (const auto character : caption)
    {
        drawText (g, juce::String::charToString (character), x, 0, fontHeight, getHeight(), juce::Justification::centred, false);
        x += pitch;
    }
}

//======================================================================================================================
MengcengComponent::MengcengComponent()
{
    addAndMakeVisible (stateButton);
    stateButton.onClick = [this]
    {
        const auto state = stateButton.getState();
        const SafePointer self (this);
        runCallback (onStateClicked);
        if (self == nullptr)
            return;
        if (state == LiveStateButton::State::live)
            runCallback (onEnterRoom);
        else if (state == LiveStateButton::State::recorded)
            runCallback (onPlayback);
    };
}

// The button tells whether the lesson is on, hasn't begun or can be watched as a recording.
void MengcengComponent::setLiveInfo (const LiveInfo& newInfo)
{
    using State = LiveStateButton::State;
    info = newInfo;
    const bool isRecorded = info.hasvod == 1, isBeingUploaded = info.hasvod == 0;
    if (info.status == LiveInfo::live)
        stateButton.setState (State::live);
    else if (info.status == LiveInfo::notBegun)
        stateButton.setState (State::notBegun);
    else if (info.status == LiveInfo::over && isRecorded)
        stateButton.setState (State::recorded);
    else if (info.status == LiveInfo::over && isBeingUploaded)
        stateButton.setState (State::uploading);
    repaint();
}

void MengcengComponent::resized()
{
    constexpr int gap = 10, nicknameWidth = 134, buttonWidth = 122, buttonHeight = 40;
    auto area = getLocalBounds().withTrimmedLeft (24);
    titleArea = area.removeFromTop (getHeight() / 3);
    area.removeFromTop (gap);
    auto row = area.removeFromTop (getHeight() / 6);
    nicknameArea = row.removeFromLeft (nicknameWidth);
    row.removeFromLeft (gap);
    timeArea = row;
    const auto button = area.removeFromLeft (buttonWidth);
    stateButton.setBounds (button.reduced (0, juce::jmax (0, (button.getHeight() - buttonHeight) / 2)));
}

void MengcengComponent::paint (juce::Graphics& g)
{
    g.setGradientFill ({ juce::Colours::black, 0.0f, 0.0f, juce::Colours::black.withAlpha (0.0f),
                         static_cast<float> (getWidth()), static_cast<float> (getHeight()) / 2, true });
    g.fillAll();

    g.setColour (juce::Colours::white);
    g.setFont (makeYaHeiFont (static_cast<float> (juce::jmin (48, titleArea.getHeight()))));     // low panels have a smaller title
    drawText (g, info.title, titleArea, juce::Justification::bottomLeft, false);
    g.setFont (makeYaHeiFont (20.0f));
    drawText (g, "主讲人："_s + info.nickname, nicknameArea, juce::Justification::centredLeft, true);
    drawText (g, info.start + "-" + info.end, timeArea, juce::Justification::centredLeft, false);
}
