#include "shell/AudioPlay.h"

#include <juce_audio_devices/juce_audio_devices.h>
#include <juce_audio_formats/juce_audio_formats.h>

#include "QZ_Common/CustomArchive.h"
#include "platform/paths/Paths.h"

static const char* const soundKey = "audioId";

NoticeSound getNoticeSound()
{
    const auto kept = CustomMgr::getInstance()->getValue (soundKey);
    return kept.isVoid() || (int) kept == (int) NoticeSound::standard ? NoticeSound::standard : NoticeSound::none;
}

void setNoticeSound (NoticeSound sound) { CustomMgr::getInstance()->setValue (soundKey, (int) sound); }

// The device is opened on a thread of its own: a sound server that doesn't answer must not hold the program.
struct CAudioPlay::Player : private juce::Thread
{
    Player() : juce::Thread ("sound")
    {
        formats.registerBasicFormats();
        startThread();
    }

    ~Player() override
    {
        signalThreadShouldExit();
        notify();
        stopThread (2000);
    }

    void play (const juce::File& file)
    {
        const juce::ScopedLock lock (guard);
        wanted = file;
        notify();
    }

private:
    void run() override
    {
        juce::AudioDeviceManager devices;
        juce::AudioSourcePlayer output;
        juce::AudioTransportSource transport;
        std::unique_ptr<juce::AudioFormatReaderSource> source;
        bool open = false;

        while (! threadShouldExit())
        {
            if (const auto file = takeWanted(); file != juce::File())
            {
                transport.stop();
                transport.setSource (nullptr);
                source = nullptr;
                if (auto* reader = formats.createReaderFor (file))
                {
                    if (! open && devices.initialiseWithDefaultDevices (0, 2).isEmpty())
                    {
                        open = true;
                        output.setSource (&transport);
                        devices.addAudioCallback (&output);
                    }
                    source = std::make_unique<juce::AudioFormatReaderSource> (reader, true);
                    transport.setSource (source.get(), 0, nullptr, reader->sampleRate);
                    transport.start();
                }
            }
            wait (-1);
        }

        devices.removeAudioCallback (&output);
        output.setSource (nullptr);
        transport.setSource (nullptr);
    }

    juce::File takeWanted()
    {
        const juce::ScopedLock lock (guard);
        return std::exchange (wanted, juce::File());
    }

    juce::AudioFormatManager formats;
    juce::CriticalSection guard;
    juce::File wanted;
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

void playNotificationSound()
{
    if (getNoticeSound() == NoticeSound::standard)
        CAudioPlay::getInstance()->playSound (platform::fileInRunFolder ("res/audio/WindowsNotify.wav"));
}
