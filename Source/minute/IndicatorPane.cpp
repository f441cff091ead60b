#include "minute/IndicatorPane.h"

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
constexpr int levelWithFundFlows = 32, pictureOfRightsButton = 78;

// The colour that the indicator chose for a line. Without a choice, the place of the line among the indicator's lines decides.
juce::Colour getLineColour (const juce::Component& view, uint32_t colour, size_t index)
{
    if (colour != QZFormulaLine::noColour)
        return CLookAndFeelMgr::getInstance()->getFormulaColour ((int) colour);
    return view.findColour (lineColours[index]);
}
}

// Whether the account may use the indicator. Nothing: the rights of the account haven't been read yet.
std::optional<FunctionRight> getIndicatorRight (const juce::String& name)
{
    const auto* indicator = findRow (minuteIndicators, &MinuteIndicatorName::name, name);
    if (indicator == nullptr)
        return FunctionRight::notListed;
    const juce::String functionCode (indicator->functionCode);
    if (functionCode.isEmpty())                          // free for all
        return FunctionRight::usable;
    const auto* rights = Function_Mgr::getInstance();
    const bool areRightsRead = rights != nullptr && ! rights->getFunctions().empty();
    return areRightsRead ? std::optional (rights->checkPermission (functionCode)) : std::nullopt;
}

// The indicator's name in the program. Pages, menus and settings may call it by its caption or function code. Empty: there is none.
juce::String findMinuteIndicator (const juce::String& anyName)
{
    if (anyName.isEmpty())
        return {};
    for (const auto& [name, caption, functionCode] : minuteIndicators)
        if (anyName.equalsIgnoreCase (name) || anyName == juce::String::fromUTF8 (caption) || anyName == functionCode)
            return name;
    return {};
}

// Whether menus offer the indicator. They also do when the account may not use it: then a notice tells who may.
bool isIndicatorListed (const juce::String& name)
{
    const auto right = getIndicatorRight (name);
    return right == FunctionRight::usable || right == FunctionRight::notUsable;
}

class SecondBlock::View final : public MinuteIndicatorBaseView
{
public:
    View (const MinFormulaData& formulaData, const XCoordinate& time, const FormulaNumberY& values)
        : MinuteIndicatorBaseView (time, values), data (formulaData) {}

    // Finds the point of each minute's value in this view.
    void calcPoints()
    {
        for (const auto& [date, day] : data.getResults())
            for (const auto& output : day.outputs)
                calcPointsOf (*output.line, day.times);
        repaint();
    }

private:
    // Curves keep away from the frame of the pane, which would hide them. Bars and sticks reach as far as the edge.
    void calcPointsOf (QZFormulaLine& line, const std::vector<int64_t>& times) const
    {
        line.points.clear();
        for (size_t i = 0; i < times.size(); ++i)
        {
            const double value = line.values[i];
            const double y = line.kind == QZFormulaLine::curve ? valueAxis.yInsideFrame (value) : valueAxis.yOfValue (value);
            line.points.push_back (timeAxis.pointInPane (times[i], value == missingValue ? notDrawn : y));
        }
    }

    void drawContent (juce::Graphics& g) override
    {
        const bool hasNoFundFlows = data.getData().getInfo().checkType (bShare);
        if (data.getName() == fundFlowIndicator && hasNoFundFlows)
        {
            const juce::Colour grey (0xff999999);
            g.setColour (grey);
            g.setFont (makeYaHeiFont (18.0f));
            drawText (g, "本指标不适用于当前品种"_s, getLocalBounds(), juce::Justification::centred);
            return;
        }
        for (const auto& [date, day] : data.getResults())
            for (size_t i = 0; i < day.outputs.size(); ++i)
                drawLine (g, *day.outputs[i].line, i, day.times);
    }

    // Draws a line of the indicator as a curve, sticks or volume bars. The index is its place among the indicator's lines.
    void drawLine (juce::Graphics& g, const QZFormulaLine& line, size_t index, const std::vector<int64_t>& times) const
    {
        if (line.kind == QZFormulaLine::curve)
            return drawCurve (g, line.points, getLineColour (*this, line.colour, index));
        if (line.kind == QZFormulaLine::sticks)
            return drawSticks (g, line, valueAxis.yOfValue (0), findColour (skin::minute::rise), findColour (skin::minute::fall));
        const auto colourIdOf = [&] (size_t minute)
        {
            return isAfterHours (times[minute]) ? skin::minute::afterHoursVolume : getVolumeColourId (line, minute);
        };
        drawVolumeBars (g, line, colourIdOf, *this);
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

    bool hidesValues = false;                            // the account may not see them

    void paint (juce::Graphics& g) override
    {
        const auto font = makeYaHeiFont (15.0f);
        auto area = getLocalBounds().reduced (2, 0).toFloat();
        drawTextAndAdvance (g, getCaption(), font, findColour (skin::minute::paneTitle), area);
        for (size_t i = 0; i < values.size(); ++i)
        {
            const auto value = hidesValues ? juce::String ("--") : format (values[i].value);
            drawTextAndAdvance (g, values[i].name + ":" + value + "   ", font, getLineColour (*this, values[i].colour, i), area);
        }
    }

private:
    // The title of the pane. Behind the title, paint() writes the indicator's figures, each as name, colon and value.
    juce::String getCaption() const
    {
        // The number of traded shares (成交量) and the money paid for them (成交额) are single figures without a name. So
        // the title stands right before the colon, as in "成交量:1.23万".
        const auto& name = data.getName();
        if (name == volumeIndicator)
            return "成交量"_s;
        if (name == amountIndicator)
            return "成交额"_s;

        // Other titles end with spaces, as in "MACD(12,26,9)   DIFF:0.123".
        return name == fundFlowIndicator ? "资金流入  "_s : data.getTitle() + "   ";
    }

    // Shortens large values, as in 1.23万. Small values have decimals, too, unless they are volumes or amounts of money.
    juce::String format (double value) const
    {
        constexpr bool hasDecimalsIfSmall = true;
        const int decimals = data.getDecimals();         // 0 for volumes and amounts of money
        return decimals == 0 ? formatAmount (value) : formatAmount (value, decimals, hasDecimalsIfSmall);
    }

    const MinFormulaData& data;
    std::vector<FormulaValue> values;
};

// Stands in place of figures that the account may not see.
class SecondBlock::Level_TipComponent final : public juce::Component
{
public:
    // The notice has a button. If the user hasn't signed in (a visitor), a click lets him sign in.
    // Any other user gets to a page on which he can buy an account that may see the figures.
    Level_TipComponent()
    {
        addAndMakeVisible (button);
        button.onClick = []
        {
            const auto* user = CUserMgr::getInstance();
            const auto source = "分时幅图"_s;
            if (user != nullptr && user->isVisitor())
                requestLoginDialog (source);
            else
                showPermissionPage (levelWithFundFlows);
        };
        lookAndFeelChanged();
    }

    void lookAndFeelChanged() override
    {
        setPictures (button, pictureOfRightsButton);
        const auto picture = findPicture (pictureOfRightsButton);
        button.setSize (picture.getWidth(), picture.getHeight());
    }

    // The text ends in the middle of the pane, where the button begins.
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

// Creates a pane below the price line of a chart. It shows one indicator: lines or bars that are calculated from the
// trades of each minute.
SecondBlock::SecondBlock (const MinuteData& data, const XCoordinate& timeAxis, const juce::String& indicator, bool isFullChart)
    : formulaData (data, IndicatorPlace::ownPane), valueAxis (formulaData),
      view (std::make_unique<View> (formulaData, timeAxis, valueAxis)), title (std::make_unique<ViewTitle> (formulaData)),
      notice (std::make_unique<Level_TipComponent>()), isInFullChart (isFullChart)
{
    // The mouse belongs to the chart around this pane. Only the buttons in the pane take clicks.
    setInterceptsMouseClicks (/*onPane*/ false, /*onItsChildren*/ true);
    addAndMakeVisible (valueAxis);
    addAndMakeVisible (*view);

    // The notice is hidden at first. It replaces the view if the user's account may not see the indicator.
    addChildComponent (*notice);
    addAndMakeVisible (*title);

    // The button opens a video about the indicator 资金流入 (inflow of money), and is shown only with that indicator.
    addChildComponent (learnButton);
    learnButton.onClick = [] { getFeatureWindows().showVideosAboutIndicators ({ "资金流入"_s }); };
    setFormula (indicator);
}

SecondBlock::~SecondBlock() = default;

// Shows another indicator. The button 学指标 comes with 资金流入, the only indicator that a video explains. Small charts don't have the button.
void SecondBlock::setFormula (const juce::String& name)
{
    formulaData.setFormula (name);
    dataChanged();
    const bool hasVideo = name == fundFlowIndicator && getFeatureWindows().showVideosAboutIndicators != nullptr;
    learnButton.setVisible (isInFullChart && hasVideo);
    refreshRight();
}

// Shows the indicator, or a notice when the account may not use it. Until the rights of the account are known, neither is shown.
void SecondBlock::refreshRight()
{
    const auto right = getIndicatorRight (getFormulaName());
    const bool isUsable = right == FunctionRight::usable;
    valueAxis.setVisible (isUsable);
    view->setVisible (isUsable);
    notice->setVisible (right.has_value() && ! isUsable);
    title->hidesValues = ! isUsable;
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

// Places the parts of a pane that shows an indicator: lines or bars that are calculated from the trades. The pane
// stands below the chart of the price.
void SecondBlock::resized()
{
    // The scale of the indicator stands at the left.
    auto area = getLocalBounds();
    valueAxis.setBounds (area.removeFromLeft (axisWidth));

    // The chart of the price has a second scale, at the right. Below that scale, the pane stays empty.
    area.removeFromRight (axisWidth);

    // The view draws the indicator. If the user's account may not see the indicator, a notice replaces the view.
    view->setBounds (area);
    notice->setBounds (area);

    // The title lies over the upper edge of the lines.
    constexpr int titleHeight = 20, frame = 1;
    const auto titleRow = area.removeFromTop (titleHeight);
    title->setBounds (titleRow);

    // The button stands at the right end of the title, inside the frame of the pane.
    auto insideFrame = titleRow.withTrimmedRight (frame).withTrimmedTop (frame);
    learnButton.setBounds (insideFrame.removeFromRight (learnButton.getPreferredWidth()));

    // Calculate for the new size where the lines and bars of the indicator are drawn.
    relayout();
}
