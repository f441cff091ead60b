#include "info/LiveStudio.h"

#include "QZ_Common/UserManager.h"
#include "constants/Servers.h"
#include "shell/framework/PageCommands.h"
#include "web/WebWindows.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TabBars.h"

namespace
{
constexpr int studioPicture = 79;

void openRecordings() { CLiveWindow::getInstance()->openRoom (LiveVideoPageUrl, "回看历史"_s); }
}

// Creates the panel that announces the next live lesson, a video about the market. The panel shows a picture.
LiveComponent::LiveComponent (const PanelContext& context) : BaseComponent (context)
{
    // Over the picture stand the title and the time of the lesson, and a button.
    addChildComponent (overlay);
    overlay.stateButton.onClick = [this] { stateButtonClicked(); };

    // Another button opens the recordings of earlier lessons. It looks like a link: a text without a background.
    for (const int id : { skin::button::fill, skin::button::fillHover, skin::button::fillOn })
        historyButton.setColour (id, juce::Colours::transparentBlack);
    for (const int id : { skin::button::textHover, skin::button::textOn })
        historyButton.setColour (id, juce::Colour (0xff169dff));
    historyButton.setFont (makeYaHeiFont (18.0f));
    historyButton.setTriggeredOnMouseDown (true);
    historyButton.onClick = [this] { countHomePageClick ("视频解盘"_s, "回看"_s); openRecordings(); };
    lookAndFeelChanged();

    // Asks the server for the lesson. The answers arrive in onCover(), onLiveInfo() and onVideoUrl().
    data.listener = this;
    requestLesson();
}

// This panel leads to live lessons about the market. At the end of its tab bar, a button opens the recordings of
// earlier lessons. Without a tab bar, there is no such button.
void LiveComponent::applyLayoutParams (const juce::var& settings)
{
    // Creates the tab bar, if the settings describe one.
    BaseComponent::applyLayoutParams (settings);
    if (tabBar != nullptr)
        addAndMakeVisible (historyButton);
    resized();
}

void LiveComponent::lookAndFeelChanged() { historyButton.setColour (skin::button::text, getSkinColour (skin::tabBar::text)); }

// The button that tells the state of the lesson leads into the live room, or to the recordings once the lesson is over.
void LiveComponent::stateButtonClicked()
{
    countHomePageClick ("视频解盘"_s, "观看"_s);
    const auto state = overlay.stateButton.getState();
    if (state == LiveStateButton::State::live)
        openSelectorZbjPage (getComponentName());
    else if (state == LiveStateButton::State::recorded)
        openRecordings();
}

// Asks the server for the live lesson that is meant for the present user. If another user was signed in before, his
// lesson disappears at once.
void LiveComponent::requestLesson()
{
    // Each user has his own folder for the pictures that announce lessons, the covers.
    const auto folderOfUser = userFolder().getChildFile ("zhibokecheng");
    if (folderOfUser != coverFolder)
    {
        coverFolder = folderOfUser;
        coverRequest.ignoreAnswers();

        // Remove the cover of the former lesson, and its title and time, which stand in `overlay`.
        showCover ({});
        overlay.setVisible (false);
    }
    data.request();
}

void LiveComponent::resized()
{
    overlay.setBounds (placeTabBarAndGetRest());
    if (tabBar == nullptr)
        return;
    constexpr int margins = 10;
    const int buttonWidth = getTextWidth (historyButton.getFont(), historyButton.getButtonText()) + margins;
    historyButton.setBounds (tabBar->getBounds().withLeft (tabBar->getRight() - buttonWidth));
}

void LiveComponent::paint (juce::Graphics& g)
{
    BaseComponent::paint (g);
    const auto area = overlay.getBounds().toFloat();
    g.drawImage (cover.isValid() ? cover : findPicture (studioPicture), area, juce::RectanglePlacement::stretchToFit);
}

void LiveComponent::onLiveInfo()
{
    const auto& lesson = data.getInfo();
    overlay.setLiveInfo (lesson);
    overlay.setVisible (lesson.status != LiveInfo::none);
}

// The recording of the lesson can be watched now.
void LiveComponent::onVideoUrl()
{
    if (overlay.stateButton.getState() == LiveStateButton::State::uploading)
        overlay.stateButton.setState (LiveStateButton::State::recorded);
}

// The server has told the address of the cover picture. If that picture wasn't kept on an earlier day, it is fetched.
void LiveComponent::onCover (const juce::String& address)
{
    const int requestNumber = coverRequest.startNew();
    const WebImageCache cache (coverFolder);
    const auto keptPicture = cache.find (address);
    if (keptPicture.isValid())
        return showCover (keptPicture);

    if (cover.isNull())
        showCover (cache.findLatest());                  // an older cover, until the right picture is here
    cache.fetch (address, [self = SafePointer (this), requestNumber, address, cache] (const juce::Image& picture)
    {
        if (self == nullptr || picture.isNull() || ! self->coverRequest.isLatest (requestNumber))
            return;
        cache.deleteAllExcept ({ address });
        self->showCover (picture);
    });
}
