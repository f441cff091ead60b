// The day's trades and traded prices of one security, each as a narrow list and as a full page. Arrow keys and the wheel page
// through them; on the full pages Page Up and Page Down step through the list that the security was chosen from.
#pragma once

#include <unordered_map>

#include "stock/DayData.h"
#include "stock/StockPanel.h"

struct StockPageRequest;

class DayPanel : public StockPanel, protected DayData::Listener
{
public:
    bool keyPressed (const juce::KeyPress& key) override;
    void mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel) override;
    void mouseDoubleClick (const juce::MouseEvent& event) override;
    void resized() override;

protected:
    using OpenPage = void (*) (const StockPageRequest& request);

    DayPanel (const PanelContext& context, DayData& data, OpenPage openFullPage);        // null: this is the full page

    virtual int getRoom() const = 0;                                             // rows that fit

    void startFollowing() override { data.setCode (params.code); }
    void stopFollowing() override { data.pause(); }
    void onTickDataChanged() override { repaint(); }

    bool isFullPage() const { return openFullPage == nullptr; }
    juce::Rectangle<float> drawPageTitle (juce::Graphics& g) const;              // returns the rest of the page

    const juce::Font numberFont { "Arial", 16.0f, juce::Font::plain };

private:
    void openPage();
    bool showPageAbove();
    bool showPageBelow();

    DayData& data;
    const OpenPage openFullPage;
};

class CFenBi : public DayPanel
{
public:
    explicit CFenBi (const PanelContext& context);

    int getPreferredHeight() const override { return 188; }
    void paint (juce::Graphics& g) override;

protected:
    CFenBi (const PanelContext& context, OpenPage openFullPage);

    struct Row;
    bool showsTradeCount() const;                                                // Shanghai and indices have none
    void drawTrade (juce::Graphics& g, const Row& row, const v1::Tick& tick, const v1::Tick* previous) const;
    int getRoom() const override;

    CTick_Data ticks;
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
        v1::Tick tick;
        double previousPrice = 0, previousClose = 0;
        juce::Image image;
    };

    int getRoom() const override;
    int getNumColumns() const;
    void drawRow (juce::Graphics& g, juce::Rectangle<float> cell, const v1::Tick& tick, const v1::Tick* previous) const;
    const juce::Image& getPicture (juce::Rectangle<int> cell, const v1::Tick& tick, const v1::Tick* previous);
    void drawColumnHeader (juce::Graphics& g, juce::Rectangle<float> area) const;
    void drawColumn (juce::Graphics& g, juce::Rectangle<float> area, size_t firstOfColumn, int numRows);
    void dropPicturesOutOfSight();

    std::unordered_map<int64_t, Picture> pictures;                               // of the rows on show, by time
};

class CFenJia : public DayPanel
{
public:
    explicit CFenJia (const PanelContext& context);

    void paint (juce::Graphics& g) override;

protected:
    CFenJia (const PanelContext& context, OpenPage openFullPage);

    int getPriceColour (double price) const;
    void drawBars (juce::Graphics& g, juce::Rectangle<float> area, juce::Point<float> margin, const PriceLevel& level) const;
    int getRoom() const override;

    CTickGraph_Data prices;
};

class CFenJiaDetail : public CFenJia
{
public:
    explicit CFenJiaDetail (const PanelContext& context) : CFenJia (context, nullptr) {}

    void paint (juce::Graphics& g) override;

private:
    void drawColumnTitles (juce::Graphics& g, juce::Rectangle<float> area) const;
    void drawRow (juce::Graphics& g, juce::Rectangle<float> row, int index) const;
    int getRoom() const override;
};
