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

struct ValuationRange { const char* text; int days; };
constexpr ValuationRange valuationRanges[] { { "3年", 720 }, { "2年", 480 }, { "1年", 240 }, { "6月", 120 } };

bool isValuation (const CFormula_Data& data) { return data.isCalled ("估值顶底") || data.isCalled ("估值方位"); }
bool isRadar (const CFormula_Data& data)     { return data.isCalled ("资金雷达"); }
}

class CFormulaBlock::Surface final : public juce::Component
{
public:
    explicit Surface (CFormulaBlock& owner) : pane (owner) { setInterceptsMouseClicks (false, false); }

    void paint (juce::Graphics& g) override
    {
        if (const auto notice = getIndicatorNotice (*pane.data); notice.isNotEmpty())
        {
            if (pane.overlay)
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
        listener->indicatorChanged (getIndicatorName(), false);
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
    view->titleBand = false;
    axis = std::make_unique<CY_BasicCoordinate> (*data);
    axis->titleBand = false;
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
    const auto former = getIndicatorName(), name = juce::String (formula->getName());
    if (listener != nullptr && former.isNotEmpty() && former != name)
        listener->indicatorChanged (former, false);
    data->setFormula (formula);
    if (listener != nullptr && former != name && ! lite)
        listener->indicatorChanged (name, true);
    if (former != name)
        selectLine (false);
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

void CFormulaBlock::formulaChanged()
{
    if (data->isCalled ("轮动乾坤") && badges == nullptr)
    {
        badges = std::make_shared<CUniverseSymbol>();
        addAndMakeVisible (*badges);
    }
    else if (! data->isCalled ("轮动乾坤"))
        badges = nullptr;
    view->badges = badges;

    if (! overlay)
    {
        const auto numbers = isSpecialDataIndicator (*data->getFormula());
        axis->wholeNumbers = numbers != NumberKind::plain;
        axis->roundsRange = view->roundsRange = axis->wholeNumbers;
        axis->lotSize = numbers == NumberKind::volumes ? 100 : 1;    // volumes are given in lots, as in the title
        learnButton->setVisible (data->getFormula()->isHouseIndicator() && getFeatureWindows().showUsageFilms != nullptr);
        changeButton->setVisible (! lite);
        setUpRangeButton();
    }
    updateView();
    resized();
}

void CFormulaBlock::refresh (int event)
{
    if (data == nullptr)
        return;
    if (event == CGraphBasicData::rangeMoved && ! data->needsRangeOnShow())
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

void CFormulaBlock::selectLine (bool shouldBeSelected)
{
    if (std::exchange (view->selected, shouldBeSelected) != shouldBeSelected)
        surface->repaint();
}

void CFormulaBlock::setSelected (bool shouldBeSelected)
{
    if (! shouldBeSelected)
        selectLine (false);
    if (std::exchange (selected, shouldBeSelected) != shouldBeSelected && ! overlay)
        repaint();
}

std::string CFormulaBlock::getFormulaName() const            { return data != nullptr ? data->getFormulaName() : std::string(); }
juce::String CFormulaBlock::getIndicatorName() const         { return juce::String (getFormulaName()); }
std::shared_ptr<CFormula> CFormulaBlock::getFormula() const  { return data->getFormula(); }
int CFormulaBlock::getFormulaType() const                    { return data->getFormula() != nullptr ? data->getFormula()->formulaType : 0; }

//======================================================================================================================
// The choice of a range

void CFormulaBlock::setUpRangeButton()
{
    rangeButton = nullptr;
    if (! isValuation (*data) && ! isRadar (*data))
        return;

    if (isValuation (*data) && listener != nullptr)
        setRangeText (listener->findValuationPanes());   // as in the other valuation panes
    const juce::StringArray texts = isRadar (*data) ? juce::StringArray ("60", "30", "20", "10", "5")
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

juce::String CFormulaBlock::getRangeText() const
{
    if (isRadar (*data) && ! data->getFormula()->params.empty())
        return juce::String ((int) data->getFormula()->params[0].getValue());
    for (const auto& [text, days] : valuationRanges)
        if (days == data->getValuationDays())
            return juce::String::fromUTF8 (text);
    return juce::String::fromUTF8 (defaultRange);
}

void CFormulaBlock::setRangeText (const juce::String& range)
{
    for (const auto& [text, days] : valuationRanges)
        if (range == juce::String::fromUTF8 (text) && data->getValuationDays() != days)
        {
            data->setValuationDays (days);
            if (isValuation (*data))
                updateView();
        }
    if (isRadar (*data) && range.containsOnly ("0123456789") && range.isNotEmpty() && ! data->getFormula()->params.empty())
    {
        data->getFormula()->params[0].userValue = range.getFloatValue();
        data->getFormula()->changed = true;
        updateView();
    }
    if (rangeButton != nullptr)
        rangeButton->refreshToggles();
}

//======================================================================================================================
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

void CFormulaBlock::mouseDown (const juce::MouseEvent& event)
{
    selectLine (view->hitTestLine (event.getEventRelativeTo (surface.get()).position) >= 0);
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
