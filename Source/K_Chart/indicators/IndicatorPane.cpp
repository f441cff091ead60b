#include "K_Chart/indicators/IndicatorPane.h"

#include "K_Chart/indicators/IndicatorLegend.h"
#include "K_Chart/indicators/IndicatorNotices.h"
#include "K_Chart/indicators/IndicatorTexts.h"
#include "K_Chart/pane/FlagBadges.h"
#include "constants/Tables.h"
#include "formula/FormulaStore.h"
#include "shell/framework/FeatureWindows.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"
#include "widgets/QuickRenderer.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr uint32_t noticeColour = 0xff999999;
constexpr int legendLeft = 10;                           // room for the handle that folds a page's parts
constexpr int titleHeight = 20, linesLeft = 1, gap = 5, rangeChoiceWidth = 30, separatorHeight = 1;
constexpr int closePicture = 6, litClosePicture = 7;
constexpr int sharesPerLot = 100;

// How far 估值顶底 and 估值方位 can look back, in trading days.
struct ValuationRange { const char* text; int days; };
constexpr ValuationRange valuationRanges[] { { "3年", 720 }, { "2年", 480 }, { "1年", 240 }, { "6月", 120 } };

// 0: the text is none of these.
int findValuationDays (const juce::String& text)
{
    const auto* range = findRow (valuationRanges, &ValuationRange::text, text.toStdString());
    return range != nullptr ? range->days : 0;
}

bool isValuation (const CFormula_Data& data) { return data.isNamed ("估值顶底") || data.isNamed ("估值方位"); }
bool isFundRadar (const CFormula_Data& data) { return data.isNamed ("资金雷达"); }
NumberKind getKindOfNumbers (const CFormula_Data& data) { return isSpecialDataIndicator (*data.getFormula()); }

juce::StringArray getRangeChoices (const CFormula_Data& data)
{
    if (isValuation (data))
        return { "6月"_s, "1年"_s, "2年"_s, "3年"_s };
    return isFundRadar (data) ? juce::StringArray { "60", "30", "20", "10", "5" } : juce::StringArray();      // days
}
}

class CFormulaBlock::Lines final : public juce::Component
{
public:
    explicit Lines (CFormulaBlock& owner) : pane (owner) { setInterceptsMouseClicks (false, false); }

    // Paints the indicator's lines, or a notice that says why there are none.
    void paint (juce::Graphics& g) override
    {
        const auto notice = getIndicatorNotice (*pane.data);
        if (notice.isNotEmpty())
            return paintNotice (g, notice);

        // Candles show the prices. An indicator that is drawn over them needs no grid, as they have one already.
        if (! pane.isOverCandles())
            paintGrid (g);
        pane.view->paint (g);
    }
    void resized() override { pane.view->setBounds (getLocalBounds()); }

private:
    void paintNotice (juce::Graphics& g, const juce::String& notice)
    {
        if (pane.isOverCandles())                        // the notice would cover them
            return;
        g.setColour (juce::Colour (noticeColour));
        g.setFont (makeYaHeiFont (18.0f));
        drawText (g, notice, getLocalBounds(), juce::Justification::centred);
    }
    void paintGrid (juce::Graphics& g)
    {
        g.setColour (findColour (skin::kline::grid));
        for (const auto& tick : pane.axis->getTicks())
            drawGridLine (g, { 0, getWidth() }, juce::roundToInt (tick.y));
    }

    CFormulaBlock& pane;
};

CFormulaBlock::CFormulaBlock() { setInterceptsMouseClicks (false, true); }

// This part of a chart shows an indicator, such as an average of the prices.
CFormulaBlock::~CFormulaBlock()
{
    // From here on, weak references to this object are null. So nobody can reach it while it is being deleted.
    masterReference.clear();

    // The program records how long each indicator is on show. Without data, there has never been one here.
    if (data != nullptr)
        recordUsage (/*isShownNow*/ false);
}

void CFormulaBlock::attachFormula (CK_Data& bars, const std::shared_ptr<CFormula>& formula, CCalc_MaxMinValue* pricePaneRange)
{
    build (bars, pricePaneRange);
    setFormula (formula);
}

bool CFormulaBlock::attachFormulaByName (CK_Data& bars, const juce::String& name, CCalc_MaxMinValue* pricePaneRange)
{
    build (bars, pricePaneRange);
    return setIndicatorName (name);
}

void CFormulaBlock::build (CK_Data& bars, CCalc_MaxMinValue* pricePaneRange)
{
    data = std::make_unique<CFormula_Data> (bars, pricePaneRange);
    data->changed.add ([this] (int event) { refresh (event); });
    view = std::make_unique<CFormula_View> (*data);
    lines = std::make_unique<Lines> (*this);
    addAndMakeVisible (*lines);
    if (! isOverCandles())
        addAxisAndLegend();
}

void CFormulaBlock::addAxisAndLegend()
{
    cachePaintedContent (*this);
    setOpaque (true);
    axis = std::make_unique<CY_BasicCoordinate> (*data);
    axis->leavesRoomForLegend = view->leavesRoomForLegend = false;       // the legend lies above the axis and the lines
    legend = std::make_unique<CLegend> (*data);
    addAndMakeVisible (*axis);
    addAndMakeVisible (*legend);
    addButtons();
}

// Adds the buttons in the title of an indicator's pane: 学指标 (shows videos about the indicator),
// 换指标 (puts another indicator in its place), and the close button.
void CFormulaBlock::addButtons()
{
    loadCloseImages();
    closeButton.onClick = [this]
    {
        // Calls a copy, because closing may delete this pane, and its onClose with it.
        const auto close = onClose;
        if (close)
            close (*this);
    };
    learnButton.onClick = [this] { getFeatureWindows().showVideosAboutIndicators ({ getIndicatorName() }); };
    changeButton.onClick = [this]
    {
        if (listener == nullptr)
            return;

        // The indicator that the user chooses then comes into the selected pane.
        listener->paneSelected (*this);
        listener->changeRequested();
    };
    addAndMakeVisible (closeButton);

    // These two stay hidden until formulaChanged() shows them.
    addChildComponent (learnButton);
    addChildComponent (changeButton);
}

void CFormulaBlock::loadCloseImages() { setPictures (closeButton, getEmbeddedImage (closePicture), getEmbeddedImage (litClosePicture)); }

// Shows another indicator in this part of the chart, or the present one with an edited formula. Null changes nothing.
void CFormulaBlock::setFormula (const std::shared_ptr<CFormula>& formula)
{
    if (formula == nullptr)
        return;

    // The program records how long each indicator is on show. The record of the former one ends here.
    const bool isAnotherIndicator = formula->getName() != getFormulaName();
    if (isAnotherIndicator)
    {
        recordUsage (/*isShownNow*/ false);
        setLineSelected (false);
    }
    data->setFormula (formula);
    if (isAnotherIndicator)
        recordUsage (/*isShownNow*/ true);
    formulaChanged();
}

// Usage records tell how long an indicator is on show.
void CFormulaBlock::recordUsage (bool isShownNow)
{
    if (listener != nullptr && data->getFormula() != nullptr)
        listener->indicatorChanged (getIndicatorName(), isShownNow);
}

// Shows the indicator of this name. False: there is none, and the present one stays.
bool CFormulaBlock::setIndicatorName (const juce::String& name)
{
    const auto formula = CFormulaMgr::getInstance()->getFormula (name.toStdString());
    setFormula (formula);                                // null changes nothing
    return formula != nullptr;
}

// The pane has another indicator, or its indicator was edited. This function sets up the pane and shows the new values.
// An indicator is drawn either over the candles (the prices), or in a pane below them, with its own axis and buttons.
void CFormulaBlock::formulaChanged()
{
    setUpBadges();
    if (! isOverCandles())
    {
        setUpAxis();

        // There are videos only about the program's own indicators, and only if the program has a window for them.
        const bool hasVideos = data->getFormula()->isHouseIndicator();
        const bool canShowVideos = getFeatureWindows().showVideosAboutIndicators != nullptr;
        learnButton.setVisible (hasVideos && canShowVideos);

        // A small chart (lite) has no room for this button.
        changeButton.setVisible (! lite);
        setUpRangeButton();
    }
    updateView();

    // Finds new places for the buttons, as there may be others now.
    resized();
}

// Only the indicator 轮动乾坤 shows badges, in place of lines.
void CFormulaBlock::setUpBadges()
{
    if (! data->isNamed ("轮动乾坤"))
        badges = nullptr;
    else if (badges == nullptr)
    {
        badges = std::make_shared<CUniverseSymbol>();
        addAndMakeVisible (*badges);
    }
    view->badges = badges;
}

// Sets how the axis beside an indicator writes its numbers. Volumes (how many shares were traded) and amounts of money
// are large, so they are written as whole numbers, and the axis begins and ends at a round one.
void CFormulaBlock::setUpAxis()
{
    const NumberKind kindOfNumbers = getKindOfNumbers (*data);
    const bool areLargeNumbers = kindOfNumbers != NumberKind::plain;
    axis->prefersWholeNumbers = areLargeNumbers;

    // The indicator's lines must cover the same range as the axis beside them.
    axis->roundsRange = view->roundsRange = areLargeNumbers;

    // Volumes are counted in lots, which are bundles of 100 shares.
    axis->lotSize = kindOfNumbers == NumberKind::volumes ? sharesPerLot : 1;
}

// Updates the indicator when the chart has new data, or when the user has scrolled or zoomed.
void CFormulaBlock::refresh (int event)
{
    // After scrolling, the values are the same, and only the axis has to fit those that are on show now.
    // But some formulas ask which part of the chart is on show, and their values have to be calculated again.
    const bool hasOnlyScrolled = event == CGraphBasicData::rangeMoved;
    if (! hasOnlyScrolled || data->dependsOnScrolling())
        data->calculate();
    else
        data->syncVisibleRange();
    showResults();
}

void CFormulaBlock::updateView()
{
    data->calculate();
    showResults();
}

// Brings the axis, the lines and the title in line with what was calculated.
void CFormulaBlock::showResults()
{
    if (axis != nullptr)
        axis->updateRange();
    relayoutView();
    refreshLegend();
}

// An indicator consists of lines in a chart, computed from prices. This places and draws them
// anew, for instance after the user has scrolled.
void CFormulaBlock::relayoutView()
{
    view->relayout();

    // One indicator has badges (circled characters) in place of lines. They hide if
    // a notice tells why it can't be shown.
    if (badges != nullptr)
        badges->setVisible (getIndicatorNotice (*data).isEmpty());
    lines->repaint();
}

void CFormulaBlock::refreshLegend() { if (legend != nullptr) legend->update(); }

// The scale of the price pane is linear, logarithmic or in percent. The lines over the candles follow it.
void CFormulaBlock::setScaleType (int type)
{
    view->scaleType = type;
    relayoutView();
}

void CFormulaBlock::setBarStyles (CandleStyles styles)
{
    view->styles = styles;
    lines->repaint();
}

// Shows marks on the indicator's lines: the user has clicked on one of them.
void CFormulaBlock::setLineSelected (bool shouldBeSelected)
{
    if (view->selected == shouldBeSelected)
        return;
    view->selected = shouldBeSelected;
    lines->repaint();
}

// Below its prices, a chart has panes with lines computed from them. The user selects a pane by a
// click on it, and this selects or deselects it.
void CFormulaBlock::setSelected (bool shouldBeSelected)
{
    // If the user has clicked on one of the lines, these are selected, too, but never without their pane.
    if (! shouldBeSelected)
        setLineSelected (false);
    if (selected == shouldBeSelected)
        return;
    selected = shouldBeSelected;

    // The axis of a selected pane has a frame.
    repaint();
}

std::string CFormulaBlock::getFormulaName() const            { return data != nullptr ? data->getFormulaName() : std::string(); }
int CFormulaBlock::getFormulaType() const                    { return data->getFormula() != nullptr ? data->getFormula()->formulaType : 0; }

// Below its prices, a chart has panes with indicators, which are lines computed from the prices. Some indicators look
// back over a time that the user can choose. This adds buttons with the choices to the pane, such as "1年" (one year).
void CFormulaBlock::setUpRangeButton()
{
    // The buttons of the indicator that was shown here before disappear. The new one may have none.
    rangeButton = nullptr;
    const auto choices = getRangeChoices (*data);
    if (choices.isEmpty())
        return;

    // All panes look back equally far.
    takeRangeOfOtherPanes();

    // A NumberButton is a row of buttons, one for each choice. The present choice is lit.
    rangeButton = std::make_unique<NumberButton> (choices, getRangeText());
    rangeButtonWidth = rangeChoiceWidth * choices.size();
    rangeButton->getChosenText = [this] { return getRangeText(); };

    // The listener is the chart, which passes the user's choice on to all of its panes.
    rangeButton->onChosen = [this] (const juce::String& range)
    {
        if (listener != nullptr)
            listener->setRangeInAllPanes (range);
        else
            setRangeText (range);
    };
    addAndMakeVisible (*rangeButton);
}

void CFormulaBlock::takeRangeOfOtherPanes()
{
    if (isValuation (*data) && listener != nullptr)
        data->valuationDays = findValuationDays (listener->getValuationRange());
}

// Tells how far back the indicator looks, in the words of the buttons with which the user chooses it: "1年" (a year) for
// indicators that value a share, or "20" (days) for the indicator 资金雷达 (fund radar).
juce::String CFormulaBlock::getRangeText() const
{
    // The fund radar has the number of days as the first parameter of its formula.
    const auto& params = data->getFormula()->params;
    if (isFundRadar (*data) && ! params.empty())
        return juce::String ((int) params[0].getValue());

    // Each text, such as "1年", stands for a number of trading days.
    const auto* range = findRow (valuationRanges, &ValuationRange::days, data->valuationDays);
    return juce::String::fromUTF8 (range != nullptr ? range->text : defaultRange);
}

// The user has chosen how far back indicators look. For those that value a share (valuations), he chooses a time such
// as "1年" (a year), and for the indicator 资金雷达 (fund radar) a number of days such as "20".
void CFormulaBlock::setRangeText (const juce::String& range)
{
    // 0: it isn't a text for valuations.
    const int valuationDays = findValuationDays (range);
    if (valuationDays > 0)
        setValuationDays (valuationDays);
    else if (isFundRadar (*data))
        setFundRadarDays (range.getFloatValue());

    // The button of the chosen range looks pressed.
    if (rangeButton != nullptr)
        rangeButton->refreshToggles();
}

// Valuations are indicators that compare the price of a share with what its company earns.
// This function sets how many days they look back.
void CFormulaBlock::setValuationDays (int days)
{
    // The number is kept even if the pane shows another indicator, because it may show a valuation later.
    data->valuationDays = days;
    if (isValuation (*data))
        updateView();
}

// Sets how many days the indicator 资金雷达 (fund radar) looks back. Its formula has this number as its first parameter.
void CFormulaBlock::setFundRadarDays (float days)
{
    const auto formula = data->getFormula();
    if (! formula->params.empty())
    {
        formula->params[0].userValue = days;
        formula->changed = true;
    }
    updateView();
}

// Shows the value at the height of the mouse on the axis beside the indicator.
// One indicator has badges, small signs at the days of the chart. The mouse on a badge opens all badges of its day.
void CFormulaBlock::mouseMove (const juce::MouseEvent& event)
{
    // An indicator that is drawn over the prices has no axis of its own.
    if (axis != nullptr)
        axis->showCursorValueAt (event.getEventRelativeTo (axis.get()).position);

    // The badges get the event as it is, because they convert its position themselves.
    if (badges != nullptr && badges->getBounds().contains (event.getPosition()))
        badges->mouseMove (event);
}

// The mouse has left this pane of a chart. What was shown only for the place under the mouse disappears.
void CFormulaBlock::mouseExit (const juce::MouseEvent& event)
{
    // The vernier is a label on the axis. It tells the value at the height of the mouse.
    hideVernier();

    // Some panes have badges (circled characters) for each day. Those under the mouse had opened in a pop-up.
    if (badges != nullptr)
        badges->mouseExit (event);
}

// A click on one of the indicator's lines selects them, a click beside them ends that.
void CFormulaBlock::mouseDown (const juce::MouseEvent& event)
{
    const bool hitsLine = view->hitTestLine (event.getEventRelativeTo (lines.get()).position) >= 0;
    setLineSelected (hitsLine);
}

// Places the parts of an indicator's pane. An indicator that is drawn over the candles (the prices) has only its lines.
// Any other also has a title at the top, and an axis to the right of the lines.
void CFormulaBlock::resized()
{
    // The pane has no indicator yet.
    if (lines == nullptr)
        return;

    auto area = getLocalBounds();
    if (isOverCandles())
        lines->setBounds (area);
    else
    {
        layOutTitle (area.removeFromTop (titleHeight));

        // One pixel stays free to the left of the lines. The axis gets what they leave at the right.
        const int linesWidth = std::max (getWidth() - axis->getAxisLabelWidth(), 0);
        lines->setBounds (area.withX (linesLeft).withWidth (linesWidth));
        axis->setBounds (area.withLeft (lines->getRight()));
    }

    // Badges are small signs that one indicator shows in place of lines.
    if (badges != nullptr)
        badges->setBounds (lines->getBounds());
}

// Places the buttons from the right end of the title. The legend gets what is left.
void CFormulaBlock::layOutTitle (juce::Rectangle<int> title)
{
    closeButton.setBounds (title.removeFromRight (titleHeight));
    const auto placeAtRight = [&title] (juce::Component& button, int width)
    {
        title.removeFromRight (gap);
        button.setBounds (title.removeFromRight (width).withTrimmedTop (separatorHeight));
    };
    for (auto* button : { &learnButton, &changeButton })
        if (button->isVisible())
            placeAtRight (*button, button->getPreferredWidth());
    if (rangeButton != nullptr)
        placeAtRight (*rangeButton, rangeButtonWidth);
    legend->setBounds (title.withTrimmedLeft (legendLeft));
}

void CFormulaBlock::paint (juce::Graphics& g)
{
    if (! isOverCandles())
        g.fillAll (findColour (skin::window::background));
}

// A chart has candles, which show the prices, and panes with indicators below them. This draws the line that separates
// a pane from what is above it, and a frame around the axis of the pane that the user has selected.
void CFormulaBlock::paintOverChildren (juce::Graphics& g)
{
    // An indicator can also be drawn over the candles, and has no pane of its own then.
    if (isOverCandles())
        return;
    g.setColour (findColour (skin::kline::grid));
    g.fillRect (0, 0, getWidth(), separatorHeight);
    if (selected)
    {
        g.setColour (findColour (skin::kline::activeAxis));
        g.drawRect (axis->getBounds());
    }
}
