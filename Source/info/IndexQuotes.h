// One index in the status bar: name, last value and change. A double click opens its minute chart.
#pragma once

#include "QZ_Common/LiveObject.h"

class Quote_Label final : public juce::Component
{
public:
    explicit Quote_Label (const juce::String& indexCode);

    void paint (juce::Graphics& g) override;
    void mouseDoubleClick (const juce::MouseEvent& event) override;

private:
    const juce::String code;
    v1::Dyna quote;
    std::unique_ptr<LiveObject<IFullQuoteStock>> quoteSubscription;
};
