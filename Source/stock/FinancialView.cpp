#include "stock/FinancialView.h"

#include <cmath>

#include "QZ_Common/Text.h"
#include "constants/ConstantText.h"
#include "constants/Literals.h"
#include "stock/StockFigures.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

namespace
{
enum class Form { amount, percent, amountAndPercent };

struct Entry
{
    ConstantText label;
    double v1::Financial::* value;
    Form form = Form::amount;
};

constexpr Entry entries[]
{
    { "总股本", &v1::Financial::totalShares },
    { "每股收益", &v1::Financial::basicEps },
    { "每股净资产", &v1::Financial::netAssetsPerShare },
    { "净资产收益率", &v1::Financial::roe, Form::percent },
    { "每股公积金", &v1::Financial::reservePerShare },
    { "每股未分配", &v1::Financial::undistributedPerShare },
    { "净利润同比", &v1::Financial::profitGrowth },
    { "主营收入同比", &v1::Financial::incomeGrowth },
    { "销售毛利率", &v1::Financial::grossMargin },
    { "流动资产", &v1::Financial::currentAssets },
    { "固定资产", &v1::Financial::fixedAssets },
    { "流动负债", &v1::Financial::currentLiabilities },
    { "长期负债", &v1::Financial::longTermLiabilities },
    { "总负债", &v1::Financial::totalLiabilities },
    { "股东权益", &v1::Financial::equity },
    { "资本公积金", &v1::Financial::capitalReserve },
    { "资产负债率", &v1::Financial::debtRatio, Form::amountAndPercent },
};
constexpr int emptyRowsBelow = 2;

juce::String format (double value, Form form)
{
    const juce::String unit (form == Form::amount ? "" : "%");
    if (! std::isfinite (value))
        return getMissingText() + (form == Form::amountAndPercent ? unit : juce::String());
    if (form == Form::percent && std::abs (value) < DBL_EPSILON)
        return "0.00";
    if (form != Form::percent && value >= 1e8)
        return formatFixed (value / 1e8, 2) + "亿"_s + unit;
    if (form != Form::percent && value >= 1e4)
        return formatFixed (value / 1e4, 2) + "万"_s + unit;
    return formatFixed (value, 2) + unit;
}
}

std::vector<FinancialFigure> getFinancialFigures (const v1::Financial& record)
{
    std::vector<FinancialFigure> figures;
    for (const auto& entry : entries)
        figures.push_back ({ entry.label, format (record.*entry.value, entry.form) });
    return figures;
}

//======================================================================================================================
FinancialView::FinancialView (const PanelContext& context) : StockPanel (context), figures (getFinancialFigures ({}))
{
    figures.resize (figures.size() + emptyRowsBelow);
    list.setModel (this);
    list.setRowHeight (22);
    list.setColour (juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);
    list.setWantsKeyboardFocus (false);
    addAndMakeVisible (list);
}

void FinancialView::startFollowing()
{
    const auto published = v1::QZdata_getFin ({ params.code.toStdString() });
    figures = getFinancialFigures (published.empty() ? v1::Financial() : *published.front());
    figures.resize (figures.size() + emptyRowsBelow);
    list.updateContent();
    list.repaint();
}

void FinancialView::reloadData()
{
    if (isVisible() && params.code.isNotEmpty())
        startFollowing();
}

void FinancialView::paint (juce::Graphics& g) { drawFrame (g, skin::finance::frame); }
void FinancialView::resized() { list.setBounds (getLocalBounds().reduced (1).withTrimmedLeft (13)); }

void FinancialView::paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool)
{
    if (row < 0 || row >= getNumRows())
        return;

    const auto& figure = figures[static_cast<size_t> (row)];
    const int column = (width - 13) / 2;
    g.setFont (makeYaHeiFont (18.0f));
    g.setColour (getSkinColour (skin::finance::label));
    drawText (g, figure.label, 0, 0, column, height, juce::Justification::centredLeft);
    g.setColour (getSkinColour (skin::finance::value));
    drawText (g, figure.value, column, 0, column, height, juce::Justification::centredRight);
}
