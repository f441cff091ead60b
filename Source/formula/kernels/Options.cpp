#include "formula/kernels/Options.h"

#include "formula/kernels/Kernels.h"

namespace {

// The density of the standard normal distribution.
double getDensity (double x) { return std::exp (-x * x / 2) / std::sqrt (2 * 3.141592653589793); }

// The probability that a normally distributed number is at most x, by formula 26.2.17 of Abramowitz and Stegun's handbook.
double getProbabilityUpTo (double x)
{
    const double k = 1 / (1 + 0.2316419 * std::abs (x));
    const double series = 0.31938153 + k * (-0.356563782 + k * (1.781477937 + k * (-1.821255978 + k * 1.330274429)));
    const double probabilityBeyond = getDensity (x) * k * series;
    return x >= 0 ? 1 - probabilityBeyond : probabilityBeyond;
}

struct BlackScholes
{
    // The option's price by the formula of Black and Scholes, with its terms d1 and d2. A call is a right to buy for the strike price, a put to sell.
    double getPrice() const
    {
        const double asset = assetPrice * getProbabilityUpTo (sign * d1) * yieldFactor;
        const double strike = strikeToday * getProbabilityUpTo (sign * d2);
        return std::max (isPut ? strike - asset : asset - strike, 0.0);
    }

    double getDelta() const { return (getProbabilityUpTo (d1) - (isPut ? 1 : 0)) * yieldFactor; }
    double getGamma() const { return getDensity (d1) / (deviation * assetPrice) * yieldFactor; }

    // By how much the option's price changes when a day passes, by the formula of Black and Scholes.
    double getTheta() const
    {
        const double lostTimeValue = getDensity (d1) * assetPrice * volatility / (2 * rootOfYears) * yieldFactor;
        const double interestOnStrike = interest * strikeToday * getProbabilityUpTo (sign * d2);
        // Without a dividend, the yield counts as 0, even that of a future, which is its interest: formulas expect this.
        const double dividends = paysDividend ? yield * assetPrice * getProbabilityUpTo (sign * d1) * yieldFactor : 0;
        const double changePerYear = -lostTimeValue - sign * interestOnStrike + sign * dividends;       // the sign is 1 for a call, and -1 for a put
        return changePerYear / 365;
    }

    double getVega() const { return rootOfYears * assetPrice * getDensity (d1) * yieldFactor / 90; }
    double getRho() const { return (isPut ? -getProbabilityUpTo (-d2) : getProbabilityUpTo (d2)) * years * strikeToday / 365; }

    const OptionTerms& terms;
    const bool isPut = static_cast<int> (std::fmod (std::abs (terms.type), 2)) == 1;
    const double sign = isPut ? -1 : 1;
    const bool isOnFuture = terms.type >= 2;
    const double years = (std::trunc (terms.days) + 1) / 365, rootOfYears = std::sqrt (years);
    const double interest = terms.interest / 100, volatility = terms.volatility / 100;

    // A share yields its dividend, and a future the interest. But formulas expect that the result shrinks by the yield only if a dividend is given.
    const bool paysDividend = terms.dividend > smallestNonZero;
    const double dividend = paysDividend ? terms.dividend / 100 : 0;
    const double yield = isOnFuture ? interest : dividend;
    const double yieldFactor = paysDividend ? std::exp (-yield * years) : 1;

    const double assetPrice = isOnFuture ? terms.price * std::exp (interest * years) : terms.price;
    const double strikeToday = terms.strike * std::exp (-interest * years);      // what the strike price is worth today
    const double deviation = volatility * rootOfYears;
    const double d1 = (std::log (assetPrice / terms.strike) + (volatility * volatility / 2 + interest - yield) * years) / deviation;
    const double d2 = d1 - deviation;
};

bool hasPriceAndVolatility (const OptionTerms& terms) { return terms.price > smallestNonZero && terms.volatility > smallestNonZero; }

}

// Computes the price of an option, or how the price reacts to a change of the market.
double getOptionFigure (OptionFigure figure, const OptionTerms& terms)
{
    if (! hasPriceAndVolatility (terms))
        return smallestNonZero;                       // formulas expect this number, and not 0, if the market data are missing
    const BlackScholes option { terms };
    switch (figure)
    {
        case OptionFigure::price: return option.getPrice();
        case OptionFigure::delta: return option.getDelta();
        case OptionFigure::gamma: return option.getGamma();
        case OptionFigure::theta: return option.getTheta();
        case OptionFigure::vega: return option.getVega();
        case OptionFigure::rho: return option.getRho();
        case OptionFigure::impliedVolatility: return 0;          // formulas may ask for it, but it is always 0
    }
    return 0;
}
