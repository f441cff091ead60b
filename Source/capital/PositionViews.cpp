#include "capital/PositionViews.h"

#include <cmath>

#include "constants/ConstantText.h"
#include "constants/Literals.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"
#include "widgets/Placeholders.h"

namespace
{
constexpr int gaugeWidth = 214, gaugeHeight = 127, gaugeTop = 62, arcHeight = 87, arcTop = 10, arcRadius = 84;
constexpr int bannerPicture = 89, housePicture = 90, filledTenth = 91, tenthsPicture = 92;
constexpr int emptyPicture = 93, numberOnePicture = 94;  // the words for "hold nothing"; the numbers 1 to 9
const juce::Colour darkText (0xff333333), greyText (0xff999999);

struct Level { int highest; ConstantText text; juce::uint32 colour; };           // up to that score
struct Gauge { ConstantText title; int picture; std::vector<Level> levels; };

// The title of each gauge, the number of its picture, and its levels. A level has its highest score, what it means, and a colour.
const Gauge& gaugeOf (PositionAspect aspect)
{
    constexpr juce::uint32 veryLow = 0xff418c51, low = 0xff97dd99, middle = 0xfffcc792, high = 0xffff7070, veryHigh = 0xffd10000;
    static const Gauge gauges[]
    {
        { "市场情绪", 103,
          { { -80, "市场情绪很悲观", veryLow }, { -50, "市场情绪偏悲观", low }, { 50, "市场情绪一般", middle },
            { 80, "市场情绪偏乐观", high }, { 100, "市场情绪很乐观", veryHigh } } },
        { "大盘走势", 104,
          { { -100, "大盘走势偏空头", veryLow }, { 0, "大盘走势偏震荡", middle }, { 100, "大盘走势偏多头", veryHigh } } },
        { "资金表现", 105,
          { { -80, "空头资金表现活跃", veryLow }, { 79, "资金表现一般", middle }, { 100, "多头资金表现活跃", veryHigh } } },
        { "基本面", 106,
          { { -81, "市场整体基本面极差", veryLow }, { -40, "市场整体基本面较差", low }, { 40, "市场整体基本面一般", middle },
            { 79, "市场整体基本面更好", high }, { 100, "市场整体基本面极佳", veryHigh } } },
    };
    return gauges[(size_t) aspect];
}

// In large letters, how many tenths of one's capital to hold: "none", "all", or a number and the word for tenths.
void drawTenthsInWords (juce::Graphics& g, int tenths, juce::Point<int> place)
{
    if (tenths <= 0)
        return g.drawImageAt (findPicture (emptyPicture), place.x, place.y);
    if (tenths >= 10)
        return g.drawImageAt (loadImageFile ("fullcang"), place.x, place.y);
    const auto number = findPicture (numberOnePicture + tenths - 1);
    g.drawImageAt (number, place.x, place.y);
    g.drawImageAt (findPicture (tenthsPicture), place.x + number.getWidth() + 1, place.y);
}
}

void drawPositionTitle (juce::Graphics& g, const juce::String& title, int y)
{
    const auto font = makeYaHeiFont (24.0f);
    const auto height = (int) font.getHeight();
    g.setColour (juce::Colours::black);
    g.setFont (font);
    drawText (g, title, 45, y, getTextWidth (font, title), height, juce::Justification::topLeft, false);
    g.setColour (juce::Colour (0xff169dff));
    g.fillRoundedRectangle (30.0f, (float) y, 5.0f, (float) height, 2.5f);
}

// What a score from -100 to 100 means, in words and as a colour. Both are empty if it means nothing.
PositionLevel getPositionLevel (PositionAspect aspect, int score)
{
    const auto& levels = gaugeOf (aspect).levels;
    const auto level = std::ranges::find_if (levels, [score] (const Level& candidate) { return score <= candidate.highest; });
    if (score < -100 || level == levels.end())
        return {};
    if (aspect == PositionAspect::trend && score != level->highest)              // the trend is only ever -100, 0 or 100
        return {};
    return { level->text, juce::Colour (level->colour) };
}

//======================================================================================================================
PositionImageCom::PositionImageCom (PositionAspect itsAspect) : aspect (itsAspect) { setInterceptsMouseClicks (false, false); }

// A score that isn't known (noScore) leaves the former one on show.
void PositionImageCom::setScore (int newScore)
{
    if (newScore == noScore || newScore == score)
        return;
    score = newScore;
    repaint();
}

// Where the marker of a score stands on the half circle of the gauge, from -100 at the left end to 100 at the right end.
juce::Point<int> PositionImageCom::getMarkerOffset (int score)
{
    const double angle = (score + 100) / 200.0 * juce::MathConstants<double>::pi;
    return { -(int) std::lround (std::cos (angle) * arcRadius), -(int) std::lround (std::sin (angle) * arcRadius) };
}

// A half circle with a title. Its left end stands for the score -100, its right end for 100.
void PositionImageCom::paint (juce::Graphics& g)
{
    auto area = getLocalBounds().withTrimmedTop (arcTop);
    const auto halfCircle = area.removeFromTop (arcHeight).reduced (20, 0);
    const auto& gauge = gaugeOf (aspect);
    g.drawImage (findPicture (gauge.picture), halfCircle.toFloat(), juce::RectanglePlacement::centred);
    g.setColour (darkText);
    g.setFont (makeYaHeiFont (24.0f));
    drawText (g, gauge.title, halfCircle.withTrimmedTop (halfCircle.getHeight() - 30), juce::Justification::centred, false);

    area.removeFromTop (12);                             // the marker reaches so far down
    g.setColour (greyText);
    g.setFont (makeYaHeiFont (18.0f));
    drawText (g, "-100", area.removeFromLeft (40), juce::Justification::centred, false);
    drawText (g, "100", area.removeFromRight (40), juce::Justification::centredLeft, false);
    if (score != noScore)
        drawScore (g, halfCircle, area.expanded (10, 0));
}

// Writes the score into the half circle and its meaning below, and marks its place on the curve.
void PositionImageCom::drawScore (juce::Graphics& g, juce::Rectangle<int> halfCircle, juce::Rectangle<int> areaBelow) const
{
    const auto level = getPositionLevel (aspect, score);
    g.setColour (greyText);
    g.setFont (makeYaHeiFont (16.0f));
    drawText (g, level.text, areaBelow, juce::Justification::centred, false);

    const auto middleRow = halfCircle.withSizeKeepingCentre (halfCircle.getWidth(), 36).translated (0, -2);
    g.setColour (level.colour);
    g.setFont (makeYaHeiFont (36.0f));
    drawText (g, juce::String (score), middleRow, juce::Justification::centred, false);

    const auto marker = juce::Point<int> (halfCircle.getCentreX(), halfCircle.getBottom()) + getMarkerOffset (score);
    g.setColour (juce::Colours::white);
    g.fillEllipse (juce::Rectangle<int> (30, 30).withCentre (marker).toFloat());
    g.setColour (level.colour);
    g.fillEllipse (juce::Rectangle<int> (16, 16).withCentre (marker).toFloat());
}

//======================================================================================================================
PositionAnalysis::PositionAnalysis (PositionData& positionData) : data (positionData)
{
    for (auto& gauge : gauges)
        addAndMakeVisible (gauge);
    changes = positionData.scoresChanged.subscribe ([this]
    {
        const auto& scores = data.getScores();
        const int values[] { scores.sentiment, scores.trend, scores.getCapitalSum(), scores.fundamentals };
        for (size_t i = 0; i < gauges.size(); ++i)
            gauges[i].setScore (values[i]);
        repaint();
    });
}

void PositionAnalysis::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    drawPositionTitle (g, "仓位分析"_s, 24);
    if (data.lacksScores())
        drawFailure (g, getLocalBounds().withHeight (gaugeTop), greyText);
}

void PositionAnalysis::resized()
{
    const int gap = (getWidth() - 4 * gaugeWidth) / 5;
    for (int i = 0; i < 4; ++i)
        gauges[(size_t) i].setBounds (gap + i * (gaugeWidth + gap), gaugeTop, gaugeWidth, gaugeHeight);
}

//======================================================================================================================
PositionDiaplay::PositionDiaplay (PositionData& positionData) : data (positionData)
{
    changes = positionData.historyChanged.subscribe ([this]
    {
        const auto& history = data.getHistory();
        const bool advisesToHoldSome = ! history.empty() && history.rbegin()->second.weightScore != 0;
        if (advisesToHoldSome)                           // else the time of the advice before stays on show
            updateText = "更新时间 "_s + juce::Time (history.rbegin()->second.modifyTime * 1000).formatted ("%Y-%m-%d %H:%M");
        repaint();
    });
}

int PositionDiaplay::getPreferredHeight()
{
    const auto background = findPicture (bannerPicture);
    return background.isValid() ? background.getHeight() : 300;
}

// Where each filled tenth lies in the picture of the house. Three rows are filled from the bottom up, the middle one from right to left.
juce::Rectangle<int> PositionDiaplay::getPlaceOfTenth (int tenth)
{
    const int row = (tenth - 1) / 3, place = (tenth - 1) % 3;
    const int column = row == 1 ? 2 - place : place;
    return { 15 + 55 * column, 144 - 45 * row, 50, 41 };
}

// The latest advice: a house with as many filled windows as tenths of one's capital to hold, and the same in words.
void PositionDiaplay::paint (juce::Graphics& g)
{
    const juce::Point<int> house (getWidth() * 9 / 25, getHeight() / 5);
    g.drawImage (findPicture (bannerPicture), getLocalBounds().toFloat(), juce::RectanglePlacement::stretchToFit);
    g.drawImageAt (findPicture (housePicture), house.x, house.y);
    const auto& history = data.getHistory();
    if (history.empty())
        return;

    const int tenths = history.rbegin()->second.weightScore;
    for (int tenth = 1; tenth <= std::min (tenths, 9); ++tenth)
    {
        const auto window = getPlaceOfTenth (tenth) + house;
        g.drawImageAt (findPicture (filledTenth), window.getX(), window.getY());
    }
    const juce::Point<int> text (getWidth() * 11 / 20, 119);
    drawTenthsInWords (g, tenths, text);
    g.setColour (juce::Colour (0xfff0f0f0));
    g.setFont (makeYaHeiFont (26.0f));
    drawText (g, updateText, text.x, text.y + 89, 400, 28, juce::Justification::centredLeft, false);
}
