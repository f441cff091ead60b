#include "formula/kernels/Options.h"

#include "formula/kernels/Kernels.h"

namespace {

// The density of the standard normal distribution.
double getDensity (double x) { return std::exp (-x * x / 2) / std::sqrt (2 * 3.141592653589793); }

// The standard normal distribution: the probability of a value up to x. Formula 26.2.17 of Abramowitz and Stegun's handbook approximates it.
double getDistribution (double x)
{
    const double k = 1 / (1 + 0.2316419 * std::abs (x));
    const double tail = getDensity (x) * k * (0.31938153 + k * (-0.356563782 + k * (1.781477937 + k * (-1.821255978 + k * 1.330274429))));
    return x >= 0 ? 1 - tail : tail;
}

// The formula of Black and Scholes for one option. d1 and d2 are the usual names of its terms.
struct BlackScholes
{
    double getPrice() const
    {
        const double value = isPut ? strikeToday * getDistribution (-d2) - price * getDistribution (-d1) * yieldFactor
                                   : price * getDistribution (d1) * yieldFactor - strikeToday * getDistribution (d2);
        return std::max (value, 0.0);
    }

    // By how much the option's price changes when a day passes.
    double getTheta() const
    {
        const double sign = isPut ? -1 : 1;
        const double lostTimeValue = getDensity (d1) * price * volatility / (2 * rootOfYears) * yieldFactor;
        const double interestOnStrike = sign * interest * strikeToday * getDistribution (sign * d2);
        const double dividends = paysDividend ? yield * price * getDistribution (sign * d1) * yieldFactor : 0;
        return (-lostTimeValue - interestOnStrike + sign * dividends) / 365;
    }

    const OptionTerms& terms;
    const bool isPut = static_cast<int> (std::fmod (std::abs (terms.type), 2)) == 1;
    const bool isOnFuture = terms.type >= 2;
    const double years = (std::trunc (terms.days) + 1) / 365, rootOfYears = std::sqrt (years);
    const double interest = terms.interest / 100, volatility = terms.volatility / 100;

    // A share yields its dividend, and a future the interest. But formulas expect that the result shrinks by the yield only if a dividend is given.
    const bool paysDividend = terms.dividend > smallestNonZero;
    const double dividend = paysDividend ? terms.dividend / 100 : 0;
    const double yield = isOnFuture ? interest : dividend;
    const double yieldFactor = paysDividend ? std::exp (-yield * years) : 1;

    const double price = isOnFuture ? terms.price * std::exp (interest * years) : terms.price;
    const double strikeToday = terms.strike * std::exp (-interest * years);      // what the strike price is worth today
    const double deviation = volatility * rootOfYears;
    const double d1 = (std::log (price / terms.strike) + (volatility * volatility / 2 + interest - yield) * years) / deviation;
    const double d2 = d1 - deviation;
};

}

// What an option is worth (price) by the formula of Black and Scholes, and how that reacts: to the underlying price (delta; gamma is delta's own
// reaction), to a day that passes (theta), to volatility (vega) and to interest (rho).
// Vega and rho are in the units that formulas expect: divided by 90 and by 365. The implied volatility isn't computed: it is 0.
// Without a price or volatility there is nothing to compute: the result is the smallest number that doesn't count as 0.
double getOptionFigure (OptionFigure figure, const OptionTerms& terms)
{
    if (! (terms.volatility > smallestNonZero && terms.price > smallestNonZero))
        return smallestNonZero;

    const BlackScholes option { terms };
    switch (figure)
    {
        case OptionFigure::price: return option.getPrice();
        case OptionFigure::delta: return (getDistribution (option.d1) - (option.isPut ? 1 : 0)) * option.yieldFactor;
        case OptionFigure::gamma: return getDensity (option.d1) / (option.deviation * option.price) * option.yieldFactor;
        case OptionFigure::theta: return option.getTheta();
        case OptionFigure::vega: return option.rootOfYears * option.price * getDensity (option.d1) * option.yieldFactor / 90;
        case OptionFigure::rho:
            return (option.isPut ? -getDistribution (-option.d2) : getDistribution (option.d2)) * option.years * option.strikeToday / 365;
        case OptionFigure::impliedVolatility: return 0;
    }
    return 0;
}
