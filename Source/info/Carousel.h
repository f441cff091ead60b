// Advertisements for the user's level, one picture after the other.
#pragma once

#include "QZ_Common/MarketingData.h"
#include "QZ_Common/WebImage.h"

class CSellComponent final : public juce::Component, private CMarketingDataBase::Listener, private juce::Timer
{
public:
    CSellComponent();
    ~CSellComponent() override;

    std::function<void()> onAdvertsLoaded;                // also each time they change
    std::function<void (const juce::String& link)> onLink;

    int getNumPictures() const { return static_cast<int> (pictures.size()); }
    int getCurrentPicture() const { return shownPicture; }
    void showPicture (int index);                        // slides in from the right

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    struct Advert
    {
        juce::String address {}, link {};                // of the picture, and of the web page that a click opens
        juce::Image image {};
        juce::String placeholderFor {};                  // address of the new picture that will take its place
    };
    class Picture;
    class Dot;

    void dataArrived() override;
    std::vector<Advert> readAdverts (const juce::var& answer) const;
    void showPlaceholderFor (const Advert& newAdvert);
    void fetchPicture (const Advert& advert);
    void pictureArrived (const Advert& newAdvert);
    void rememberAdverts() const;
    void showAdverts();
    void open (const juce::String& link);
    void timerCallback() override;

    CSellPageData data;
    const WebImageCache cache;
    Advert olderAdvert;                                  // of last time, shown until new pictures arrive
    std::vector<Advert> adverts;
    int runningDownloads = 0;

    std::vector<std::unique_ptr<Picture>> pictures;
    std::vector<std::unique_ptr<Dot>> dots;
    juce::ComponentAnimator animator;
    int shownPicture = 0;
};
