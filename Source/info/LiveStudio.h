// "LiveStudio": the lesson of the user's live room over its cover, and the way to the recordings of earlier ones.
#pragma once

#include "QZ_Common/WebImage.h"
#include "info/LiveOverlay.h"
#include "shell/framework/BaseComponent.h"
#include "widgets/Buttons.h"

class LiveComponent final : public BaseComponent, private LiveData::CListener
{
public:
    explicit LiveComponent (const PanelContext& context);

    void applyLayoutParams (const juce::var& settings) override;
    void onLoginChanged() override { requestLesson(); }
    void reloadData() override { requestLesson(); }
    void resized() override;
    void paint (juce::Graphics& g) override;
    void lookAndFeelChanged() override;

private:
    void requestLesson();
    void onCover (const juce::String& address) override;
    void onLiveInfo() override;
    void onVideoUrl() override;
    void stateButtonClicked();
    void showCover (const juce::Image& picture) { cover = picture; repaint(); }

    juce::File coverFolder;                              // of the user whose room it is
    juce::Image cover;
    RequestNumber coverRequest;
    LiveData data;
    MengcengComponent overlay;
    CHvButtonEx historyButton { "历史解盘课>>"_s };         // at the end of the tab bar
};
