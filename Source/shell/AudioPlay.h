// Sounds of the program: a tone when a notice arrives, unless the user wants none.
#pragma once

#include <memory>

#include <juce_core/juce_core.h>

enum class NoticeSound { standard = 1, none = 2 };       // as kept in the user's settings
NoticeSound getNoticeSound();
void setNoticeSound (NoticeSound sound);

class CAudioPlay
{
public:
    CAudioPlay();
    ~CAudioPlay();

    void playSound (const juce::File& file);             // silence without a sound device or a readable file

    JUCE_DECLARE_SINGLETON (CAudioPlay, true)

private:
    struct Player;
    std::unique_ptr<Player> player;
};

void playNotificationSound();
