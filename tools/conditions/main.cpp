// write_conditions FOLDER: writes the conditions that the program comes with. The user's combinations beside them stay.
#include <iostream>

#include "constants/ConstantText.h"
#include "selection/conditions/ConditionStore.h"

namespace
{
struct Row
{
    ConstantText group, caption, keyWord, unitText, note;
    double unit;
    Comparison comparison;
    double first, second = 0;
    int decimals = 2;
};

constexpr double hundredMillion = 1e8;
constexpr auto above = Comparison::above, below = Comparison::below, between = Comparison::between;

constexpr Row rows[]
{
    { "行情", "现价", "NewPrice", "元", "最新成交价", 1, above, 10 },
    { "行情", "涨幅", "IncreaseRatio", "%", "最新价相对昨收价", 1, above, 3 },
    { "行情", "市盈率", "IncomeRatio", "倍", "总市值与净利润之比", 1, between, 0, 30 },
    { "行情", "市净率", "NetRatio", "倍", "总市值与净资产之比", 1, below, 3 },
    { "行情", "成交量", "Volume", "万手", "当日累计成交", 1e6, above, 10, 0, 0 },
    { "行情", "总市值", "TotalMarketValue", "亿", "现价与总股本之积", hundredMillion, above, 100, 0, 0 },
    { "行情", "流通市值", "CirculateMarketValue", "亿", "现价与流通股本之积", hundredMillion, above, 50, 0, 0 },

    { "每股", "每股收益", "EPS", "元", "最新报告期", 1, above, 0.2 },
    { "每股", "每股净资产", "BPS", "元", "最新报告期", 1, above, 5 },
    { "每股", "每股公积金", "ReservePS", "元", "最新报告期", 1, above, 1 },
    { "每股", "每股未分配利润", "UndistributedPS", "元", "最新报告期", 1, above, 1 },
    { "每股", "每股现金流", "CashPS", "元", "最新报告期", 1, above, 1 },

    { "盈利", "净资产收益率", "ROE", "%", "净利润与净资产之比", 1, above, 3 },
    { "盈利", "销售毛利率", "GrossMargin", "%", "毛利与营业收入之比", 1, above, 30 },
    { "盈利", "净利率", "NetMargin", "%", "净利润与营业收入之比", 1, above, 10 },
    { "盈利", "营业利润率", "OperatingMargin", "%", "营业利润与营业收入之比", 1, above, 10 },
    { "盈利", "净利润", "NetProfit", "亿", "最新报告期", hundredMillion, above, 5, 0, 0 },
    { "盈利", "营业收入", "Income", "亿", "最新报告期", hundredMillion, above, 50, 0, 0 },

    { "成长", "净利润增长率", "ProfitGrowth", "%", "相对上年同期", 1, above, 20 },
    { "成长", "营业收入增长率", "IncomeGrowth", "%", "相对上年同期", 1, above, 20 },

    { "偿债", "资产负债率", "DebtRatio", "%", "总负债与总资产之比", 1, below, 50 },
    { "偿债", "流动比率", "CurrentRatio", "倍", "流动资产与流动负债之比", 1, above, 2 },

    { "股本", "总股本", "TotalShares", "亿股", "全部股份", hundredMillion, below, 10 },
    { "股本", "流通股本", "FloatShares", "亿股", "可以交易的股份", hundredMillion, below, 5 },
    { "股本", "总资产", "TotalAssets", "亿", "最新报告期", hundredMillion, above, 100, 0, 0 },
    { "股本", "股东权益", "Equity", "亿", "最新报告期", hundredMillion, above, 50, 0, 0 },
};

juce::String twoDigits (int number) { return juce::String (number).paddedLeft ('0', 2); }
}

int main (int argc, char** argv)
{
    if (argc != 2)
    {
        std::cerr << "usage: write_conditions FOLDER\n";
        return 2;
    }

    combine_condition_mgr store (juce::File::getCurrentWorkingDirectory().getChildFile (juce::String::fromUTF8 (argv[1])));
    int group = -1, place = 0;
    for (const Row* former = nullptr; const auto& row : rows)
    {
        if (former == nullptr || ! (former->group == std::string_view (row.group)))
        {
            ++group;
            place = 0;
        }
        former = &row;

        st_condition condition;
        condition.name = twoDigits (place) + juce::String (row.caption);
        condition.keyWord = row.keyWord;
        condition.isFormula = false;
        condition.group = twoDigits (group) + juce::String (row.group);
        condition.explain = juce::String (row.unitText) + juce::String::fromUTF8 ("（") + juce::String (row.note) + juce::String::fromUTF8 ("）");
        condition.isSystem = true;
        condition.varType = static_cast<int> (row.comparison);
        condition.hasFirstCondition = true;
        condition.firstValue = row.first;
        condition.hasSecondCondition = row.comparison == between;
        condition.secondValue = row.second;
        condition.decimalDigits = row.decimals;
        condition.unit = row.unit;

        select_stock_combine_condition entry;
        entry.conditions = { condition };
        entry.name = twoDigits (place++) + "#" + juce::String (row.caption);
        entry.parentName = juce::String (group) + "#" + juce::String (row.group);
        if (! store.save (entry))
        {
            std::cerr << entry.name << " can't be written\n";
            return 1;
        }
    }
    return 0;
}
