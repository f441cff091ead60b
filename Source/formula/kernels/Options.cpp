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
    // The price of an option today. An option is the right to buy an asset, such as a share, for a fixed price on a
    // later day (a "call"), or to sell the asset for this price (a "put"). The fixed price is called the strike price.
    double getPrice() const
    {
        // Both values already allow for the chance that the owner of the option never uses his right.
        const double assetValue = getAssetValue(), strikeValue = getStrikeValue();

        // The owner of a call gets the asset and pays the strike price. The owner of a put gives the asset and is paid.
        const double price = isPut ? strikeValue - assetValue : assetValue - strikeValue;

        // Nobody has to use an option, so its price is never below 0.
        return std::max (price, 0.0);
    }

    // What the asset and its fixed price (the strike price) are worth today, by the formula of Black and Scholes. Both
    // allow for the chance that the option is never used.
    double getAssetValue() const { return assetPrice * getProbabilityUpTo (sign * d1) * yieldFactor; }
    double getStrikeValue() const { return strikeToday * getProbabilityUpTo (sign * d2); }

    double getDelta() const { return (getProbabilityUpTo (d1) - (isPut ? 1 : 0)) * yieldFactor; }
    double getGamma() const { return getDensity (d1) / (deviation * assetPrice) * yieldFactor; }

    // By how much the price of an option changes when a day passes, and nothing else happens. An option is the right to
    // buy an asset, such as a share, for a fixed price on a later day (a "call"), or to sell one so (a "put").
    double getTheta() const
    {
        const double lostValue = getLostTimeValue(), interestOnStrike = getInterestOnStrike(), earningsOfAsset = getEarningsOfAsset();

        // Until the owner of a call pays for the asset, he earns interest on his money (interestOnStrike), but misses
        // what the asset earns, such as dividends (earningsOfAsset). As time passes, less of both is left: a call loses
        // the interest and gains the earnings. For a put, it is the other way round. Both also lose lostValue.
        const double changePerYear = isPut ? -lostValue + interestOnStrike - earningsOfAsset : -lostValue - interestOnStrike + earningsOfAsset;
        return changePerYear / 365;
    }

    // What an option loses in a year because less time is left, in which the price of the asset could still move.
    double getLostTimeValue() const { return getDensity (d1) * assetPrice * volatility / (2 * rootOfYears) * yieldFactor; }

    // The interest that the strike price earns in a year for the one who will pay it.
    double getInterestOnStrike() const { return interest * strikeToday * getProbabilityUpTo (sign * d2); }

    // What the asset earns in a year, such as dividends, for the one who will give it away. Formulas expect that this
    // only counts if they name a dividend, even for a future (a contract to buy later), which earns interest instead.
    double getEarningsOfAsset() const { return paysDividend ? yield * assetPrice * getProbabilityUpTo (sign * d1) * yieldFactor : 0; }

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

    // d1 and d2 are the usual names of these terms in the formula of Black and Scholes.
    const double d1 = (std::log (assetPrice / terms.strike) + (volatility * volatility / 2 + interest - yield) * years) / deviation;
    const double d2 = d1 - deviation;
};

bool hasPriceAndVolatility (const OptionTerms& terms) { return terms.price > smallestNonZero && terms.volatility > smallestNonZero; }

}

// Computes the price of an option, or how the price reacts to a change of the market.
double getOptionFigure (OptionFigure figure, const OptionTerms& terms)
{
    if (! hasPriceAndVolatility (terms))
        return smallestNonZero;                       // stands for an unknown result
    const BlackScholes option { terms };
    switch (figure)
    {
        case OptionFigure::price: return option.getPrice();
        case OptionFigure::delta: return option.getDelta();
        case OptionFigure::gamma: return option.getGamma();
        case OptionFigure::theta: return option.getTheta();
        case OptionFigure::vega: return option.getVega();
        case OptionFigure::rho: return option.getRho();
        case OptionFigure::impliedVolatility: return 0;          // not supported
    }
    return 0;
}
