// A K-line chart with indicators at work: MA over the candles, VOL, MACD and KDJ below, 500 bars on 1,400 x 900. Each figure
// holds calculation, layout and a full repaint.
#include <dvex/lifecycle.h>

#include "K_Chart/indicators/IndicatorPane.h"
#include "K_Chart/page/MainPane.h"
#include "K_Chart/series/BarPeriods.h"
#include "K_Chart/series/HistoryBars.h"
#include "bench/Screen.h"
#include "formula/FormulaStore.h"
#include "widgets/LookAndFeelManager.h"
#include "widgets/QuickRenderer.h"

namespace
{
constexpr int width = 1400, height = 900, paneHeight = 150, barsOnShow = 500;

void addShipped (const char* name)
{
    const auto text = juce::File (DATA_FOLDER).getChildFile ("Formula").getChildFile (juce::String (name) + ".txt").loadFileAsString();
    auto formula = makeFormula (0);
    formula->setName (name);
    formula->setSource (text.fromFirstOccurrenceOf ("\n\n", false, false).toStdString());
    formula->checkSource();
    CFormulaMgr::getInstance()->addFormula (formula);
}

class Chart : public juce::Component
{
public:
    Chart()
    {
        price.createChildren();
        price.setVisibleBarCount (barsOnShow);
        addAndMakeVisible (price);
        setSize (width, height);
        price.setBounds (getLocalBounds().withTrimmedBottom (3 * paneHeight));
        price.setStockPeriod ("SH600000", dayBars);
        for (const double end = now() + 5000; price.getData().size() < barsOnShow && now() < end;)
            juce::MessageManager::getInstance()->runDispatchLoopUntil (1);

        price.getData().loadBackTo (0);
        for (const double end = now() + 5000; price.getData().hasEarlierBars() && now() < end;)
            juce::MessageManager::getInstance()->runDispatchLoopUntil (1);

        price.showFormulaByName ("MA");
        int y = price.getBottom();
        for (const char* name : { "VOL", "MACD", "KDJ" })
        {
            auto& pane = *panes.emplace_back (std::make_unique<CFormulaBlock>());
            if (! pane.attachFormulaByName (price.getData(), name, nullptr))
                std::printf ("%s is missing\n", name);
            addAndMakeVisible (pane);
            pane.setBounds (0, y, width, paneHeight);
            y += paneHeight;
        }
        price.getData().changed.add ([this] (int event) { refresh (event); });
        refresh (CGraphBasicData::barsChanged);
    }

    void refresh (int event)
    {
        price.relayout (event);
        for (auto& pane : panes)
            pane->refresh (event);
    }

    void leavePaintingToToolkit (bool on)
    {
        const auto change = [on] (juce::Component& pane)
        {
            pane.setCachedComponentImage (nullptr);
            if (on)
                pane.setBufferedToImage (true);
            else
                cachePaintedContent (pane);
        };
        change (price);
        for (auto& pane : panes)
            change (*pane);
    }

    void moveCrossHair (int slot)
    {
        price.getData().setCrossHairSlot (slot);
        for (auto& pane : panes)
            pane->refreshLegend();
    }

    void paintAll() { picture.paint (*this, getLocalBounds()); }
    void paintTitles()                                   // what a window repaints when only these changed
    {
        juce::RectangleList<int> titles;
        for (auto& pane : panes)
            titles.add (pane->getBounds().withHeight (20));
        picture.paint (*this, titles);
    }

    CK_MainBlock price;
    std::vector<std::unique_ptr<CFormulaBlock>> panes;
    WindowPicture picture { width, height };
};

template <typename Step> void measure (const char* name, int count, Step step)
{
    std::vector<double> times;
    for (int i = 0; i < count; ++i)
    {
        const double start = now();
        step (i);
        times.push_back (now() - start);
    }
    print (name, std::move (times));
}
}

int main (int argc, char** argv)
{
    setenv ("TZ", "Asia/Shanghai", 1);
    juce::ScopedJuceInitialiser_GUI toolkit;
    CLookAndFeelMgr::getInstance();
    dvx_init ("[market]\nstart=2024-05-10 10:30:00\n[net]\ndelay=0-0\n");
    for (const char* name : { "MA", "VOL", "MACD", "KDJ" })
        addShipped (name);
    {
        Chart chart;
        chart.paintAll();                                   // loads the fonts
        measure ("a new quote, all painted", 200, [&] (int) { chart.refresh (CGraphBasicData::barsChanged); chart.paintAll(); });
        measure ("a new quote, calculated only", 200, [&] (int) { chart.refresh (CGraphBasicData::barsChanged); });
        measure ("one bar further, all painted", 500, [&] (int) { chart.price.getData().scrollBy (-1); chart.paintAll(); });
        chart.leavePaintingToToolkit (true);
        measure ("the same, by the toolkit alone", 500, [&] (int) { chart.price.getData().scrollBy (1); chart.paintAll(); });
        chart.leavePaintingToToolkit (false);
        measure ("the cross-hair moves", 400, [&] (int i) { chart.moveCrossHair (i); chart.paintTitles(); });
        if (argc > 1)
            chart.picture.save (juce::File (argv[1]));
    }
    CK_HistoryDataMgr::deleteInstance();
    dvx_fini();
    CLookAndFeelMgr::deleteInstance();
}
