// The lesson of the user's live room: which one, when, and whether it can be watched.
#pragma once

#include "QZ_Common/DataFeeds.h"
#include "QZ_Common/LibraryQuestion.h"

struct LiveInfo
{
    enum Status { live = 1, notBegun = 2, over = 3, none = 4 };

    juce::String title {}, nickname {}, start {}, end {};
    int status = none;
    enum Recording { beingUploaded = 0, recorded = 1 };
    int hasvod = beingUploaded;                          // whether there is a recording of a lesson that is over
    int rid = -1;                                        // the recording's number
};

class LiveData
{
public:
    struct CListener
    {
        virtual ~CListener() = default;
        virtual void onCover (const juce::String& address) = 0;                  // of the cover picture; may be empty
        virtual void onLiveInfo() = 0;
        virtual void onVideoUrl() = 0;                                           // the recording can be watched
    };

    LiveData();

    void request();                                      // asks for the lesson in the user's room; call it again after a change of user or level
    const LiveInfo& getInfo() const { return info; }

    CListener* listener = nullptr;

private:
    void changeRoom (const std::string& newRoom);
    void followLessons (JsonFeed& lessons);
    void takeLesson (const juce::var& lesson);           // a void lesson: nothing new
    void askForRecording();
    void takeCover (const juce::var& answer);
    void takeRecording (const juce::var& answer);

    LiveInfo info;
    std::string room;                                    // the room that the lesson belongs to
    LibraryQuestion lessonQuestion;
    LibraryQuestion coverQuestion { [this] (const juce::var& answer) { takeCover (answer); } };
    LibraryQuestion recordingLoader { [this] (const juce::var& answer) { takeRecording (answer); } };
    CallbackHandle lessonSubscription, resumedSubscription;
};
