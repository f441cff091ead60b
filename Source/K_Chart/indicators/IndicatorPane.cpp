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
        if (! pane.isOverCandles())                      // the candles have a grid already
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

CFormulaBlock::~CFormulaBlock()
{
    masterReference.clear();                             // nobody may reach this pane by a weak reference while it is being deleted
    if (data != nullptr)                                 // null: the pane has never shown an indicator
        recordUsage (/*isShownNow*/ false);              // the program records how long each indicator is on show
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

// Adds the buttons of the title: 学指标 (videos about the indicator), 换指标 (another indicator in its place), and the close button.
void CFormulaBlock::addButtons()
{
    loadCloseImages();
    closeButton.onClick = [this]
    {
        const auto close = onClose;                      // a copy, because closing may delete this pane with its onClose
        if (close)
            close (*this);
    };
    learnButton.onClick = [this] { getFeatureWindows().showVideosAboutIndicators ({ getIndicatorName() }); };
    changeButton.onClick = [this]
    {
        if (listener == nullptr)
            return;
        listener->paneSelected (*this);
        listener->changeRequested();
    };
    addAndMakeVisible (closeButton);
    addChildComponent (learnButton);
    addChildComponent (changeButton);
}

void CFormulaBlock::loadCloseImages() { setPictures (closeButton, getEmbeddedImage (closePicture), getEmbeddedImage (litClosePicture)); }

// Shows another indicator in this pane, or the present one after its formula was edited. Null changes nothing.
void CFormulaBlock::setFormula (const std::shared_ptr<CFormula>& formula)
{
    if (formula == nullptr)
        return;
    const bool isAnotherIndicator = formula->getName() != getFormulaName();
    if (isAnotherIndicator)
    {
        recordUsage (/*isShownNow*/ false);              // the former indicator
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

// The pane has another indicator, or its formula was edited: sets up the axis and the buttons for it, and calculates.
void CFormulaBlock::formulaChanged()
{
    setUpBadges();
    if (! isOverCandles())
    {
        setUpAxis();
        const bool hasVideos = data->getFormula()->isHouseIndicator();           // there are videos only about the program's own indicators
        const bool canShowVideos = getFeatureWindows().showVideosAboutIndicators != nullptr;
        learnButton.setVisible (hasVideos && canShowVideos);
        changeButton.setVisible (! lite);                // a small chart has no room for it
        setUpRangeButton();
    }
    updateView();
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
// are large, so they are written as whole numbers if these can be told apart, and the axis begins and ends at a round one.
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

// Updates the pane when the chart has new data, or the user has scrolled.
void CFormulaBlock::refresh (int event)
{
    const bool hasOnlyScrolled = event == CGraphBasicData::rangeMoved;
    if (! hasOnlyScrolled || data->dependsOnScrolling())             // a formula can ask which bars are on show
        data->calculate();
    else
        data->syncVisibleRange();                        // fits the axis to the values that are on show now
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

// Finds the places of the indicator's lines and badges in the pane, and repaints them. Where a notice says why there are no lines, badges hide.
void CFormulaBlock::relayoutView()
{
    view->relayout();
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

// The next indicator that the user chooses goes into the selected pane. Deselecting a pane deselects its lines, too.
void CFormulaBlock::setSelected (bool shouldBeSelected)
{
    if (! shouldBeSelected)
        setLineSelected (false);
    if (selected == shouldBeSelected)
        return;
    selected = shouldBeSelected;
    repaint();                                           // a selected pane has a frame around its axis
}

std::string CFormulaBlock::getFormulaName() const            { return data != nullptr ? data->getFormulaName() : std::string(); }
int CFormulaBlock::getFormulaType() const                    { return data->getFormula() != nullptr ? data->getFormula()->formulaType : 0; }

// Adds the buttons with which the user chooses how far the indicator looks back.
void CFormulaBlock::setUpRangeButton()
{
    rangeButton = nullptr;
    const auto choices = getRangeChoices (*data);
    if (choices.isEmpty())
        return;
    takeRangeOfOtherPanes();
    rangeButton = std::make_unique<NumberButton> (choices, getRangeText());
    rangeButtonWidth = rangeChoiceWidth * choices.size();
    rangeButton->getChosenText = [this] { return getRangeText(); };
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

// How far the indicator looks back, as its buttons write it: "1年" for a valuation, "20" for the days of 资金雷达.
juce::String CFormulaBlock::getRangeText() const
{
    const auto& params = data->getFormula()->params;
    if (isFundRadar (*data) && ! params.empty())
        return juce::String ((int) params[0].getValue());
    const auto* range = findRow (valuationRanges, &ValuationRange::days, data->valuationDays);
    return juce::String::fromUTF8 (range != nullptr ? range->text : defaultRange);
}

// The user has chosen how far back indicators look: valuations offer times such as "1年", and 资金雷达 offers days such as "20".
void CFormulaBlock::setRangeText (const juce::String& range)
{
    const int valuationDays = findValuationDays (range);
    if (valuationDays > 0)
        setValuationDays (valuationDays);
    else if (isFundRadar (*data))
        setFundRadarDays (range.getFloatValue());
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

// The axis shows the value at the height of the mouse. If the mouse is on the badges of a bar, these open.
void CFormulaBlock::mouseMove (const juce::MouseEvent& event)
{
    if (axis != nullptr)
        axis->showCursorValueAt (event.getEventRelativeTo (axis.get()).position);
    if (badges != nullptr && badges->getBounds().contains (event.getPosition()))
        badges->mouseMove (event);                       // converts the position itself
}

// The mouse has left the pane: the axis no longer shows the value beside it, and the badges that opened under it close.
void CFormulaBlock::mouseExit (const juce::MouseEvent& event)
{
    hideVernier();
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

// A line at the top separates the panes below the candles. The axis of the selected pane has a frame.
void CFormulaBlock::paintOverChildren (juce::Graphics& g)
{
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
