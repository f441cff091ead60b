// Small circled characters on the bars of an indicator, one for each kind of buyer. Only the lowest one shows; the mouse on it opens them all.
#pragma once

#include <map>
#include <vector>

#include <juce_gui_basics/juce_gui_basics.h>

struct SymbolItem
{
    juce::String text;
    juce::Colour colour;
    juce::Rectangle<float> area;
};

class CSymbolComponent final : public juce::Component
{
public:
    void setItems (const std::vector<SymbolItem>& badges, juce::Point<float> cornerOfPopup);
    std::function<void()> onMouseExited;
    static constexpr float margin = 1;                                       // around the badges

    void paint (juce::Graphics&) override;
    void mouseExit (const juce::MouseEvent&) override;

private:
    std::vector<SymbolItem> items;
};

class CUniverseSymbol final : public juce::Component
{
public:
    CUniverseSymbol();

    // distanceOfBars: in pixels. buyersByX: the kinds of buyers as bits, by the centre x of their bar.
    void setSymbols (int distanceOfBars, const std::map<float, int>& buyersByX);
    void hidePopup();

    // The pane beneath hands on its mouse moves: this layer takes none itself.
    void mouseMove (const juce::MouseEvent&) override;
    void mouseExit (const juce::MouseEvent&) override;
    void paint (juce::Graphics&) override;
    void resized() override;

private:
    void layoutColumns();
    void openPopup (const std::vector<SymbolItem>& column);
    int getOpenColumn() const { return popup.getX() + 1; }                   // its left edge: the popup is a pixel wider at each side
    void mouseAt (juce::Point<float> position);

    std::map<int, std::vector<SymbolItem>> columns;      // by their left edge
    int badgeSize = 26;
    CSymbolComponent popup;
    juce::ComponentAnimator animator;
};
