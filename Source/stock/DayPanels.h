// The day's trades and traded prices of one security, each as a narrow list and as a full page.
#pragma once

#include <unordered_map>

#include "shell/framework/PageCommands.h"
#include "stock/DayData.h"
#include "stock/StockPanel.h"

class DayPanel : public StockPanel, protected DayData::Listener
{
public:
    bool keyPressed (const juce::KeyPress& key) override;
    void mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel) override;
    void mouseDoubleClick (const juce::MouseEvent&) override { openAsFullPage(); }
    void resized() override { data.shownRows.setRowsPerPage (getNumRowsThatFit()); }

protected:
    using OpenPage = void (*) (const StockPageRequest& request);

    DayPanel (const PanelContext& context, DayData& data, OpenPage openFullPage);        // null: this is the full page

    static constexpr float rowHeight = 21;
    virtual int getNumRowsThatFit() const { return static_cast<int> (static_cast<float> (getHeight()) / rowHeight); }

    void showSecurity() override { data.setCode (params.code); }
    void stopFollowing() override { data.pause(); }
    void onTickDataChanged() override { repaint(); }

    bool isFullPage() const { return openFullPage == nullptr; }
    juce::Rectangle<float> getListArea() const;
    juce::Rectangle<float> drawPageTitle (juce::Graphics& g) const;              // returns the rest of the page
    static void drawNumber (juce::Graphics& g, const juce::String& number, int colourId, juce::Rectangle<float> cell);
    static void drawColumnTitle (juce::Graphics& g, const juce::String& title, juce::Rectangle<float> cell, float margin,
                                 juce::Justification justification);

    const juce::Font numberFont { "Arial", 16.0f, juce::Font::plain };

private:
    void openAsFullPage();

    DayData& data;
    const OpenPage openFullPage;
};

class CFenBi : public DayPanel
{
public:
    explicit CFenBi (const PanelContext& context, OpenPage openFullPage = openStockTickDetail);

    int getPreferredHeight() const override { return 188; }
    void paint (juce::Graphics& g) override;

protected:
    struct Places;
    bool showsTradeCount() const;                                                // Shanghai and indices have none
    void drawTrade (juce::Graphics& g, const Places& places, const v1::Tick& tick, double previousPrice) const;
    double getPriceInRowAbove (size_t row) const;

    CTick_Data ticks;

private:
    Places placeValues (juce::Rectangle<float> row, float timeWidth) const;
};

class CFenBiDetail : public CFenBi
{
public:
    explicit CFenBiDetail (const PanelContext& context) : CFenBi (context, nullptr) {}

    void paint (juce::Graphics& g) override;
    void lookAndFeelChanged() override { pictures.clear(); }

private:
    // A new trade moves all others by a row, and painting them all takes twice as long as copying their pictures.
    struct Picture
    {
        std::tuple<std::string, double, int64_t, int64_t, double, double> shownValues;
        juce::Image image;
    };

    int getNumRowsThatFit() const override { return getRowsPerColumn() * getNumColumns(); }
    int getNumColumns() const;
    int getRowsPerColumn() const;
    void drawCachedRow (juce::Graphics& g, juce::Rectangle<float> row, const v1::Tick& tick, double previousPrice);
    void drawRow (juce::Graphics& g, juce::Rectangle<float> row, const v1::Tick& tick, double previousPrice) const;
    const juce::Image& getPicture (juce::Rectangle<int> bounds, const v1::Tick& tick, double previousPrice);
    juce::Image makePicture (juce::Rectangle<int> bounds, const v1::Tick& tick, double previousPrice) const;
    void drawColumnHeader (juce::Graphics& g, juce::Rectangle<float> header) const;
    void drawColumn (juce::Graphics& g, juce::Rectangle<float> area, size_t firstTrade);
    void forgetPicturesOfHiddenTrades();
    bool isOnShow (int64_t time) const;

    std::unordered_map<int64_t, Picture> pictures;                               // of the rows on show, by time
};

class CFenJia : public DayPanel
{
public:
    explicit CFenJia (const PanelContext& context, OpenPage openFullPage = openStockPriceDetail);

    void paint (juce::Graphics& g) override;

protected:
    int getPriceColour (double price) const;
    void drawLevel (juce::Graphics& g, juce::Rectangle<float> row, float priceWidth, const PriceLevel& level) const;
    void drawBars (juce::Graphics& g, juce::Rectangle<float> cell, juce::Point<float> margin, const PriceLevel& level) const;

    CTickGraph_Data prices;
};

class CFenJiaDetail : public CFenJia
{
public:
    explicit CFenJiaDetail (const PanelContext& context) : CFenJia (context, nullptr) {}

    void paint (juce::Graphics& g) override;

private:
    static void drawColumnTitles (juce::Graphics& g, juce::Rectangle<float> header);
    void drawRow (juce::Graphics& g, juce::Rectangle<float> row, int rowNumber, const PriceLevel& level) const;
    int getNumRowsThatFit() const override;
};
