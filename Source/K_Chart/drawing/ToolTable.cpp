#include "K_Chart/drawing/ToolTable.h"

#include "K_Chart/drawing/Figures.h"

namespace
{
using namespace figures;
using enum BarRule;
constexpr juce::uint32 yellow = 0xffffff00, red = 0xffff0000;

constexpr DrawingTool tools[]
{
    { .entry = { 2, "直线", 1, 0 }, .firstSnapsToPrice = true, .draw = straight },
    { .entry = { 1, "线段", 1, 1 }, .firstSnapsToPrice = true, .draw = segment },
    { .entry = { 3, "箭头", 1, 2 }, .name = "箭头线", .firstSnapsToPrice = true, .draw = arrow },
    { .entry = { 4, "射线", 1, 3 }, .firstSnapsToPrice = true, .draw = ray },
    { .entry = { 7, "水平线", 1, 4 }, .pointsToPlace = 1, .draw = horizontal },
    { .entry = { 8, "垂直线", 1, 5 }, .pointsToPlace = 1, .draw = vertical },

    { .entry = { 5, "平行直线", 2, 7 }, .name = "平行线", .pointsToPlace = 3, .firstSnapsToPrice = true, .colour = yellow, .draw = parallel },
    { .entry = { 6, "价格通道线", 2, 8 }, .pointsToPlace = 3, .firstSnapsToPrice = true, .colour = yellow, .draw = priceChannel },
    { .entry = { 52, "线性回归线", 2, 9 }, .rule = PointRule::regression, .dragSnapsToPrice = false, .staysOnBars = always,
      .colour = yellow, .draw = regression },
    { .entry = { 53, "线性回归带", 2, 6 }, .rule = PointRule::regression, .dragSnapsToPrice = false, .staysOnBars = always,
      .colour = yellow, .draw = regressionBand },
    { .entry = { 54, "回归通道", 2, 10 }, .rule = PointRule::regression, .dragSnapsToPrice = false, .staysOnBars = always,
      .colour = yellow, .draw = regressionChannel },
    { .entry = { 55, "标准差通道", 2, 11 }, .rule = PointRule::regression, .dragSnapsToPrice = false, .staysOnBars = always,
      .colour = yellow, .draw = deviationChannel },
    { .entry = { 56, "上升通道", 2, 12 }, .name = "向上通道", .firstSnapsToPrice = true, .staysOnBars = whileDragged,
      .colour = yellow, .draw = risingChannel },
    { .entry = { 57, "下降通道", 2, 13 }, .name = "向下通道", .firstSnapsToPrice = true, .staysOnBars = whileDragged,
      .colour = yellow, .draw = fallingChannel },

    { .entry = { threeWaves, "三浪线", 3, 15 }, .draw = waves, .completePoints = completeWaves },
    { .entry = { fiveWaves, "五浪线", 3, 16 }, .draw = waves, .completePoints = completeWaves },
    { .entry = { eightWaves, "八浪线", 3, 17 }, .draw = waves, .completePoints = completeWaves },
    { .entry = { headAndShoulders, "头肩底", 3, 18 }, .draw = waves, .completePoints = completeWaves },
    { .entry = { doubleTopOrBottom, "M头W底", 3, 14 }, .draw = waves, .completePoints = completeWaves },

    { .entry = { 9, "圆弧线", 4, 19 }, .draw = arc },
    { .entry = { 10, "圆或椭圆", 4, 20 }, .draw = ellipse },
    { .entry = { 11, "斐波纳契圆", 4, 21 }, .dragSnapsToPrice = false, .staysOnBars = always, .mayLeaveView = true, .draw = fibonacciEllipses },
    { .entry = { 12, "多圆弧", 4, 22 }, .dragSnapsToPrice = false, .staysOnBars = always, .mayLeaveView = true, .draw = arcs },
    { .entry = { 13, "抛物线", 4, 23 }, .draw = parabola },
    { .entry = { 14, "三点曲线", 4, 24 }, .pointsToPlace = 3, .draw = curveOfThree },
    { .entry = { 15, "正弦线", 4, 25 }, .draw = sine },
    { .entry = { 16, "对数螺旋线", 4, 26 }, .draw = spiral },

    { .entry = { 18, "黄金分割线", 5, 27 }, .rule = PointRule::sameBar, .draw = goldenLevels },
    { .entry = { 19, "黄金分割A", 5, 28 }, .rule = PointRule::samePrice, .firstSnapsToPrice = true, .draw = goldenMultiples },
    { .entry = { 20, "黄金分割B", 5, 29 }, .draw = goldenSpan },
    { .entry = { 21, "百分比线", 5, 30 }, .rule = PointRule::sameBar, .draw = percentLevels, .completePoints = completePercentLevels },
    { .entry = { 23, "幅度尺", 5, 31 }, .draw = rangeRuler },
    { .entry = { 17, "波浪尺", 5, 32 }, .pointsToPlace = 3, .draw = waveRuler },
    { .entry = { 25, "度量目标", 5, 33 }, .draw = measureTarget },
    { .entry = { 26, "解消点", 5, 34 }, .draw = triangleWithFixedAngles },

    { .entry = { 37, "等周期线", 6, 36 }, .dragSnapsToPrice = false, .draw = equalPeriods },
    { .entry = { 38, "斐波拉契周期线", 6, 37 }, .name = "斐波那契周期线", .dragSnapsToPrice = false, .draw = fibonacciPeriods },
    { .entry = { 39, "自由斐氏线", 6, 38 }, .pointsToPlace = 3, .dragSnapsToPrice = false, .draw = freeFibonacci },
    { .entry = { 40, "斐波纳契时间", 6, 39 }, .dragSnapsToPrice = false, .draw = fibonacciTimes },
    { .entry = { 41, "自由周期", 6, 40 }, .pointsToPlace = 1, .dragSnapsToPrice = false, .draw = squarePeriods },
    { .entry = { 42, "时间尺", 6, 41 }, .rule = PointRule::samePrice, .dragSnapsToPrice = false, .draw = timeRuler },
    { .entry = { 43, "周期尺", 6, 42 }, .pointsToPlace = 3, .dragSnapsToPrice = false, .draw = periodRuler },
    { .entry = { 44, "对称线", 6, 43 }, .dragSnapsToPrice = false, .draw = symmetricTimes },
    { .entry = { 45, "对称角度线", 6, 35 }, .dragSnapsToPrice = false, .draw = symmetricAngle },

    { .entry = { 29, "矩形", 7, 44 }, .draw = rectangle },
    { .entry = { 30, "时空矩形", 7, 45 }, .dragSnapsToPrice = false, .staysOnBars = always, .draw = timePriceBox },
    { .entry = { 31, "箱体线", 7, 46 }, .rule = PointRule::boxOfBars, .dragSnapsToPrice = false, .staysOnBars = always, .draw = boxWithText },
    { .entry = { 32, "三角形", 7, 47 }, .pointsToPlace = 3, .draw = triangle },
    { .entry = { 33, "平行四边形", 7, 48 }, .pointsToPlace = 3, .draw = parallelogram },

    { .entry = { 63, "江恩角度线", 8, 49 }, .dragSnapsToPrice = false, .staysOnBars = whileDragged, .mayLeaveView = true, .draw = gannAngles },
    { .entry = { 64, "江恩箱", 8, 50 }, .dragSnapsToPrice = false, .staysOnBars = whileDragged, .mayLeaveView = true, .draw = gannBox },
    { .entry = { 65, "速阻线", 8, 51 }, .dragSnapsToPrice = false, .staysOnBars = whileDragged, .mayLeaveView = true, .draw = speedLines },

    { .entry = { 66, "安德鲁音叉线", 9, 52 }, .pointsToPlace = 3, .dragSnapsToPrice = false, .draw = andrewsFork },
    { .entry = { 67, "多通道线", 9, 53 }, .pointsToPlace = 3, .dragSnapsToPrice = false, .draw = quarterChannels },
    { .entry = { 68, "栅形线", 9, 54 }, .pointsToPlace = 3, .dragSnapsToPrice = false, .draw = fence },
    { .entry = { 69, "江恩网络", 9, 55 }, .draw = gannGrid },

    { .entry = { 35, "上涨标记", 10, 56 }, .pointsToPlace = 1, .dragSnapsToPrice = false, .colour = red, .draw = riseMark },
    { .entry = { 36, "下跌标记", 10, 57 }, .pointsToPlace = 1, .dragSnapsToPrice = false, .colour = red, .draw = fallMark },
    { .entry = { textNote, "文字标注", 11, 58 }, .draw = note },
};

constexpr PaletteEntry actions[]
{
    { freeBrush, "随笔", 11, 64 }, { deleteOneLine, "删除线", 11, 59 }, { deleteAllLines, "删除所有线", 11, 60 }, { hideOrShowLines, "隐藏|显示", 11, 61 },
    { switchLayout, "样式切换", 11, 62 }, { lineSettings, "风格设置", 11, 63 },
};
}

const DrawingTool* findTool (int id)
{
    const auto* found = std::ranges::find_if (tools, [id] (const DrawingTool& tool) { return tool.entry.id == id; });
    return found != std::end (tools) ? found : nullptr;
}

// The drawing tools, and behind them the other buttons of the palette.
std::span<const PaletteEntry> getPaletteEntries()
{
    static const auto entries = []
    {
        std::vector<PaletteEntry> list;
        for (const auto& tool : tools)
            list.push_back (tool.entry);
        list.insert (list.end(), std::begin (actions), std::end (actions));
        return list;
    }();
    return entries;
}

static void copyBar (const KeyPoint& from, KeyPoint& to) { to.x = from.x; to.time = from.time; to.barsAhead = from.barsAhead; }
static void copyPrice (const KeyPoint& from, KeyPoint& to) { to.y = from.y; to.price = from.price; }

// After the user has moved a point of a drawing, moves the others as far as the rule of its tool asks for it.
void moveOtherPoints (const DrawingTool& tool, std::vector<KeyPoint>& points, const KeyPoint& moved, const FigureChart& chart)
{
    if (points.size() < 2)
        return;
    if (tool.rule == PointRule::regression)
        fitRegression (points, chart);
    else if (tool.rule == PointRule::boxOfBars)
        fitBox (points, chart);
    else if (tool.rule == PointRule::sameBar)
        for (auto& point : points)
            copyBar (moved, point);
    else if (tool.rule == PointRule::samePrice)
        for (auto& point : points)
            copyPrice (moved, point);
}
