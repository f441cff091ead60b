#include "info/LiveOverlay.h"

#include "constants/ConstantText.h"
#include "widgets/Fonts.h"

namespace
{
struct StateLook { ConstantText text; juce::uint32 colour; bool canBeClicked; };
constexpr StateLook stateLooks[] { { "", 0, false }, { "解盘中", 0xffff0000, true }, { "未开始", 0xff31384b, false },
                                   { "文件上传中", 0xff31384b, false }, { "回看", 0xffff6600, true } };

const StateLook& lookOf (LiveStateButton::State state) { return stateLooks[static_cast<size_t> (state)]; }
}

void LiveStateButton::setState (State newState)
{
    state = newState;
    setButtonText (lookOf (state).text);
    setMouseCursor (lookOf (state).canBeClicked ? juce::MouseCursor::PointingHandCursor : juce::MouseCursor::NormalCursor);
    repaint();
}

// The characters of the caption stand a little apart, so each is drawn alone.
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

// Shows another lesson. The button tells whether the lesson is on, hasn't begun or can be watched as a recording.
void MengcengComponent::setLiveInfo (const LiveInfo& lesson)
{
    using State = LiveStateButton::State;
    info = lesson;
    repaint();
    if (lesson.status == LiveInfo::live)
        stateButton.setState (State::live);
    else if (lesson.status == LiveInfo::notBegun)
        stateButton.setState (State::notBegun);
    else if (lesson.status == LiveInfo::over && lesson.hasvod == LiveInfo::recorded)
        stateButton.setState (State::recorded);
    else if (lesson.status == LiveInfo::over && lesson.hasvod == LiveInfo::beingUploaded)
        stateButton.setState (State::uploading);
}

// The title is at the top. Below are the teacher's name and the time, side by side, and the button.
void MengcengComponent::resized()
{
    constexpr int leftMargin = 24, gap = 10, nicknameWidth = 134, buttonWidth = 122, buttonHeight = 40;
    auto area = getLocalBounds().withTrimmedLeft (leftMargin);
    titleArea = area.removeFromTop (getHeight() / 3);
    area.removeFromTop (gap);
    auto row = area.removeFromTop (getHeight() / 6);
    nicknameArea = row.removeFromLeft (nicknameWidth);
    row.removeFromLeft (gap);
    timeArea = row;

    const auto placeOfButton = area.removeFromLeft (buttonWidth);
    const int freeHeight = juce::jmax (0, placeOfButton.getHeight() - buttonHeight);
    stateButton.setBounds (placeOfButton.reduced (0, freeHeight / 2));
}

// Writes in white what the lesson is about. The picture below is dark at the top left corner, and grows lighter from there.
void MengcengComponent::paint (juce::Graphics& g)
{
    constexpr bool isRadial = true;
    constexpr int largestTitle = 48;
    g.setGradientFill ({ juce::Colours::black, 0.0f, 0.0f, juce::Colours::transparentBlack,
                         static_cast<float> (getWidth()), static_cast<float> (getHeight()) / 2, isRadial });
    g.fillAll();

    g.setColour (juce::Colours::white);
    g.setFont (makeYaHeiFont (static_cast<float> (juce::jmin (largestTitle, titleArea.getHeight()))));
    drawText (g, info.title, titleArea, juce::Justification::bottomLeft, false);
    g.setFont (makeYaHeiFont (20.0f));
    drawText (g, "主讲人："_s + info.nickname, nicknameArea, juce::Justification::centredLeft, true);
    drawText (g, info.start + "-" + info.end, timeArea, juce::Justification::centredLeft, false);
}
