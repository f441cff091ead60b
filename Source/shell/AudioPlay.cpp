#include "shell/AudioPlay.h"

#include <juce_audio_devices/juce_audio_devices.h>
#include <juce_audio_formats/juce_audio_formats.h>

#include "QZ_Common/CustomArchive.h"
#include "platform/paths/Paths.h"

static const char* const soundKey = "audioId";

// The sound that the user has chosen for notices. Until he chooses, notices come with the standard sound.
NoticeSound getNoticeSound()
{
    const auto choice = UserSettings::getInstance()->getValue (soundKey);
    if (choice.isVoid())
        return NoticeSound::standard;
    return (int) choice == (int) NoticeSound::standard ? NoticeSound::standard : NoticeSound::none;
}

void setNoticeSound (NoticeSound sound) { UserSettings::getInstance()->setValue (soundKey, (int) sound); }

namespace
{
// The sound device. It is opened for the first sound, since many users never hear one.
class SoundOutput
{
public:
    SoundOutput() { formats.registerBasicFormats(); }

    ~SoundOutput()
    {
        devices.removeAudioCallback (&player);
        player.setSource (nullptr);
        transport.setSource (nullptr);
    }

    // Plays a sound file. A sound that is still playing ends, even if the new file can't be read.
    void play (const juce::File& file)
    {
        transport.stop();
        transport.setSource (nullptr);
        source = nullptr;
        auto* reader = formats.createReaderFor (file);
        if (reader == nullptr)
            return;
        openDevice();
        source = std::make_unique<juce::AudioFormatReaderSource> (reader, true);         // true: deletes the reader later
        transport.setSource (source.get(), 0, nullptr, reader->sampleRate);
        transport.start();
    }

private:
    // If no sound device can be opened, the program stays silent.
    void openDevice()
    {
        if (isDeviceOpen)
            return;
        constexpr int inputChannels = 0, outputChannels = 2;
        const auto error = devices.initialiseWithDefaultDevices (inputChannels, outputChannels);
        if (error.isNotEmpty())
            return;

        isDeviceOpen = true;
        player.setSource (&transport);
        devices.addAudioCallback (&player);
    }

    juce::AudioFormatManager formats;
    juce::AudioDeviceManager devices;
    juce::AudioSourcePlayer player;
    juce::AudioTransportSource transport;
    std::unique_ptr<juce::AudioFormatReaderSource> source;
    bool isDeviceOpen = false;
};
}

// The device is opened on a thread of its own: a sound server that doesn't answer must not hold the program.
struct CAudioPlay::Player : private juce::Thread
{
    Player() : juce::Thread ("sound") { startThread(); }

    ~Player() override
    {
        constexpr int longestWait = 2000;                // milliseconds
        stopThread (longestWait);
    }

    void play (const juce::File& file)
    {
        const juce::ScopedLock lock (fileLock);
        nextFile = file;
        notify();
    }

private:
    void run() override
    {
        SoundOutput output;
        while (! threadShouldExit())
        {
            const auto file = takeNextFile();
            if (file != juce::File())
                output.play (file);
            wait (-1);                                   // until there is another file, or the thread has to end
        }
    }

    juce::File takeNextFile()
    {
        const juce::ScopedLock lock (fileLock);
        return std::exchange (nextFile, juce::File());
    }

    juce::CriticalSection fileLock;
    juce::File nextFile;                                 // empty: nothing to play
};

JUCE_IMPLEMENT_SINGLETON (CAudioPlay)

CAudioPlay::CAudioPlay() = default;
CAudioPlay::~CAudioPlay() { clearSingletonInstance(); }

void CAudioPlay::playSound (const juce::File& file)
{
    if (player == nullptr)
        player = std::make_unique<Player>();
    player->play (file);
}

// A notice has arrived.
void playNotificationSound()
{
    if (getNoticeSound() == NoticeSound::standard)
        CAudioPlay::getInstance()->playSound (platform::fileInRunFolder ("res/audio/WindowsNotify.wav"));
}
