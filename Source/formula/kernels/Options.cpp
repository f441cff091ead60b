#include "formula/kernels/Options.h"

#include "formula/kernels/Kernels.h"

namespace {

double getDensity (double x) { return std::exp (-x * x / 2) / std::sqrt (2 * 3.141592653589793); }

// Abramowitz and Stegun, 26.2.17.
double getDistribution (double x)
{
    const double k = 1 / (1 + 0.2316419 * std::abs (x));
    const double tail = getDensity (x) * k * (0.31938153 + k * (-0.356563782 + k * (1.781477937 + k * (-1.821255978 + k * 1.330274429))));
    return x >= 0 ? 1 - tail : tail;
}

}

double getOptionFigure (OptionFigure figure, const OptionTerms& terms)
{
    if (! (terms.volatility > smallest && terms.price > smallest))
        return smallest;

    const double t = (std::trunc (terms.days) + 1) / 365, root = std::sqrt (t);
    const double r = terms.interest / 100, sigma = terms.volatility / 100;
    const bool onFuture = terms.type >= 2, put = static_cast<int> (std::fmod (std::abs (terms.type), 2)) == 1;
    const bool paysDividend = terms.dividend > smallest;
    const double carry = onFuture ? r : paysDividend ? terms.dividend / 100 : 0;
    const double price = onFuture ? terms.price * std::exp (r * t) : terms.price;
    const double factor = paysDividend ? std::exp (-carry * t) : 1;
    const double strike = terms.strike * std::exp (-r * t);                  // today's value
    const double d1 = (std::log (price / terms.strike) + (sigma * sigma / 2 + r - carry) * t) / (sigma * root), d2 = d1 - sigma * root;

    switch (figure)
    {
        case OptionFigure::price:
            return std::max (put ? strike * getDistribution (-d2) - price * getDistribution (-d1) * factor
                                 : price * getDistribution (d1) * factor - strike * getDistribution (d2), 0.0);
        case OptionFigure::delta:
            return (getDistribution (d1) - (put ? 1 : 0)) * factor;
        case OptionFigure::gamma:
            return getDensity (d1) / (sigma * root * price) * factor;
        case OptionFigure::theta:
        {
            const double sign = put ? -1 : 1, dividends = paysDividend ? carry * price * getDistribution (sign * d1) * factor : 0;
            return (-getDensity (d1) * price * sigma / (2 * root) * factor - sign * r * strike * getDistribution (sign * d2)
                    + sign * dividends) / 365;
        }
        case OptionFigure::vega:
            return root * price * getDensity (d1) * factor / 90;
        case OptionFigure::rho:
            return (put ? -getDistribution (-d2) : getDistribution (d2)) * t * strike / 365;
        case OptionFigure::impliedVolatility:
            return 0;
    }
    return 0;
}
