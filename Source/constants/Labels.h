// Captions and small option lists of charts, search and drawing tools.
#pragma once

#include <cstdint>

#include "constants/Columns.h"
#include "constants/FunctionKeys.h"

inline constexpr ConstantText WeekdayNames[] = { "星期日", "星期一", "星期二", "星期三", "星期四", "星期五", "星期六" };
inline constexpr ConstantText WeekdayChars[] = { "日", "一", "二", "三", "四", "五", "六" };

// The periods of K-line bars, as the library counts them, and their captions.
enum BarPeriod { minuteBars, fiveMinuteBars, quarterHourBars, halfHourBars, hourBars, dayBars, weekBars, monthBars, quarterBars };
inline constexpr ConstantText KlinePeriodNames[] = { "1分钟", "5分钟", "15分钟", "30分钟", "小时线", "日线", "周线", "月线", "季线" };

inline constexpr ConstantText PriceFormats[] = { "%d", "%.1f", "%.2f", "%.3f", "%.4f", "%.5f" };   // by number of decimals

enum ShareType { aShare = 9, bShare = 10 };                                 // as the library numbers them

struct stSearchCategory
{
    int kind;
    ConstantText caption;
};

inline constexpr stSearchCategory SearchCategories[] =
{
    { 0, "指数" }, { 1, "股票" }, { FunctionKeyKind, "功能" }, { IndicatorKind, "指标" }, { 9900, "板块" }
};

inline constexpr ConstantText LineWidthNames[] = { "细", "中", "粗" };
inline constexpr ConstantText LineStyleNames[] = { "实  线 ______", "点划线 ._._._", "虚  线 ......" };
inline constexpr ConstantText FontSizeNames[]  = { "1号", "5号", "10号", "15号", "20号" };
inline constexpr ConstantText FontNames[]      = { "宋体", "黑体", "楷体", "仿宋" };

// The block table of the limit-up analysis.
struct stLimitUpColumn
{
    ConstantText title;
    int id, width, justification;
    uint32_t textColour;
    int minimumWidth = 30, maximumWidth = -1;
    int flags = 11;                                      // visible, resizable, on the column menu
    int insertIndex = -1;                                // -1: at the end
};

inline constexpr stLimitUpColumn LimitUpBoardColumns[] =
{
    { "序号", 1, 10, centredCell, 0xffffffff },
    { "板块名称", 2, 40, leftCell, 0xffffffff },
    { "涨停(个股数)", 3, 20, rightCell, 0xffff0000 },
    { "自然涨停个股数", 4, 30, rightCell, 0xffff0000 },
    { "炸板", 5, 20, rightCell, 0xff01d56a },
    { "领涨个股", 6, 40, centredCell, 0xffffffff },
};
