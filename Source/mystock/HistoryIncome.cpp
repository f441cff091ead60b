#include "mystock/HistoryIncome.h"

#include <dvex/statistics.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/Securities.h"
#include "QZ_Common/Text.h"
#include "constants/ConstantText.h"
#include "constants/Labels.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"

namespace
{
constexpr juce::uint32 risingColour = 0xffff0000, fallingColour = 0xff00cc66;
constexpr int summaryHeight = 160, captionTop = 52, upPicture = 69, downPicture = 70;

struct Figure { const char *key; ConstantText caption; };
constexpr Figure tables[2][4] {                          // while the price falls, and while it rises
    { { "avoidTimes", "避险次数" }, { "avoidRatio", "成功率2" }, { "avgAvoidLoss", "平均避险" }, { "maxAvoidLoss", "单次最大避险" } },
    { { "attackTimes", "出击次数" }, { "winRatio", "成功率1" }, { "maxEarning", "单次最大涨幅" }, { "avgEarningRatio", "平均涨幅" } } };

const juce::String noFigure = "一"_s;                    // a dash

juce::Colour black (float alpha) { return juce::Colours::black.withAlpha (alpha); }

// Paints the background of a table with rounded corners. The column at the left, where the title stands, is coloured.
void fillTable (juce::Graphics& g, juce::Rectangle<int> area, int titleWidth, juce::uint32 titleColour)
{
    juce::Path outline;
    outline.addRoundedRectangle (area.toFloat(), 10.0f);

    // Paint only inside the outline. When this function returns, limitUntilReturn lifts this limit again. Otherwise,
    // the toolkit would draw the letters thinner that are painted on the table later.
    const juce::Graphics::ScopedSaveState limitUntilReturn (g);
    g.reduceClipRegion (outline);
    g.setColour (juce::Colours::white);
    g.fillRect (area.withTrimmedLeft (titleWidth));
    g.setColour (juce::Colour (titleColour));
    g.fillRect (area.withWidth (titleWidth));
}

// Paints the title of a table, with an arrow above it.
void paintTitle (juce::Graphics& g, juce::Rectangle<int> area, const juce::String& title, int arrowPicture)
{
    if (const auto arrow = findPicture (arrowPicture); arrow.isValid())
    {
        g.setOpacity (1.0f);
        g.drawImageAt (arrow, area.getCentreX() - arrow.getWidth() / 2, area.getY() + 10);
    }
    g.setColour (juce::Colours::white);
    g.setFont (makeYaHeiFont (18.0f));
    drawText (g, title, area.withTrimmedTop (captionTop), juce::Justification::centred);
}
}

// Asks the server for the statistics of a security: how often its past signals were right.
selfStockIncome::selfStockIncome (const juce::String& code)
{
    setOpaque (true);
    setSize (480, 373);
    if (code.isEmpty())
        return;
    info = findSecurity (code);
    const bool hasStatistics = getReasonForNoStatistics (info).isEmpty();
    if (hasStatistics)
        dvex::getPastSignalResults (code.toStdString(), toMessageThread (*this, [] (selfStockIncome& self, const std::string& json, auto&&...)
                                                                         { self.answerArrived (json); }));
}

// Why there are no statistics of rises and falls for a security. Empty: there are statistics.
juce::String selfStockIncome::getReasonForNoStatistics (const v1::ObjInfo& security)
{
    if (security.checkType (bShare))
        return "不适用于B股"_s;
    if (security.isIndex())
        return "不适用于指数"_s;
    return {};
}

// The server has answered with the statistics of this security, or with nothing that can be used.
void selfStockIncome::answerArrived (const std::string& json)
{
    const auto answer = parseJson (json);
    const bool wasAnswered = readText (answer, "msg") == "成功"_s && readBool (answer, "state");
    const auto list = readElements (readNested (answer, "data"), "list");
    if (wasAnswered && ! list.isEmpty() && readText (list[0], "secCode") == juce::String (info.code))
        figures = list[0];
    else
        requestError = "暂时没有统计数据，请稍后再试"_s;
    repaint();
}

// A figure as the dialog shows it: a date without the time, a number of times or days, or a percentage.
juce::String selfStockIncome::getText (const juce::Identifier& key) const
{
    if (! hasFigures())
        return noFigure;
    if (key.toString().endsWith ("Date"))
        return readText (figures, key).upToFirstOccurrenceOf (" ", false, false);
    const bool isCount = key.toString().endsWith ("Times") || key.toString() == "days";
    return isCount ? juce::String (readInt (figures, key)) : formatFixed (readDouble (figures, key), 2) + "%";
}

void selfStockIncome::paint (juce::Graphics& g)
{
    auto area = getLocalBounds();
    g.fillAll (juce::Colours::white);
    paintSummary (g, area.removeFromTop (summaryHeight));
    g.setColour (black (0.1f));
    g.fillRect (area);
    area.reduce (21, 10);
    constexpr int gap = 5;
    const int tableHeight = (area.getHeight() - gap) / 2;
    paintTable (g, area.removeFromTop (tableHeight), rising);
    area.removeFromTop (gap);
    paintTable (g, area, falling);
}

// The upper part: the time that the statistics cover, a sentence on what they are about, and the total gain or why there is none.
void selfStockIncome::paintSummary (juce::Graphics& g, juce::Rectangle<int> area) const
{
    const auto font = makeYaHeiFont (17.0f);
    g.setFont (font);
    g.setColour (juce::Colours::black);
    const auto line = area.reduced (29, 0).withY (10).withHeight (22);
    const auto unit = hasFigures() ? "天"_s : juce::String();
    drawText (g, "起止时间: "_s + getText ("firstDate") + " 至 "_s + getText ("latestDate"), line, juce::Justification::centredLeft);
    drawText (g, "统计交易天数: "_s + getText ("days") + unit, line, juce::Justification::centredRight);

    juce::AttributedString sentence;
    const auto add = [&] (const juce::String& text, juce::uint32 colour) { sentence.append (text, font, juce::Colour (colour)); };
    add ("使用秋泽特色指标 "_s, 0xff000000);
    add ("orva", risingColour);
    add (",对股票 "_s, 0xff000000);
    add (juce::String (info.name) + "(" + juce::String (info.shortCode) + ")", risingColour);
    add (" 进行涨跌统计"_s, 0xff000000);
    sentence.setFont (fitFont (font, sentence.getText(), (float) line.getWidth()));
    sentence.setWordWrap (juce::AttributedString::none);
    sentence.draw (g, line.translated (0, 26).toFloat());

    const auto whyNotOffered = getReasonForNoStatistics (info);          // empty if there are statistics of this kind of security
    const auto whyNoGain = whyNotOffered.isNotEmpty() ? whyNotOffered : requestError;
    g.setColour (black (0.4f));
    if (whyNoGain.isEmpty())
        paintTotalGain (g, area);
    else
        drawText (g, whyNoGain, area.withTop (60).withTrimmedBottom (36), juce::Justification::centred);
    g.setFont (makeYaHeiFont (16.0f));
    drawText (g, "注 : 按除权价格计算"_s, area.removeFromBottom (28).reduced (25, 0), juce::Justification::centredRight);
}

// The gain of all signals together, in red or green, and its caption in grey.
void selfStockIncome::paintTotalGain (juce::Graphics& g, juce::Rectangle<int> area) const
{
    const bool rose = readDouble (figures, "totalEarning") > 0;
    const juce::Colour gainColour (rose ? risingColour : fallingColour);
    const auto grey = black (0.4f);
    g.setColour (hasFigures() ? gainColour : grey);
    g.setFont (makeYaHeiFont (44.0f));
    drawText (g, getText ("totalEarning"), area.withTop (62).withHeight (48), juce::Justification::centred);
    g.setColour (grey);
    g.setFont (makeYaHeiFont (17.0f));
    drawText (g, "累计涨幅"_s, area.withTop (112).withHeight (20), juce::Justification::centred);
}

// Paints a coloured title, and beside it four figures: what the signals did while the price rose or fell.
void selfStockIncome::paintTable (juce::Graphics& g, juce::Rectangle<int> area, Phase phase) const
{
    const bool isRising = phase == rising;
    const int columnWidth = area.getWidth() / 5;
    fillTable (g, area, columnWidth, isRising ? risingColour : fallingColour);
    paintTitle (g, area.removeFromLeft (columnWidth), isRising ? "上升阶段"_s : "下降阶段"_s, isRising ? upPicture : downPicture);

    const auto& figuresOfPhase = tables[phase];
    for (int i = 0; i < 3; ++i)
    {
        auto column = area.removeFromLeft (columnWidth);
        g.setColour (black (0.1f));
        g.fillRect (column.removeFromRight (1));
        paintFigure (g, column, figuresOfPhase[i].key, figuresOfPhase[i].caption);
    }
    paintFigure (g, area, figuresOfPhase[3].key, figuresOfPhase[3].caption);
}

// Paints a figure with its caption below.
void selfStockIncome::paintFigure (juce::Graphics& g, juce::Rectangle<int> area, const juce::Identifier& key, const juce::String& caption) const
{
    g.setColour (juce::Colours::black);
    g.setFont (makeYaHeiFont (hasFigures() ? 24.0f : 20.0f));
    g.drawFittedText (getText (key), area.removeFromTop (captionTop).reduced (3, 0), juce::Justification::centred, 1, 0.7f);
    g.setColour (black (0.6f));
    g.setFont (makeYaHeiFont (15.0f));
    drawText (g, caption, area, juce::Justification::centred);
}
