#include "capital/PositionViews.h"

#include <cmath>

#include "constants/ConstantText.h"
#include "constants/Literals.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"
#include "widgets/Placeholders.h"

namespace
{
constexpr int gaugeWidth = 214, gaugeHeight = 127, gaugeTop = 62, arcHeight = 87, arcTop = 10, arcRadius = 84, gaugeTitleHeight = 30;
constexpr int bannerPicture = 89, housePicture = 90, filledWindowPicture = 91, tenthsPicture = 92;
constexpr int holdNothingPicture = 93, numberOnePicture = 94;  // the numbers 1 to 9 follow each other
const juce::Colour darkText (0xff333333), greyText (0xff999999);

struct Level { int lowestScore, highestScore; ConstantText text; juce::uint32 colour; };
struct Gauge { ConstantText title; int picture; std::vector<Level> levels; };

// The title and the picture of a gauge, and what its scores mean.
const Gauge& getGauge (PositionAspect aspect)
{
    constexpr juce::uint32 veryLow = 0xff418c51, low = 0xff97dd99, middle = 0xfffcc792, high = 0xffff7070, veryHigh = 0xffd10000;
    static const Gauge gauges[]
    {
        { "市场情绪", 103,
          { { -100, -80, "市场情绪很悲观", veryLow }, { -79, -50, "市场情绪偏悲观", low }, { -49, 50, "市场情绪一般", middle },
            { 51, 80, "市场情绪偏乐观", high }, { 81, 100, "市场情绪很乐观", veryHigh } } },
        { "大盘走势", 104,
          { { -100, -100, "大盘走势偏空头", veryLow }, { 0, 0, "大盘走势偏震荡", middle }, { 100, 100, "大盘走势偏多头", veryHigh } } },
        { "资金表现", 105,
          { { -100, -80, "空头资金表现活跃", veryLow }, { -79, 79, "资金表现一般", middle }, { 80, 100, "多头资金表现活跃", veryHigh } } },
        { "基本面", 106,
          { { -100, -81, "市场整体基本面极差", veryLow }, { -80, -40, "市场整体基本面较差", low }, { -39, 40, "市场整体基本面一般", middle },
            { 41, 79, "市场整体基本面更好", high }, { 80, 100, "市场整体基本面极佳", veryHigh } } },
    };
    return gauges[(size_t) aspect];
}

// Writes how many tenths of their capital people should hold in shares, in large letters that are pictures: nothing, all, or a number of tenths.
void drawTenthsInWords (juce::Graphics& g, int tenths, juce::Point<int> place)
{
    if (tenths <= 0)
        return g.drawImageAt (findPicture (holdNothingPicture), place.x, place.y);
    if (tenths >= 10)
        return g.drawImageAt (loadImageFile ("fullcang"), place.x, place.y);
    const auto number = findPicture (numberOnePicture + tenths - 1);
    g.drawImageAt (number, place.x, place.y);
    g.drawImageAt (findPicture (tenthsPicture), place.x + number.getWidth() + 1, place.y);
}
}

// A title of the white page, with a blue bar to the left of it.
void drawPositionTitle (juce::Graphics& g, const juce::String& title, int y)
{
    const auto font = makeYaHeiFont (24.0f);
    const auto height = (int) font.getHeight();
    const juce::Rectangle<float> bar (30.0f, (float) y, 5.0f, (float) height);
    g.setColour (juce::Colours::black);
    g.setFont (font);
    drawText (g, title, 45, y, getTextWidth (font, title), height, juce::Justification::topLeft, false);
    g.setColour (juce::Colour (0xff169dff));
    g.fillRoundedRectangle (bar, bar.getWidth() / 2);
}

// What a score means, in words and as a colour.
PositionLevel getPositionLevel (PositionAspect aspect, int score)
{
    for (const auto& level : getGauge (aspect).levels)
        if (score >= level.lowestScore && score <= level.highestScore)
            return { level.text, juce::Colour (level.colour) };
    return {};
}

//======================================================================================================================
PositionImageCom::PositionImageCom (PositionAspect itsAspect) : aspect (itsAspect) { setInterceptsMouseClicks (false, false); }

// If the new score isn't known, the former one stays on show.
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

// Draws a half circle with its title inside and the lowest and highest score below. If the present score is known, it is drawn, too.
void PositionImageCom::paint (juce::Graphics& g)
{
    const auto halfCircle = getLocalBounds().withTop (arcTop).withHeight (arcHeight).reduced (20, 0);
    const auto& gauge = getGauge (aspect);
    g.drawImage (findPicture (gauge.picture), halfCircle.toFloat(), juce::RectanglePlacement::centred);
    g.setColour (darkText);
    g.setFont (makeYaHeiFont (24.0f));
    drawText (g, gauge.title, halfCircle.withTrimmedTop (halfCircle.getHeight() - gaugeTitleHeight), juce::Justification::centred, false);

    constexpr int gap = 12, labelWidth = 40;
    const auto rowBelow = getLocalBounds().withTop (halfCircle.getBottom() + gap);
    g.setColour (greyText);
    g.setFont (makeYaHeiFont (18.0f));
    drawText (g, "-100", rowBelow.withWidth (labelWidth), juce::Justification::centred, false);
    drawText (g, "100", rowBelow.withLeft (getWidth() - labelWidth), juce::Justification::centredLeft, false);
    if (score != noScore)
        drawScore (g, halfCircle, rowBelow.reduced (30, 0));
}

// Writes the score into the half circle and its meaning below. A ring marks the place of the score on the half circle.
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

    const juce::Point<int> centreOfCircle (halfCircle.getCentreX(), halfCircle.getBottom());
    const auto ring = juce::Rectangle<int> (30, 30).withCentre (centreOfCircle + getMarkerOffset (score));
    g.setColour (juce::Colours::white);
    g.fillEllipse (ring.toFloat());
    g.setColour (level.colour);
    g.fillEllipse (ring.reduced (7).toFloat());
}

//======================================================================================================================
// Four gauges show the reasons for today's advice.
PositionAnalysis::PositionAnalysis (PositionData& positionData) : data (positionData)
{
    for (auto& gauge : gauges)
        addAndMakeVisible (gauge);
    changes = positionData.scoresChanged.subscribe ([this]
    {
        const auto& scores = data.getScores();
        const int scoresOfGauges[] { scores.sentiment, scores.trend, scores.getCapitalSum(), scores.fundamentals };
        for (size_t i = 0; i < gauges.size(); ++i)
            gauges[i].setScore (scoresOfGauges[i]);
        repaint();
    });
}

// The title. If the scores could not be had, a notice above the gauges says so.
void PositionAnalysis::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    drawPositionTitle (g, "仓位分析"_s, 24);
    if (data.lacksScores())
        drawFailure (g, getLocalBounds().withHeight (gaugeTop), greyText);
}

void PositionAnalysis::resized()
{
    constexpr int numGauges = 4, numGaps = 5;
    const int gap = (getWidth() - numGauges * gaugeWidth) / numGaps;
    for (int i = 0; i < numGauges; ++i)
        gauges[(size_t) i].setBounds (gap + i * (gaugeWidth + gap), gaugeTop, gaugeWidth, gaugeHeight);
}

//======================================================================================================================
// The banner of the page. Whenever new advice to hold shares arrives, the banner shows the time of the advice.
PositionDiaplay::PositionDiaplay (PositionData& positionData) : data (positionData)
{
    changes = positionData.historyChanged.subscribe ([this]
    {
        const auto& history = data.getHistory();
        const auto newAdvice = history.empty() ? PositionRecord() : history.rbegin()->second;
        const bool advisesToHoldShares = newAdvice.weightScore != 0;
        if (advisesToHoldShares)
            timeOfAdvice = "更新时间 "_s + juce::Time (newAdvice.modifyTime * 1000).formatted ("%Y-%m-%d %H:%M");
        repaint();
    });
}

int PositionDiaplay::getPreferredHeight()
{
    const auto background = findPicture (bannerPicture);
    return background.isValid() ? background.getHeight() : 300;
}

// The house has three rows with three windows each. They are counted from the bottom up; in the middle row from right to left.
juce::Rectangle<int> PositionDiaplay::getPlaceOfWindow (int window)
{
    const int row = (window - 1) / 3, placeInRow = (window - 1) % 3;
    const int column = row == 1 ? 2 - placeInRow : placeInRow;
    return { 15 + 55 * column, 144 - 45 * row, 50, 41 };
}

// How many tenths of their capital people should hold in shares: as filled windows in the picture of a house, and beside it in words.
void PositionDiaplay::paint (juce::Graphics& g)
{
    const juce::Point<int> house (getWidth() * 9 / 25, getHeight() / 5);
    g.drawImage (findPicture (bannerPicture), getLocalBounds().toFloat(), juce::RectanglePlacement::stretchToFit);
    g.drawImageAt (findPicture (housePicture), house.x, house.y);
    const auto& history = data.getHistory();
    if (history.empty())
        return;

    constexpr int numWindows = 9;
    const int tenths = history.rbegin()->second.weightScore;
    for (int window = 1; window <= std::min (tenths, numWindows); ++window)
    {
        const auto place = getPlaceOfWindow (window) + house;
        g.drawImageAt (findPicture (filledWindowPicture), place.getX(), place.getY());
    }
    const juce::Point<int> words (getWidth() * 11 / 20, 119);
    drawTenthsInWords (g, tenths, words);
    g.setColour (juce::Colour (0xfff0f0f0));
    g.setFont (makeYaHeiFont (26.0f));
    const juce::Rectangle<int> placeOfTime (words.x, words.y + 89, 400, 28);
    drawText (g, timeOfAdvice, placeOfTime, juce::Justification::centredLeft, false);
}
