// Theoretical prices of options and how they react.
#pragma once

enum class OptionFigure { price, delta, gamma, theta, vega, rho, impliedVolatility };

struct OptionTerms
{
    double type;                                      // 0 call, 1 put, 2 and 3 the same on a future
    double days, price, strike;                       // price: of the underlying security
    double interest, volatility, dividend;            // percent a year
};

double getOptionFigure (OptionFigure figure, const OptionTerms& terms);
