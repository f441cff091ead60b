// What a pane draws: a series laid out in a rectangle. Views aren't components: their pane places them, lays them out anew and paints them.
#pragma once

#include "K_Chart/pane/AxisTicks.h"
#include "K_Chart/series/ValueRange.h"
#include "widgets/LookAndFeels.h"

using ColourProvider = std::function<juce::Colour (int colourId)>;               // empty: the skin's colours
inline juce::Colour askColour (const ColourProvider& provider, int colourId) { return provider ? provider (colourId) : getSkinColour (colourId); }

struct CandleStyles                                      // as the settings keep them
{
    static constexpr int outlined = 1, filled = 2;
    int falling = filled, rising = outlined;

    bool isOutlined (bool isFalling) const { return (isFalling ? falling : rising) == outlined; }
};

struct _KLINEDATA                                        // one bar on screen
{
    double  open = invalidValue, high = invalidValue, low = invalidValue, close = invalidValue, previousClose = invalidValue;
    int64_t time = 0;                                    // 0: no bar in this slot
    juce::Point<float> openPoint, highPoint, lowPoint, closePoint;               // x: left edge, middle, middle, right edge

    bool isEmpty() const { return time == 0; }
    bool contains (juce::Point<float> p) const { return ! isEmpty() && p.x <= closePoint.x && p.y >= highPoint.y && p.y <= lowPoint.y; }
    bool isFalling() const { return open > close || (open == close && previousClose > open); }   // NOLINT: equal prices are exactly equal
};

template <typename T> class CBasic_View
{
public:
    explicit CBasic_View (T& shown) : series (shown) {}
    virtual ~CBasic_View() = default;

    virtual void setBounds (juce::Rectangle<int> newBounds)
    {
        bounds = newBounds;
        relayout();
    }
    // Finds the places of bars and values in the pane, after a change of data, range or scale.
    virtual void relayout()
    {
        const auto area = getArea();
        slots = BarSlots ({ area.getX(), area.getRight() }, series);
        const auto values = roundsRange ? roundOutwards (series.getMaxMin()) : series.getMaxMin();
        scale = { .top = (float) area.getY(), .height = (float) area.getHeight(), .maximum = values.getEnd(), .minimum = values.getStart(),
                  .logarithmic = scaleType == logarithmicScale };
    }
    virtual void paint (juce::Graphics&) {}
    virtual bool hitTest (juce::Point<float>) { return false; }                  // also selects or deselects
    virtual int indexAt (float /*x*/) const { return -1; }

    juce::Rectangle<int> getBounds() const { return bounds; }
    juce::Rectangle<int> getArea() const { return getDrawingArea (bounds, leavesRoomForLegend); }
    const BarSlots& getSlots() const { return slots; }
    const ValueScale& getScale() const { return scale; }
    juce::Colour colour (int colourId) const { return askColour (colourProvider, colourId); }

    ColourProvider colourProvider;
    int scaleType = valueScale;
    bool selected = false;                               // by a click on a line
    bool leavesRoomForLegend = true;                     // at the top
    bool roundsRange = false;                            // as the axis beside it

protected:
    T& series;
    juce::Rectangle<int> bounds;
    BarSlots slots;
    ValueScale scale;

    JUCE_DECLARE_NON_COPYABLE (CBasic_View)
};

// Candles, of the chart's security (CK_Data) or of one laid over it (CShapeOverlay_Data).
template <typename T> class CK_View : public CBasic_View<T>
{
public:
    using CBasic_View<T>::CBasic_View;

    void relayout() override;
    void paint (juce::Graphics& g) override;
    bool hitTest (juce::Point<float> position) override;
    int indexAt (float x) const override;
    int indexAtX (float x) const;                        // the nearest slot; -1 without bars
    const std::vector<_KLINEDATA>& getBars() const { return bars; }              // one per slot on show

    _KLINEDATA placeBar (const v1::HisQuote& bar, int slot) const;               // also beside the range on show

    CandleStyles styles;
    int singleColour = 0;                                // for all candles, without price labels; 0: by direction

private:
    bool isOverOtherCandles() const { return singleColour != 0; }
    void drawCandles (juce::Graphics& g) const;
    size_t countBarsPerCandle() const;
    _KLINEDATA mergeBars (size_t first, size_t end) const;
    void drawCandle (juce::Graphics& g, const _KLINEDATA& bar, juce::Range<int> pixels) const;
    void drawExtremeLabels (juce::Graphics& g) const;
    void drawPriceLabel (juce::Graphics& g, double price, int candleX, int textTop) const;
    void drawSelectionMarks (juce::Graphics& g) const;

    std::vector<_KLINEDATA> bars;
};

void drawGridLine (juce::Graphics& g, juce::Range<int> x, int y);                // dashed, in the colour that is set
