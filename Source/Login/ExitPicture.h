// The advertisement in the exit dialog: the last one until the server has told the present one.
#pragma once

#include "QZ_Common/MarketingData.h"
#include "QZ_Common/WebImage.h"

class ExitPicture final : public juce::Component, private CMarketingDataBase::Listener
{
public:
    ExitPicture();

    std::function<void (const juce::String& link)> onClick;

    void paint (juce::Graphics& g) override;
    void mouseUp (const juce::MouseEvent& event) override;

private:
    void dataArrived() override;
    void show (const juce::Image& image, const juce::String& newLink);
    void showAndRemember (const juce::Image& image, const juce::String& address, const juce::String& newLink);

    CMarketingDataExit data;
    const WebImageCache cache;
    juce::Image picture;
    juce::String link;
};
