#include "Login/Premarket.h"

#include <dvex/lifecycle.h>

#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int waitBeforeChoices = 30000;                 // milliseconds
constexpr int longestDownload = 600;                     // seconds
}

CPremarketComponent::CPremarketComponent() : retryButton ("重试"_s), skipButton ("跳过"_s)
{
    loading.text = "正在下载盘前数据..."_s;
    message.setText ("盘前数据下载失败"_s, juce::dontSendNotification);
    message.setFont (makeYaHeiFont (20.0f));
    message.setJustificationType (juce::Justification::centred);
    retryButton.onClick = [this] { reload(); };
    skipButton.onClick = [this] { goOn(); };
    addChildComponent (loading);
    addChildComponent (message);
    for (auto* button : { &retryButton, &skipButton })
    {
        button->setCornerSize (3.0f);
        button->setFont (makeYaHeiFont (18.0f));
        addChildComponent (button);
    }
}

// Downloads the day's list of securities with their company figures. If that takes long, the user needn't wait for the end.
void CPremarketComponent::reload()
{
    setVisible (true);
    toFront (false);
    showChoices (false);
    loading.startLoading();
    startTimer (waitBeforeChoices);

    const auto onAnswer = [number = request.startNew()] (CPremarketComponent& self, bool isDownloaded)
    {
        if (! self.request.isLatest (number))
            return;
        if (isDownloaded)
            self.goOn();
        else
            self.offerChoices();
    };
    dvex::QZdata_initStex (toMessageThread (*this, onAnswer), longestDownload);
}

void CPremarketComponent::stopWaiting()
{
    stopTimer();
    request.ignoreAnswers();
    loading.stopLoading();
}

// The data haven't come. The user can try again or go on without them.
void CPremarketComponent::offerChoices()
{
    stopWaiting();
    showChoices (true);
}

// The user can use the main window again, with the data or without.
void CPremarketComponent::goOn()
{
    stopWaiting();
    setVisible (false);
    if (onFinished)
        onFinished();
}

void CPremarketComponent::showChoices (bool areShown)
{
    message.setColour (juce::Label::textColourId, findColour (skin::window::menuText));
    for (auto* component : std::initializer_list<juce::Component*> { &message, &retryButton, &skipButton })
        component->setVisible (areShown);
}

void CPremarketComponent::resized()
{
    const auto centre = getLocalBounds().getCentre();
    loading.setBounds (juce::Rectangle<int> (400, 80).withCentre (centre));
    message.setBounds (juce::Rectangle<int> (400, 30).withCentre (centre.translated (0, -40)));
    retryButton.setBounds (juce::Rectangle<int> (100, 34).withCentre (centre.translated (-60, 10)));
    skipButton.setBounds (juce::Rectangle<int> (100, 34).withCentre (centre.translated (60, 10)));
}

void CPremarketComponent::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::background)); }
