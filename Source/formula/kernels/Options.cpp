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
    // An option is the right to buy an asset, such as a share, on a later day for a fixed price, the strike price (a
    // "call"), or to sell the asset for that price (a "put"). This is what the right is worth today, by the formula of
    // Black and Scholes, which computes two numbers d1 and d2 first.
    double getPrice() const
    {
        // What the asset and the strike price are worth today, allowing for the chance that the right is never used.
        // The formula takes d1 and d2 for a call, but -d1 and -d2 for a put: `sign` is 1 or -1.
        // yieldFactor takes off what the asset earns up to the later day, such as dividends: the option's owner doesn't
        // get this.
        const double assetValue = assetPrice * getProbabilityUpTo (sign * d1) * yieldFactor;
        const double strikeValue = strikeToday * getProbabilityUpTo (sign * d2);

        // With a put, one gives the asset and gets the strike price. With a call, it is the other way round.
        // Nobody has to use the right, so it is never worth less than 0.
        return std::max (isPut ? strikeValue - assetValue : assetValue - strikeValue, 0.0);
    }

    double getDelta() const { return (getProbabilityUpTo (d1) - (isPut ? 1 : 0)) * yieldFactor; }
    double getGamma() const { return getDensity (d1) / (deviation * assetPrice) * yieldFactor; }

    // For theta: what the asset earns in a year, such as dividends, for the one who has it until the option is used.
    // For a future (a contract to buy later), `yield` is the interest, not a dividend. But formulas expect that
    // even this interest only counts if they give a dividend.
    double getEarningsOfAsset() const { return paysDividend ? yield * assetPrice * getProbabilityUpTo (sign * d1) * yieldFactor : 0; }

    // An option is the right to buy an asset, such as a share, on a later day for a fixed price, the strike price (a
    // "call"), or to sell the asset for that price (a "put"). Theta is by how much the price of this right changes when
    // a day passes, by the formula of Black and Scholes, which computes two numbers d1 and d2 first.
    double getTheta() const
    {
        // The less time is left, the less the asset's price can still move in favour of the option's owner.
        const double lostTimeValue = getDensity (d1) * assetPrice * volatility / (2 * rootOfYears) * yieldFactor;

        // Until the later day, the strike price earns interest for the one who will pay it, and the asset earns
        // dividends for the one who will give it. `sign` is 1 for a call and -1 for a put, as the formula wants.
        const double interestOnStrike = interest * strikeToday * getProbabilityUpTo (sign * d2);
        const double earningsOfAsset = getEarningsOfAsset();

        // The owner of a call will pay the strike price. Each day, he has less interest left to earn, which lowers the
        // option's price, and fewer dividends left to miss, which raises it. With a put, it is the other way round.
        const double changePerYear = isPut ? -lostTimeValue + interestOnStrike - earningsOfAsset
                                           : -lostTimeValue - interestOnStrike + earningsOfAsset;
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
