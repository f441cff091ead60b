// What is listed on the exchange: names, industries, themes and regions. Tables only.
#pragma once

#include <span>
#include <string>
#include <string_view>

namespace market
{
// The broad kinds of business that industries and themes belong to, one bit each.
enum Business : unsigned
{
    finance = 1, technology = 2, medicine = 4, material = 8, machinery = 16, building = 32, transport = 64, farming = 128,
    fuel = 0x100, power = 0x200, newEnergy = 0x400, energy = fuel | power | newEnergy,
    food = 0x800, household = 0x1000, media = 0x2000, retail = 0x4000,                   // retail: hotels, too
    everyBusiness = 0x7fff
};

struct Industry
{
    const char* name;
    const char* companyWords;   // endings of company names, separated by blanks
    Business business;
    int weight;                 // how many companies work in it
    double priceEarnings;       // typical ratio
    double companyValue;        // of a typical company, in hundred million yuan
    double grossMargin, netMargin;      // percent of the income; 0: banks and the like don't sell goods
    double equityReturn, debt;          // percent of the equity, a year; percent of the assets
};
struct Theme { const char* name; unsigned businesses; int weight; };     // weight: how many companies belong to it, compared with other themes

std::span<const Industry>    industryTable();
std::span<const Theme>       themeTable();
std::span<const char* const> regionTable();
std::span<const char* const> nameBeginnings();   // first characters of invented company names
std::span<const char* const> nameMiddles();

std::string initialsOfText (std::string_view text);

} // namespace market
