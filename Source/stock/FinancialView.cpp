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
enum class Form { amount, percent, debtRatio };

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
    { "资产负债率", &v1::Financial::debtRatio, Form::debtRatio },
};
constexpr int leftMargin = 13, rightMargin = 13;

// Large amounts are given in 亿 (a hundred million) or 万 (ten thousand).
juce::String shortenAmount (double amount)
{
    if (amount >= 1e8)
        return formatFixed (amount / 1e8, 2) + "亿"_s;
    if (amount >= 1e4)
        return formatFixed (amount / 1e4, 2) + "万"_s;
    return formatFixed (amount, 2);
}

// A number of percent, with the sign behind it. Only a zero stands without the sign.
juce::String formatPercent (double percent)
{
    const bool isZero = std::abs (percent) < DBL_EPSILON;
    return isZero ? "0.00" : formatFixed (percent, 2) + "%";
}

// Writes a figure from a company's report, such as its profit per share, as text. For a figure that the company hasn't
// published, the text is "一", which looks like a dash.
juce::String format (double value, Form form)
{
    const bool isPublished = std::isfinite (value);
    if (form == Form::percent && isPublished)
        return formatPercent (value);

    // All other published figures are written as amounts, such as "1.25亿". The debt ratio always gets a "%" behind the
    // amount: "45.20%", or "一%" if it isn't published.
    const auto text = isPublished ? shortenAmount (value) : getTextForMissingValue();
    const bool isDebtRatio = form == Form::debtRatio;
    return isDebtRatio ? text + "%" : text;
}
}

// The company's key figures, each with its label and its value as text.
std::vector<FinancialFigure> getFinancialFigures (const v1::Financial& record)
{
    std::vector<FinancialFigure> figures;
    for (const auto& entry : entries)
        figures.push_back ({ entry.label, format (record.*entry.value, entry.form) });
    return figures;
}

//======================================================================================================================
// As long as no security is chosen, the list names the figures of a company, with "一" in place of the values.
FinancialView::FinancialView (const PanelContext& context) : StockPanel (context), figures (getFinancialFigures ({}))
{
    list.setModel (this);
    list.setRowHeight (22);
    list.setColour (juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);
    list.setWantsKeyboardFocus (false);
    addAndMakeVisible (list);
}

// Shows the figures that the company has published last.
void FinancialView::showSecurity()
{
    const auto reports = v1::QZdata_getFin ({ params.code.toStdString() });
    figures = getFinancialFigures (reports.empty() ? v1::Financial() : *reports.front());
    list.repaint();
}

void FinancialView::reloadData()
{
    if (isVisible() && params.code.isNotEmpty())
        showSecurity();
}

void FinancialView::paint (juce::Graphics& g) { drawFrame (g, skin::finance::frame); }
void FinancialView::resized() { list.setBounds (getLocalBounds().reduced (1).withTrimmedLeft (leftMargin)); }

void FinancialView::paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool)
{
    if (row < 0 || row >= std::ssize (figures))
        return;

    const auto& figure = figures[static_cast<size_t> (row)];
    const int columnWidth = (width - rightMargin) / 2;
    g.setFont (makeYaHeiFont (18.0f));
    g.setColour (getSkinColour (skin::finance::label));
    drawText (g, figure.label, 0, 0, columnWidth, height, juce::Justification::centredLeft);
    g.setColour (getSkinColour (skin::finance::value));
    drawText (g, figure.value, columnWidth, 0, columnWidth, height, juce::Justification::centredRight);
}
