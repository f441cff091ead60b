// Advertisements for the user's level, one picture after the other. New ones are fetched while the first one of last time
// stands in for them.
#pragma once

#include "QZ_Common/MarketingData.h"
#include "QZ_Common/WebImage.h"

class CSellComponent final : public juce::Component, private CMarketingDataBase::Listener, private juce::Timer
{
public:
    CSellComponent();
    ~CSellComponent() override;

    std::function<void()> onPictures;                    // there is something to show; also each time it changes
    std::function<void (const juce::String& link)> onLink;

    int getNumPictures() const { return static_cast<int> (pictures.size()); }
    int getCurrentPicture() const { return shownPicture; }
    void showPicture (int index);                        // slides in from the right

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    struct Advert
    {
        juce::String address {}, link {};
        juce::Image image {};
        juce::String standsInFor {};                     // the address of a picture that is on its way
    };
    class Picture;
    class Dot;

    void dataArrived() override;
    std::vector<Advert> readAdverts (const juce::NamedValueSet& entries) const;
    void fetchPicture (const Advert& advert);
    void pictureArrived (const Advert& advert);
    void rememberAdverts() const;
    void showAdverts();
    void open (const juce::String& link);
    void timerCallback() override;

    CSellPageData data;
    const WebImageCache cache;
    Advert substitute;                                   // the first advert of last time, shown while the new pictures are on their way
    std::vector<Advert> adverts;
    int picturesOnTheirWay = 0;

    std::vector<std::unique_ptr<Picture>> pictures;
    std::vector<std::unique_ptr<Dot>> dots;
    juce::ComponentAnimator animator;
    int shownPicture = 0;
};
