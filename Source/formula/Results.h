// What a formula computes with and hands out: series, lines and drawings.
#pragma once

#include <array>
#include <cfloat>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

// A bar without a value. Drawing functions also use its opposite for a point that is not drawn.
constexpr double invalidValue = -DBL_MAX;

// One value per bar. Values before firstValid are undefined; -1: there is no valid value at all.
class CDataArray
{
public:
    CDataArray() = default;
    explicit CDataArray (int length) : values (static_cast<size_t> (length), invalidValue), size (length), firstValid (0) {}

    void fill (double value);
    void setSize (int newSize, int first);            // the storage grows and never shrinks
    double getValue (int index) const;                // the invalid value outside the valid part
    double getLast() const { return getValue (size - 1); }
    bool isValid() const { return firstValid >= 0; }

    // Smallest and largest value from start to end, both included; false if there are none, or if the range isn't inside the valid part.
    bool getMaxMin (double& minimum, double& maximum, int start, int end) const;

    std::vector<double> values;
    int size = 0;
    int firstValid = -1;
};

// How an output is drawn. style: 0 a plain line, 2 STICK ... 11 LINEDASHDOT, -n for ALIGNn.
struct OutputAttributes
{
    std::string name;
    int style = 0;
    float thickness = 1.0f;                           // negative: not drawn. Signals: 2, 4, 8, 16, see FormulaRunner.h
    int colour = 0xffffff;                            // 0xRRGGBB, -1: not given
    uint16_t shift = 0;                               // bars to the right
    uint8_t option = 0;                               // PRECISIONn: n + 1 in the lower half, and NOAXIS

    static constexpr uint8_t noAxis = 0x80;
    bool widensAxis() const { return (option & noAxis) == 0; }
    int getDecimals() const { return (option & 0x0f) - 1; }                         // -1: not given
};

struct FormulaLine : OutputAttributes
{
    std::shared_ptr<CDataArray> data = std::make_shared<CDataArray>();
};

struct FormulaDraw : OutputAttributes
{
    int drawCode = 0;                                 // DRAWICON 1, DRAWLINE 2, ... see getDrawCode in FunctionTable.h
    std::array<CDataArray, 5> series;                 // in argument order
    std::array<double, 3> numbers {};
    std::string text;
};

// Either a line or a drawing: the other one is null.
struct FormulaResult
{
    std::shared_ptr<FormulaLine> line;
    std::shared_ptr<FormulaDraw> draw;
};

using CResults = std::vector<FormulaResult>;
