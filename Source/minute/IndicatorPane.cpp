#include "minute/IndicatorPane.h"

#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Text.h"
#include "QZ_Common/UserManager.h"
#include "constants/Labels.h"
#include "constants/Tables.h"
#include "shell/framework/FeatureWindows.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeelManager.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TextRun.h"

namespace
{
constexpr std::array lineColours { skin::minute::line1, skin::minute::line2, skin::minute::line3 };
constexpr int fundFlowLevel = 32, rightsPicture = 78, titleHeight = 20;

juce::Colour getLineColour (const juce::Component& view, uint32_t colour, size_t index)
{
    if (colour != QZFormulaLine::noColour)
        return CLookAndFeelMgr::getInstance()->getFormulaColour ((int) colour);    // readable in either skin
    return index < lineColours.size() ? view.findColour (lineColours[index]) : juce::Colours::transparentBlack;
}
}

IndicatorRight getIndicatorRight (const juce::String& name)
{
    const auto* indicator = findRow (minuteIndicators, &MinuteIndicatorName::name, name);
    if (indicator == nullptr)
        return IndicatorRight::notListed;
    const juce::String code (indicator->functionCode);
    if (code.isEmpty())
        return IndicatorRight::usable;

    const auto* rights = Function_Mgr::getInstance();
    if (rights == nullptr || rights->getFunctions().empty())
        return IndicatorRight::unknown;
    switch (rights->checkPermission (code))
    {
        case FunctionRight::usable: return IndicatorRight::usable;
        case FunctionRight::notUsable: return IndicatorRight::notUsable;
        case FunctionRight::notListed: break;
    }
    return IndicatorRight::notListed;
}

juce::String findMinuteIndicator (const juce::String& anyName)
{
    for (const auto& [name, caption, code] : minuteIndicators)
        if (anyName.equalsIgnoreCase (name) || anyName == juce::String::fromUTF8 (caption) || (anyName.isNotEmpty() && anyName == code))
            return name;
    return {};
}

bool isIndicatorListed (const juce::String& name)
{
    const auto right = getIndicatorRight (name);
    return right == IndicatorRight::usable || right == IndicatorRight::notUsable;
}

class SecondBlock::View final : public MinuteIndicatorBaseView
{
public:
    View (const MinFormulaData& formulaData, const XCoordinate& time, const FormulaNumberY& values)
        : MinuteIndicatorBaseView (time, values), data (formulaData) {}

    void calcPoints()
    {
        for (const auto& [date, day] : data.getResults())
            for (const auto& output : day.outputs)
            {
                if (output.line == nullptr)
                    continue;
                auto& line = *output.line;
                line.points.clear();
                for (size_t i = 0; i < std::min (line.values.size(), day.times.size()); ++i)
                {
                    const double x = timeAxis.xOfTime (day.times[i]), value = line.values[i];
                    const double y = line.kind == QZFormulaLine::curve ? valueAxis.yOfLine (value) : valueAxis.yOfValue (value);
                    line.points.emplace_back (x - timeAxis.getLeftMargin(), x < 0 || value == -DBL_MAX ? noPoint : y);
                }
            }
        repaint();
    }

private:
    void drawContent (juce::Graphics& g) override
    {
        if (data.getName() == "FIFLOW" && data.getData().getInfo().checkType (bShare))
        {
            g.setColour (juce::Colour (0xff999999));
            g.setFont (makeYaHeiFont (18.0f));
            drawText (g, "本指标不适用于当前品种"_s, getLocalBounds(), juce::Justification::centred);
            return;
        }
        for (const auto& [date, day] : data.getResults())
            for (size_t i = 0; i < day.outputs.size(); ++i)
                if (const auto& line = day.outputs[i].line; line != nullptr)
                    drawLine (g, *line, i, day.times);
    }

    void drawLine (juce::Graphics& g, const QZFormulaLine& line, size_t index, const std::vector<int64_t>& times) const
    {
        if (line.kind == QZFormulaLine::curve)
            return drawCurve (g, line.points, getLineColour (*this, line.colour, index));
        if (line.kind == QZFormulaLine::sticks)
            return drawSticks (g, line, valueAxis.yOfValue (0), findColour (skin::minute::rise), findColour (skin::minute::fall));

        const bool hasLateVolume = data.getData().getInfo().isSciTechInno();
        drawVolumeBars (g, line, getHeight(), [&] (size_t i)
        {
            return hasLateVolume && i > 0 && isAfterHours (times[i]) ? skin::minute::lateVolume : getVolumeColourId (line, i);
        }, *this);
    }

    const MinFormulaData& data;
};

// The indicator's name and values at one minute.
class SecondBlock::ViewTitle final : public juce::Component
{
public:
    explicit ViewTitle (const MinFormulaData& formulaData) : data (formulaData) { setInterceptsMouseClicks (false, false); }

    void update (int64_t time)
    {
        values = data.valuesAt (time);
        repaint();
    }

    bool valuesHidden = false;

    void paint (juce::Graphics& g) override
    {
        const auto& name = data.getName();
        const bool isAmount = name == "VOL" || name == "CJE" || name == "FIFLOW";
        const auto font = makeYaHeiFont (15.0f);
        auto area = getLocalBounds().reduced (2, 0).toFloat();
        drawTextAndAdvance (g, name == "VOL" ? "成交量"_s : name == "CJE" ? "成交额"_s : name == "FIFLOW" ? "资金流入  "_s : data.getTitle() + "   ",
                      font, findColour (skin::minute::paneTitle), area);
        for (size_t i = 0; i < values.size(); ++i)
        {
            const auto value = valuesHidden ? juce::String ("--") : formatAmount (values[i].value, name == "MACD" ? 3 : 2, ! isAmount);
            drawTextAndAdvance (g, values[i].name + ":" + value + "   ", font, getLineColour (*this, values[i].colour, i), area);
        }
    }

private:
    const MinFormulaData& data;
    std::vector<FormulaValue> values;
};

// Stands in place of figures that the account may not see.
class SecondBlock::Level_TipComponent final : public juce::Component
{
public:
    Level_TipComponent()
    {
        addAndMakeVisible (button);
        button.onClick = []
        {
            if (const auto* user = CUserMgr::getInstance(); user != nullptr && user->isVisitor())
                requestLoginDialog ("分时幅图"_s);
            else
                showPermissionPage (fundFlowLevel);
        };
        lookAndFeelChanged();
    }

    void lookAndFeelChanged() override
    {
        const auto images = findPictures (rightsPicture);
        if (images.empty())
            return;
        setPictures (button, images.front(), images.back());
        button.setSize (images.front().getWidth(), images.front().getHeight());
    }

    void paint (juce::Graphics& g) override
    {
        g.setFont (makeYaHeiFont (16.0f));
        g.setColour (findColour (skin::minute::axisText).withAlpha (0.6f));
        drawText (g, "很抱歉，您没有查看本内容权限"_s, getLocalBounds().removeFromLeft (getWidth() / 2), juce::Justification::centredRight);
    }

    void resized() override { button.setCentrePosition (getWidth() / 2 + button.getWidth() / 2 + 5, getHeight() / 2); }

private:
    juce::ImageButton button;
};

SecondBlock::SecondBlock (const Min_Data& data, const XCoordinate& axis, const juce::String& formula, bool hasLessons)
    : formulaData (data, false), valueAxis (formulaData), view (std::make_unique<View> (formulaData, axis, valueAxis)),
      title (std::make_unique<ViewTitle> (formulaData)), notice (std::make_unique<Level_TipComponent>()), withLessons (hasLessons)
{
    setInterceptsMouseClicks (false, true);
    addAndMakeVisible (valueAxis);
    addAndMakeVisible (*view);
    addChildComponent (*notice);
    addAndMakeVisible (*title);
    addChildComponent (learnButton);
    learnButton.onClick = [] { getFeatureWindows().showUsageFilms ({ "资金流入"_s }); };
    setFormula (formula);
}

SecondBlock::~SecondBlock() = default;

void SecondBlock::setFormula (const juce::String& name)
{
    if (formulaData.setFormula (name))
        dataChanged();
    learnButton.setVisible (withLessons && getFormulaName() == "FIFLOW" && getFeatureWindows().showUsageFilms != nullptr);
    refreshRight();
}

void SecondBlock::refreshRight()
{
    const auto right = getIndicatorRight (getFormulaName());
    const bool allowed = right == IndicatorRight::usable;
    valueAxis.setVisible (allowed);
    view->setVisible (allowed);
    notice->setVisible (! allowed && right != IndicatorRight::unknown);
    title->valuesHidden = ! allowed;
    title->repaint();
}

void SecondBlock::dataChanged()
{
    formulaData.compute();
    relayout();
    showLegendAt (legendTime);
}

void SecondBlock::relayout()
{
    valueAxis.computeRange();
    view->calcPoints();
}

void SecondBlock::showLegendAt (int64_t time)
{
    legendTime = time;
    title->update (time);
}

void SecondBlock::resized()
{
    auto area = getLocalBounds();
    valueAxis.setBounds (area.removeFromLeft (axisWidth));
    area.removeFromRight (axisWidth);
    view->setBounds (area);
    notice->setBounds (area);
    title->setBounds (area.removeFromTop (titleHeight));
    learnButton.setBounds (title->getBounds().removeFromRight (learnButton.getPreferredWidth() + 1).withTrimmedRight (1).withTrimmedTop (1));
    relayout();
}
