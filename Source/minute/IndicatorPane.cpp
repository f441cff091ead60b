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

// The colour that the indicator chose for a line, in a shade that can be read in either skin. Others follow the order of the lines.
juce::Colour getLineColour (const juce::Component& view, uint32_t colour, size_t index)
{
    if (colour != QZFormulaLine::noColour)
        return CLookAndFeelMgr::getInstance()->getFormulaColour ((int) colour);
    return index < lineColours.size() ? view.findColour (lineColours[index]) : juce::Colours::transparentBlack;
}
}

// Whether the account may use the indicator. Some are free for all and have no function code.
IndicatorRight getIndicatorRight (const juce::String& name)
{
    const auto* indicator = findRow (minuteIndicators, &MinuteIndicatorName::name, name);
    if (indicator == nullptr)
        return IndicatorRight::notListed;
    const juce::String code (indicator->functionCode);
    if (code.isEmpty())
        return IndicatorRight::usable;

    const auto* rights = Function_Mgr::getInstance();
    if (rights == nullptr || rights->getFunctions().empty())                     // they haven't been read yet
        return IndicatorRight::unknown;
    switch (rights->checkPermission (code))
    {
        case FunctionRight::usable: return IndicatorRight::usable;
        case FunctionRight::notUsable: return IndicatorRight::notUsable;
        case FunctionRight::notListed: break;
    }
    return IndicatorRight::notListed;
}

// The indicator's name in the program. Pages, menus and settings may call it by its caption or function code. Empty: there is none.
juce::String findMinuteIndicator (const juce::String& anyName)
{
    for (const auto& [name, caption, code] : minuteIndicators)
        if (anyName.equalsIgnoreCase (name) || anyName == juce::String::fromUTF8 (caption) || (anyName.isNotEmpty() && anyName == code))
            return name;
    return {};
}

// Whether menus offer the indicator. They also do when the account may not use it: then a notice tells who may.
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

    // Finds the place of each minute's value in this view.
    void calcPoints()
    {
        for (const auto& [date, day] : data.getResults())
            for (const auto& output : day.outputs)
                if (output.line != nullptr)
                    calcPointsOf (*output.line, day.times);
        repaint();
    }

private:
    // The frame would hide a curve at the edge, but not bars and sticks.
    void calcPointsOf (QZFormulaLine& line, const std::vector<int64_t>& times) const
    {
        line.points.clear();
        for (size_t i = 0; i < std::min (line.values.size(), times.size()); ++i)
        {
            const double x = timeAxis.xOfTime (times[i]), value = line.values[i];
            const double y = line.kind == QZFormulaLine::curve ? valueAxis.yInsideFrame (value) : valueAxis.yOfValue (value);
            const bool isOnShow = x >= 0, hasValue = value != -DBL_MAX;
            line.points.emplace_back (x - timeAxis.getLeftMargin(), isOnShow && hasValue ? y : noPoint);
        }
    }

    void drawContent (juce::Graphics& g) override
    {
        if (data.getName() == fundFlowIndicator && data.getData().getInfo().checkType (bShare))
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

    // Draws a line of the indicator as a curve, sticks or volume bars. Its index decides its colour.
    void drawLine (juce::Graphics& g, const QZFormulaLine& line, size_t index, const std::vector<int64_t>& times) const
    {
        if (line.kind == QZFormulaLine::curve)
            return drawCurve (g, line.points, getLineColour (*this, line.colour, index));
        if (line.kind == QZFormulaLine::sticks)
            return drawSticks (g, line, valueAxis.yOfValue (0), findColour (skin::minute::rise), findColour (skin::minute::fall));

        const bool isOnStarMarket = data.getData().getInfo().isSciTechInno();    // the only market with trading after hours
        const auto colourIdOf = [&] (size_t minute)
        {
            const bool isLate = isOnStarMarket && minute > 0 && isAfterHours (times[minute]);
            return isLate ? skin::minute::afterHoursVolume : getVolumeColourId (line, minute);
        };
        drawVolumeBars (g, line, getHeight(), colourIdOf, *this);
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

    bool valuesHidden = false;                           // the account may not see them

    void paint (juce::Graphics& g) override
    {
        const auto font = makeYaHeiFont (15.0f);
        auto area = getLocalBounds().reduced (2, 0).toFloat();
        drawTextAndAdvance (g, getCaption(), font, findColour (skin::minute::paneTitle), area);
        for (size_t i = 0; i < values.size(); ++i)
        {
            const auto value = valuesHidden ? juce::String ("--") : format (values[i].value);
            drawTextAndAdvance (g, values[i].name + ":" + value + "   ", font, getLineColour (*this, values[i].colour, i), area);
        }
    }

private:
    juce::String getCaption() const
    {
        const auto& name = data.getName();
        if (name == volumeIndicator)
            return "成交量"_s;
        if (name == amountIndicator)
            return "成交额"_s;
        return name == fundFlowIndicator ? "资金流入  "_s : data.getTitle() + "   ";
    }

    // Volumes and amounts below 10,000 are whole numbers. Other figures, such as MACD, always have decimals.
    juce::String format (double value) const
    {
        const auto& name = data.getName();
        const bool isAmount = name == volumeIndicator || name == amountIndicator || name == fundFlowIndicator;
        return formatAmount (value, name == macdIndicator ? 3 : 2, ! isAmount);
    }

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
            const auto* user = CUserMgr::getInstance();
            if (user != nullptr && user->isVisitor())
                requestLoginDialog ("分时幅图"_s);       // his own account may have the right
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
        setPictures (button, images.front(), images.back());                     // normal, and under the mouse
        button.setSize (images.front().getWidth(), images.front().getHeight());
    }

    void paint (juce::Graphics& g) override
    {
        g.setFont (makeYaHeiFont (16.0f));
        g.setColour (findColour (skin::minute::axisText).withAlpha (0.6f));
        drawText (g, "很抱歉，您没有查看本内容权限"_s, getLocalBounds().removeFromLeft (getWidth() / 2), juce::Justification::centredRight);
    }

    // The button stands beside the text, which ends in the middle.
    void resized() override { button.setCentrePosition (getWidth() / 2 + button.getWidth() / 2 + 5, getHeight() / 2); }

private:
    juce::ImageButton button;
};

SecondBlock::SecondBlock (const MinuteData& data, const XCoordinate& axis, const juce::String& formula, bool hasLessons)
    : formulaData (data, IndicatorPlace::ownPane), valueAxis (formulaData),
      view (std::make_unique<View> (formulaData, axis, valueAxis)), title (std::make_unique<ViewTitle> (formulaData)),
      notice (std::make_unique<Level_TipComponent>()), withLessons (hasLessons)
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

// Shows another indicator. Only 资金流入 has a lesson, which the button 学指标 opens.
void SecondBlock::setFormula (const juce::String& name)
{
    if (formulaData.setFormula (name))
        dataChanged();
    const bool hasLesson = getFormulaName() == fundFlowIndicator && isOffered (getFeatureWindows().showUsageFilms);
    learnButton.setVisible (withLessons && hasLesson);
    refreshRight();
}

// Shows the figures, or a notice when the account may not see them. While its rights aren't known yet, neither is shown.
void SecondBlock::refreshRight()
{
    const auto right = getIndicatorRight (getFormulaName());
    const bool isUsable = right == IndicatorRight::usable;
    valueAxis.setVisible (isUsable);
    view->setVisible (isUsable);
    notice->setVisible (! isUsable && right != IndicatorRight::unknown);
    title->valuesHidden = ! isUsable;
    title->repaint();
}

// After a change of minutes, day, security or indicator.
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

// The title lies over the upper edge of the view. The button is at its right end, inside the frame of one pixel.
void SecondBlock::resized()
{
    auto area = getLocalBounds();
    valueAxis.setBounds (area.removeFromLeft (axisWidth));
    area.removeFromRight (axisWidth);
    view->setBounds (area);
    notice->setBounds (area);
    auto titleRow = area.removeFromTop (titleHeight);
    title->setBounds (titleRow);
    learnButton.setBounds (titleRow.withTrimmedRight (1).withTrimmedTop (1).removeFromRight (learnButton.getPreferredWidth()));
    relayout();
}
