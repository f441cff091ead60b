#include "K_Chart/indicators/IndicatorPane.h"

#include "K_Chart/indicators/IndicatorLegend.h"
#include "K_Chart/indicators/IndicatorNotices.h"
#include "K_Chart/indicators/IndicatorTexts.h"
#include "K_Chart/pane/FlagBadges.h"
#include "formula/FormulaStore.h"
#include "shell/framework/FeatureWindows.h"
#include "widgets/Buttons.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"
#include "widgets/QuickRenderer.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr uint32_t noticeColour = 0xff999999;
constexpr int legendLeft = 10;                           // room for the handle that folds a page's parts
constexpr int titleHeight = 20, chartLeft = 1, gap = 5, rangeChoiceWidth = 30;
constexpr int closePicture = 6, litClosePicture = 7;
constexpr int sharesPerLot = 100;

// How far 估值顶底 and 估值方位 can look back, in trading days.
struct ValuationRange { const char* text; int days; };
constexpr ValuationRange valuationRanges[] { { "3年", 720 }, { "2年", 480 }, { "1年", 240 }, { "6月", 120 } };

bool isValuation (const CFormula_Data& data) { return data.isNamed ("估值顶底") || data.isNamed ("估值方位"); }
bool isFundRadar (const CFormula_Data& data) { return data.isNamed ("资金雷达"); }
}

class CFormulaBlock::Surface final : public juce::Component
{
public:
    explicit Surface (CFormulaBlock& owner) : pane (owner) { setInterceptsMouseClicks (false, false); }

    void paint (juce::Graphics& g) override
    {
        const auto notice = getIndicatorNotice (*pane.data);                     // why there are no lines
        if (notice.isNotEmpty())
        {
            if (pane.overlay)                            // a notice would cover the candles
                return;
            g.setColour (juce::Colour (noticeColour));
            g.setFont (makeYaHeiFont (18.0f));
            return drawText (g, notice, getLocalBounds(), juce::Justification::centred, true);
        }
        if (pane.axis != nullptr)
        {
            g.setColour (findColour (skin::kline::grid));
            for (const auto& tick : pane.axis->getTicks())
                drawGridLine (g, { 0, getWidth() }, juce::roundToInt (tick.y));
        }
        pane.view->paint (g);
    }
    void resized() override { pane.view->setBounds (getLocalBounds()); }

private:
    CFormulaBlock& pane;
};

//======================================================================================================================
CFormulaBlock::CFormulaBlock()
{
    setInterceptsMouseClicks (false, true);
}

CFormulaBlock::~CFormulaBlock()
{
    masterReference.clear();
    if (listener != nullptr && data != nullptr && data->getFormula() != nullptr)
        listener->indicatorChanged (getIndicatorName(), false);      // it is no longer on show
}

void CFormulaBlock::attachFormula (CK_Data& bars, const std::shared_ptr<CFormula>& formula, CCalc_MaxMinValue* range)
{
    build (bars, range);
    setFormula (formula);
}

bool CFormulaBlock::attachFormulaByName (CK_Data& bars, const juce::String& name, CCalc_MaxMinValue* range)
{
    build (bars, range);
    setIndicatorName (name);
    return data->getFormula() != nullptr;
}

// Makes what the pane consists of. An indicator over the candles has only its lines; the others have an axis, a title and buttons.
void CFormulaBlock::build (CK_Data& bars, CCalc_MaxMinValue* range)
{
    data = std::make_unique<CFormula_Data> (bars, range);
    data->changed.add ([this] (int event) { refresh (event); });     // more data to calculate with has come
    view = std::make_unique<CFormula_View> (*data);
    surface = std::make_unique<Surface> (*this);
    addAndMakeVisible (*surface);
    if (overlay)
        return;

    cachePaintedContent (*this);
    setOpaque (true);                                    // so that nothing is drawn behind it
    view->hasTitleBand = false;
    axis = std::make_unique<CY_BasicCoordinate> (*data);
    axis->hasTitleBand = false;
    legend = std::make_unique<CLegend> (*data);
    learnButton = std::make_unique<LearnFormulaButton> (LearnFormulaButton::learn);
    learnButton->onClick = [this] { getFeatureWindows().showUsageFilms ({ getIndicatorName() }); };
    changeButton = std::make_unique<LearnFormulaButton> (LearnFormulaButton::change);
    changeButton->onClick = [this]
    {
        if (listener == nullptr)
            return;
        listener->paneSelected (*this);
        listener->changeRequested();
    };
    closeButton.onClick = [this]
    {
        if (const auto close = onClose)                  // may delete this pane
            close (*this);
    };
    loadCloseImages();

    addAndMakeVisible (*axis);
    addAndMakeVisible (*legend);
    addAndMakeVisible (closeButton);
    addChildComponent (*learnButton);
    addChildComponent (*changeButton);
}

void CFormulaBlock::loadCloseImages() { setPictures (closeButton, getEmbeddedImage (closePicture), getEmbeddedImage (litClosePicture)); }

//======================================================================================================================
void CFormulaBlock::setFormula (const std::shared_ptr<CFormula>& formula)
{
    if (formula == nullptr)
        return;
    const auto formerName = getIndicatorName(), name = juce::String (formula->getName());
    const bool isAnotherIndicator = name != formerName;
    if (isAnotherIndicator && formerName.isNotEmpty() && listener != nullptr)
        listener->indicatorChanged (formerName, false);  // it is no longer on show
    data->setFormula (formula);
    if (isAnotherIndicator && listener != nullptr)
        listener->indicatorChanged (name, true);         // this one is from now on
    if (isAnotherIndicator)
        setLineSelected (false);
    formulaChanged();
}

void CFormulaBlock::setIndicatorName (const juce::String& name)
{
    setFormula (CFormulaMgr::getInstance()->getFormula (name.toStdString()));
}

bool CFormulaBlock::reloadFormula()
{
    const auto formula = CFormulaMgr::getInstance()->getFormula (getFormulaName());
    setFormula (formula);
    return formula != nullptr;
}

// The pane has another indicator, or its formula was edited: sets up the axis and the buttons for it, and calculates.
void CFormulaBlock::formulaChanged()
{
    setUpBadges();
    if (! overlay)
    {
        setUpAxis();
        const bool hasFilms = isOffered (getFeatureWindows().showUsageFilms);
        learnButton->setVisible (data->getFormula()->isHouseIndicator() && hasFilms);        // there are films only on the program's own
        changeButton->setVisible (! lite);               // a small chart has no room for it
        setUpRangeButton();
    }
    updateView();
    resized();
}

// Only the indicator 轮动乾坤 shows badges, in place of lines.
void CFormulaBlock::setUpBadges()
{
    const bool hasBadges = data->isNamed ("轮动乾坤");
    if (! hasBadges)
        badges = nullptr;
    else if (badges == nullptr)
    {
        badges = std::make_shared<CUniverseSymbol>();
        addAndMakeVisible (*badges);
    }
    view->badges = badges;
}

// The axis writes volumes and amounts of money as whole numbers, and volumes in lots, as the pane's title does.
void CFormulaBlock::setUpAxis()
{
    const auto numberKind = isSpecialDataIndicator (*data->getFormula());
    axis->wholeNumbers = numberKind != NumberKind::plain;
    axis->roundsRange = view->roundsRange = axis->wholeNumbers;
    axis->lotSize = numberKind == NumberKind::volumes ? sharesPerLot : 1;
}

// The chart has other bars, or has scrolled. After scrolling few formulas need to run again: their results cover all bars.
void CFormulaBlock::refresh (int event)
{
    if (data == nullptr)
        return;
    const bool hasOnlyScrolled = event == CGraphBasicData::rangeMoved;
    if (hasOnlyScrolled && ! data->needsRangeOnShow())
        data->syncVisibleRange();
    else
        data->calculate();
    relayoutAll();
}

void CFormulaBlock::updateView()
{
    data->calculate();
    relayoutAll();
}

// Brings the axis, the lines and the title in line with what was calculated.
void CFormulaBlock::relayoutAll()
{
    if (axis != nullptr)
        axis->updateRange();
    relayoutView();
    refreshLegend();
}

void CFormulaBlock::relayoutView()
{
    view->relayout();
    if (badges != nullptr)
        badges->setVisible (getIndicatorNotice (*data).isEmpty());
    surface->repaint();
}

void CFormulaBlock::refreshLegend()
{
    if (legend != nullptr)
        legend->update();
}

// The mouse has left the chart: the axis no longer shows the value beside it.
void CFormulaBlock::hideVernier()
{
    if (axis != nullptr)
        axis->hideCursorValue();
}

void CFormulaBlock::setScaleType (int type)
{
    view->scaleType = type;
    if (axis != nullptr)
        axis->setCoordinateType (type);
    relayoutView();
}

void CFormulaBlock::setBarStyles (CandleStyles styles)
{
    view->styles = styles;
    surface->repaint();
}

void CFormulaBlock::reloadData() { data->reloadExtras(); }

// Shows marks on the indicator's lines: the user has clicked on one of them.
void CFormulaBlock::setLineSelected (bool shouldBeSelected)
{
    if (view->selected == shouldBeSelected)
        return;
    view->selected = shouldBeSelected;
    surface->repaint();
}

// The next indicator that the user chooses goes into the selected pane. Its axis has a frame.
void CFormulaBlock::setSelected (bool shouldBeSelected)
{
    if (! shouldBeSelected)
        setLineSelected (false);
    const bool changes = selected != shouldBeSelected;
    selected = shouldBeSelected;
    if (changes && ! overlay)
        repaint();
}

std::string CFormulaBlock::getFormulaName() const            { return data != nullptr ? data->getFormulaName() : std::string(); }
juce::String CFormulaBlock::getIndicatorName() const         { return juce::String (getFormulaName()); }
std::shared_ptr<CFormula> CFormulaBlock::getFormula() const  { return data->getFormula(); }
int CFormulaBlock::getFormulaType() const                    { return data->getFormula() != nullptr ? data->getFormula()->formulaType : 0; }

//======================================================================================================================
// Some indicators let the user choose in their title how far they look back: valuations "6月" to "3年", 资金雷达 5 to 60 days.
void CFormulaBlock::setUpRangeButton()
{
    rangeButton = nullptr;
    if (! isValuation (*data) && ! isFundRadar (*data))
        return;

    if (isValuation (*data) && listener != nullptr)
        setRangeText (listener->findValuationPanes());   // they all look back equally far
    const juce::StringArray texts = isFundRadar (*data) ? juce::StringArray ("60", "30", "20", "10", "5")
                                                        : juce::StringArray ("6月"_s, "1年"_s, "2年"_s, "3年"_s);
    rangeButton = std::make_unique<NumberButton> (texts, getRangeText());
    rangeWidth = rangeChoiceWidth * texts.size();
    rangeButton->getChosenText = [this] { return getRangeText(); };
    rangeButton->onChosen = [this] (const juce::String& text)
    {
        if (listener != nullptr)
            listener->rangeChosen (text);                // sets it in every pane, this one too
        else
            setRangeText (text);
    };
    addAndMakeVisible (*rangeButton);
}

// How far the indicator looks back, as its buttons write it: "1年", or days for 资金雷达, whose formula has them as its parameter.
juce::String CFormulaBlock::getRangeText() const
{
    const auto& params = data->getFormula()->params;
    if (isFundRadar (*data) && ! params.empty())
        return juce::String ((int) params[0].getValue());
    for (const auto& [text, days] : valuationRanges)
        if (days == data->getValuationDays())
            return juce::String::fromUTF8 (text);
    return juce::String::fromUTF8 (defaultRange);
}

// The user chose how far indicators look back: "1年" and the like are for valuations, mere numbers of days for 资金雷达.
void CFormulaBlock::setRangeText (const juce::String& range)
{
    for (const auto& [text, days] : valuationRanges)
        if (range == juce::String::fromUTF8 (text) && data->getValuationDays() != days)
        {
            data->setValuationDays (days);
            if (isValuation (*data))
                updateView();
        }

    const bool isNumberOfDays = range.isNotEmpty() && range.containsOnly ("0123456789");
    if (isNumberOfDays && isFundRadar (*data) && ! data->getFormula()->params.empty())
    {
        data->getFormula()->params[0].userValue = range.getFloatValue();
        data->getFormula()->changed = true;
        updateView();
    }
    if (rangeButton != nullptr)
        rangeButton->refreshToggles();
}

//======================================================================================================================
// The axis shows the value beside the mouse, and the badges of a bar open under it.
void CFormulaBlock::mouseMove (const juce::MouseEvent& event)
{
    if (axis != nullptr)
        axis->showCursorValueAt (event.position.translated (0, -(float) axis->getY()));
    if (badges != nullptr && badges->getBounds().contains (event.getPosition()))
        badges->mouseMove (event.getEventRelativeTo (badges.get()));
}

void CFormulaBlock::mouseExit (const juce::MouseEvent& event)
{
    hideVernier();
    if (badges != nullptr)
        badges->mouseExit (event.getEventRelativeTo (badges.get()));
}

// A click on one of the indicator's lines selects them, a click beside them ends that.
void CFormulaBlock::mouseDown (const juce::MouseEvent& event)
{
    const bool hitsLine = view->hitTestLine (event.getEventRelativeTo (surface.get()).position) >= 0;
    setLineSelected (hitsLine);
}

void CFormulaBlock::resized()
{
    if (surface == nullptr)
        return;
    auto area = getLocalBounds();
    if (overlay)
        surface->setBounds (area);
    else
    {
        auto title = area.removeFromTop (titleHeight);
        area = area.withX (chartLeft).withWidth (std::max (getWidth() - axis->getAxisLabelWidth(), 0));  // lined up with the price pane's chart
        surface->setBounds (area);
        axis->setBounds (area.withLeft (std::min (area.getRight(), getWidth())).withRight (getWidth()));

        closeButton.setBounds (title.removeFromRight (titleHeight));
        for (auto* button : { learnButton.get(), changeButton.get() })
            if (button->isVisible())
            {
                title.removeFromRight (gap);
                button->setBounds (title.removeFromRight (button->getPreferredWidth()).withTrimmedTop (1));
            }
        if (rangeButton != nullptr)
        {
            title.removeFromRight (gap);
            rangeButton->setBounds (title.removeFromRight (rangeWidth).withTrimmedTop (1));
        }
        legend->setBounds (title.withTrimmedLeft (legendLeft));
    }
    if (badges != nullptr)
        badges->setBounds (area);
}

void CFormulaBlock::lookAndFeelChanged()
{
    if (axis == nullptr)
        return;
    loadCloseImages();
    repaint();
}

void CFormulaBlock::paint (juce::Graphics& g)
{
    if (! overlay)
        g.fillAll (findColour (skin::window::background));
}

void CFormulaBlock::paintOverChildren (juce::Graphics& g)
{
    if (overlay || axis == nullptr)
        return;
    g.setColour (findColour (skin::kline::grid));
    g.fillRect (0, 0, getWidth(), 1);
    if (selected)
    {
        g.setColour (findColour (skin::kline::activeAxis));
        g.drawRect (axis->getBounds());
    }
}
