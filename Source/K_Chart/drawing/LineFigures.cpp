// Straight lines, and lines fitted to the bars under them.
#include "K_Chart/drawing/Figures.h"

namespace figures
{
Figure segment (const FigureInput& input)
{
    Figure figure;
    figure.add ({ input.at (0), input.at (input.size() - 1) });
    return figure;
}

Figure straight (const FigureInput& input)
{
    Figure figure;
    figure.add (extendToBounds ({ input.at (0), input.at (1) }, input.chart));
    return figure;
}

Figure arrow (const FigureInput& input)
{
    constexpr float headSize = 10;
    const Line shaft (input.at (0), input.at (1));
    Figure figure;
    figure.add (shaft.withShortenedEnd (std::min (headSize, shaft.getLength())), Figure::Stroke::solid);
    if (shaft.getLength() > 0)
        figure.addPath ({ shaft.getEnd(), shaft.getPointAlongLine (shaft.getLength() - headSize, headSize / 2),
                          shaft.getPointAlongLine (shaft.getLength() - headSize, -headSize / 2) },
                        Figure::Stroke::solid, Figure::Fill::line);
    return figure;
}

Figure ray (const FigureInput& input)
{
    Figure figure;
    figure.add (extendRay ({ input.at (0), input.at (1) }, input.chart));
    return figure;
}

Figure parallel (const FigureInput& input)
{
    const Line line (input.at (0), input.at (1));
    Figure figure;
    figure.add (extendToBounds (line, input.chart));
    if (input.size() > 2)
        figure.add (extendToBounds (parallelThrough (line, input.at (2)), input.chart));
    return figure;
}

Figure priceChannel (const FigureInput& input)
{
    auto figure = parallel (input);
    const Line line (input.at (0), input.at (1));
    if (input.size() > 2)
        figure.add (extendToBounds (parallelThrough (line, mirror (input.at (2), line)), input.chart));
    return figure;
}

Figure horizontal (const FigureInput& input)
{
    Figure figure;
    figure.add (horizontalAt (input.at (input.size() - 1).y, input.chart));
    return figure;
}

Figure vertical (const FigureInput& input)
{
    Figure figure;
    figure.add (verticalAt (input.at (input.size() - 1).x, input.chart));
    return figure;
}

//======================================================================================================================
namespace
{
Point highestOf (const std::vector<_KLINEDATA>& bars)
{
    return std::ranges::min_element (bars, {}, [] (const _KLINEDATA& bar) { return bar.highPoint.y; })->highPoint;
}
Point lowestOf (const std::vector<_KLINEDATA>& bars)
{
    return std::ranges::max_element (bars, {}, [] (const _KLINEDATA& bar) { return bar.lowPoint.y; })->lowPoint;
}

// The line moved up or down until it meets the place.
Line raisedTo (const Line& line, Point place)
{
    const float width = line.getEndX() - line.getStartX();
    const float y = width != 0 ? line.getStartY() + (place.x - line.getStartX()) * (line.getEndY() - line.getStartY()) / width : line.getStartY();
    return { line.getStart().translated (0, place.y - y), line.getEnd().translated (0, place.y - y) };
}

float deviationOf (const std::vector<_KLINEDATA>& bars, Point _KLINEDATA::* place)
{
    double sum = 0, squares = 0;
    for (const auto& bar : bars)
        sum += (bar.*place).y;
    const double mean = sum / static_cast<double> (bars.size());
    for (const auto& bar : bars)
        squares += juce::square ((bar.*place).y - mean);
    return static_cast<float> (std::sqrt (squares / static_cast<double> (bars.size())));
}

Figure channel (const FigureInput& input, Point (*extreme) (const std::vector<_KLINEDATA>&))
{
    const Line line (input.at (0), input.at (1));
    Figure figure;
    figure.add (extendRay (line, input.chart));
    if (const auto bars = barsUnder (line, input.chart); bars.size() > 1)
        figure.add (extendRay (raisedTo (line, extreme (bars)), input.chart));
    return figure;
}
}

void fitRegression (Points& points, const FigureChart& chart)
{
    const auto bars = points.size() > 1 ? barsUnder ({ points[0].x, points[0].y, points[1].x, points[1].y }, chart) : std::vector<_KLINEDATA>();
    if (bars.size() < 2)
        return;

    double meanY = 0;
    for (const auto& bar : bars)
        meanY += bar.closePoint.y / static_cast<double> (bars.size());
    const double first = bars.front().highPoint.x, last = bars.back().highPoint.x, middle = (first + last) / 2;
    double products = 0, squares = 0;
    for (const auto& bar : bars)
    {
        products += (bar.closePoint.y - meanY) * (bar.highPoint.x - middle);
        squares += juce::square (bar.highPoint.x - middle);
    }
    const double slope = squares > 0 ? products / squares : 0;

    const bool backwards = points[0].x > points[1].x;
    for (auto [point, bar] : { std::pair { &points[backwards ? 1 : 0], &bars.front() }, { &points[backwards ? 0 : 1], &bars.back() } })
    {
        point->x = bar->highPoint.x;
        point->y = static_cast<float> (meanY + slope * (bar->highPoint.x - middle));
        point->time = bar->time;
        point->offset = 0;
        if (chart.priceAt)
            point->price = chart.priceAt ({ point->x, point->y });
    }
}

Figure regression (const FigureInput& input)
{
    auto figure = segment (input);
    if (input.placing && input.size() > 1)               // shows between which bars the line is fitted
        for (size_t i = 0; i < 2; ++i)
            figure.add (verticalAt (input.at (i).x, input.chart), Figure::Stroke::solid);
    return figure;
}

Figure regressionBand (const FigureInput& input)
{
    auto figure = regression (input);
    const Line line (input.at (0), input.at (input.size() - 1));
    if (const auto bars = barsUnder (line, input.chart); ! bars.empty())
        for (const auto extreme : { highestOf (bars), lowestOf (bars) })
            figure.add (raisedTo (line, extreme));
    return figure;
}

Figure regressionChannel (const FigureInput& input)
{
    auto figure = regressionBand (input);
    const auto pieces = figure.pieces;
    for (const auto& piece : pieces)
        if (piece.stroke == Figure::Stroke::styled)      // not the verticals that show where the fit begins and ends
            if (const Line line (piece.points[0], piece.points[1]); line.getLength() > 0)
                figure.add ({ line.getEnd(), extendRay (line, input.chart).getEnd() }, Figure::Stroke::dashed);
    return figure;
}

Figure deviationChannel (const FigureInput& input)
{
    auto figure = regression (input);
    const Line line (input.at (0), input.at (input.size() - 1));
    const auto bars = barsUnder (line, input.chart);
    if (bars.size() > 1)
        for (const float by : { -deviationOf (bars, &_KLINEDATA::highPoint), deviationOf (bars, &_KLINEDATA::lowPoint) })
            figure.add ({ line.getStart().translated (0, by), line.getEnd().translated (0, by) });
    return figure;
}

Figure risingChannel (const FigureInput& input) { return channel (input, highestOf); }
Figure fallingChannel (const FigureInput& input) { return channel (input, lowestOf); }
}
