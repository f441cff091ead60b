// Shortcuts that can be typed into the search field, with the names under which it lists them.
#pragma once

#include "constants/ConstantText.h"

struct stFunctionKey
{
    ConstantText code, name;
};

inline constexpr int FunctionKeyKind = 9001, IndicatorKind = 9002;            // kinds of search rows

inline constexpr stFunctionKey FunctionKeys[] =
{
    { "1", "沪深A股报价" },
    { "2", "上证A股报价" },
    { "3", "上证B股报价" },
    { "4", "深证A股报价" },
    { "5", "深证B股报价" },
    { "7", "创业板报价" },
    { "60", "沪深A股涨幅排行" },
    { "61", "上证A股涨幅排行" },
    { "62", "上证B股涨幅排行" },
    { "63", "深证A股涨幅排行" },
    { "64", "深证B股涨幅排行" },
    { "65", "中小板涨幅排行" },
    { "66", "创业板涨幅排行" },
    { "80", "沪深A股综合排名" },
    { "81", "上证A股综合排名" },
    { "82", "上证B股综合排名" },
    { "83", "深证A股综合排名" },
    { "84", "深证B股综合排名" },
    { "802", "中小板综合排名" },
    { "803", "创业板综合排名" },
    { "03", "上证指数走势" },
    { "04", "深证成指走势" },
    { "05", "F5功能切换" },
    { "06", "自选股" },
    { "10", "个股资料" },
    { "K", "K线图" },
    { "91", "1分钟K线" },
    { "92", "5分钟K线" },
    { "93", "15分钟K线" },
    { "94", "30分钟K线" },
    { "95", "60分钟K线" },
    { "96", "日K线" },
    { "97", "周K线" },
    { "98", "月K线" },
    { "615", "热点板块" },
    { "998", "深证指数列表" },
    { "999", "上证指数列表" },
};

// How usage records call the account levels, by the position of the level's bit.
inline constexpr ConstantText UserTypeNames[] = { "游客", "注册未付费用户", "付费-4", "付费-8", "付费-16", "付费-32", "付费-64", "付费-128" };
