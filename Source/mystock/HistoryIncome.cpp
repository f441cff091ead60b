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
constexpr int summaryHeight = 160, upPicture = 69, downPicture = 70;

struct Figure { const char *key; ConstantText caption; };
constexpr Figure tables[2][4] {
    { { "avoidTimes", "避险次数" }, { "avoidRatio", "成功率2" }, { "avgAvoidLoss", "平均避险" }, { "maxAvoidLoss", "单次最大避险" } },
    { { "attackTimes", "出击次数" }, { "winRatio", "成功率1" }, { "maxEarning", "单次最大涨幅" }, { "avgEarningRatio", "平均涨幅" } } };

juce::Colour black (float alpha) { return juce::Colours::black.withAlpha (alpha); }
juce::String dayOf (const juce::String& time) { return time.upToFirstOccurrenceOf (" ", false, false); }
}

selfStockIncome::selfStockIncome (const juce::String& code)
{
    setOpaque (true);
    setSize (480, 373);
    if (code.isEmpty())
        return;
    info = findSecurity (code);
    if (getRestriction().isEmpty())
        dvex::getPastSignalResults (code.toStdString(), toMessageThread (*this, []
            (selfStockIncome& self, const std::string& json, const std::string&, dvex::getter_indicator)
        {
            self.answerArrived (json);
        }));
}

juce::String selfStockIncome::getRestriction() const
{
    return info.checkType (bShare) ? "不适用于B股"_s : info.isIndex() ? "不适用于指数"_s : juce::String();
}

void selfStockIncome::answerArrived (const std::string& json)
{
    const auto answer = parseJson (json);
    const auto list = readElements (readNested (answer, "data"), "list");
    if (readText (answer, "msg") == "成功"_s && readBool (answer, "state") && ! list.isEmpty()
        && readText (list[0], "secCode") == juce::String (info.code))
        figures = list[0];
    else
        notice = "暂时没有统计数据，请稍后再试"_s;
    repaint();
}

juce::String selfStockIncome::getText (const juce::Identifier& key) const
{
    if (! hasFigures())
        return "一"_s;
    const bool isCount = key.toString().endsWith ("Times") || key.toString() == "days";
    return isCount ? juce::String (readInt (figures, key)) : formatFixed (readDouble (figures, key), 2) + "%";
}

//======================================================================================================================
void selfStockIncome::paint (juce::Graphics& g)
{
    auto area = getLocalBounds();
    g.fillAll (juce::Colours::white);
    paintSummary (g, area.removeFromTop (summaryHeight));

    g.setColour (black (0.1f));
    g.fillRect (area);
    area.reduce (21, 10);
    const int height = (area.getHeight() - 5) / 2;
    paintTable (g, area.removeFromTop (height), true);
    area.removeFromTop (5);
    paintTable (g, area, false);
}

void selfStockIncome::paintSummary (juce::Graphics& g, juce::Rectangle<int> area) const
{
    const auto font = makeYaHeiFont (17.0f);
    g.setFont (font);
    g.setColour (juce::Colours::black);
    const auto line = area.reduced (29, 0).withY (10).withHeight (22);
    const auto first = hasFigures() ? dayOf (readText (figures, "firstDate")) : "一"_s,
               latest = hasFigures() ? dayOf (readText (figures, "latestDate")) : "一"_s;
    drawText (g, "起止时间: "_s + first + " 至 "_s + latest, line, juce::Justification::centredLeft);
    drawText (g, "统计交易天数: "_s + getText ("days") + (hasFigures() ? "天"_s : juce::String()), line, juce::Justification::centredRight);

    juce::AttributedString sentence;
    const auto add = [&] (const juce::String& text, juce::uint32 colour) { sentence.append (text, font, juce::Colour (colour)); };
    add ("使用秋泽特色指标 "_s, 0xff000000);
    add ("orva", risingColour);
    add (",对股票 "_s, 0xff000000);
    add (juce::String (info.name) + "(" + juce::String (info.shortCode) + ")", risingColour);
    add (" 进行涨跌统计"_s, 0xff000000);
    sentence.setFont (fitFont (font, sentence.getText(), (float) line.getWidth()));      // sectors have long names
    sentence.setWordWrap (juce::AttributedString::none);
    sentence.draw (g, line.translated (0, 26).toFloat());

    const auto restriction = getRestriction();
    if (restriction.isNotEmpty() || notice.isNotEmpty())
    {
        g.setColour (black (0.4f));
        drawText (g, restriction.isNotEmpty() ? restriction : notice, area.withTop (60).withTrimmedBottom (36), juce::Justification::centred);
    }
    else
    {
        const bool rose = hasFigures() && readDouble (figures, "totalEarning") > 0;
        g.setColour (hasFigures() ? juce::Colour (rose ? risingColour : fallingColour) : black (0.4f));
        g.setFont (makeYaHeiFont (44.0f));
        drawText (g, getText ("totalEarning"), area.withTop (62).withHeight (48), juce::Justification::centred);
        g.setColour (black (0.4f));
        g.setFont (font);
        drawText (g, "累计涨幅"_s, area.withTop (112).withHeight (20), juce::Justification::centred);
    }
    g.setColour (black (0.4f));
    g.setFont (makeYaHeiFont (16.0f));
    drawText (g, "注 : 按除权价格计算"_s, area.removeFromBottom (28).reduced (25, 0), juce::Justification::centredRight);
}

void selfStockIncome::paintTable (juce::Graphics& g, juce::Rectangle<int> area, bool rising) const
{
    const int width = area.getWidth() / 5;
    auto title = area.removeFromLeft (width);
    {
        juce::Path outline;
        outline.addRoundedRectangle (area.getUnion (title).toFloat(), 10.0f);
        const juce::Graphics::ScopedSaveState state (g);
        g.reduceClipRegion (outline);                    // not for texts: they would be thinner
        g.setColour (juce::Colours::white);
        g.fillRect (area);
        g.setColour (juce::Colour (rising ? risingColour : fallingColour));
        g.fillRect (title);
    }
    if (const auto picture = findPicture (rising ? upPicture : downPicture); picture.isValid())
    {
        g.setOpacity (1.0f);
        g.drawImageAt (picture, title.getCentreX() - picture.getWidth() / 2, title.getY() + 10);
    }
    g.setColour (juce::Colours::white);
    g.setFont (makeYaHeiFont (18.0f));
    drawText (g, rising ? "上升阶段"_s : "下降阶段"_s, title.withTrimmedTop (52), juce::Justification::centred);

    for (const auto& figure : tables[rising ? 1 : 0])
    {
        const bool isLast = &figure == std::end (tables[rising ? 1 : 0]) - 1;
        auto cell = isLast ? area : area.removeFromLeft (width);
        if (! isLast)
        {
            g.setColour (black (0.1f));
            g.fillRect (cell.removeFromRight (1));
        }
        g.setColour (juce::Colours::black);
        g.setFont (makeYaHeiFont (hasFigures() ? 24.0f : 20.0f));
        g.drawFittedText (getText (figure.key), cell.removeFromTop (52).reduced (3, 0), juce::Justification::centred, 1, 0.7f);
        g.setColour (black (0.6f));
        g.setFont (makeYaHeiFont (15.0f));
        drawText (g, figure.caption, cell, juce::Justification::centred);
    }
}
