#include "shell/AudioPlay.h"

#include <juce_audio_devices/juce_audio_devices.h>
#include <juce_audio_formats/juce_audio_formats.h>

#include "QZ_Common/CustomArchive.h"
#include "platform/paths/Paths.h"

static const char* const soundKey = "audioId";

// The sound that the user has chosen for notices, or the standard one if he never chose any.
NoticeSound getNoticeSound()
{
    const auto choice = CustomMgr::getInstance()->getValue (soundKey);
    const bool isStandard = choice.isVoid() || (int) choice == (int) NoticeSound::standard;
    return isStandard ? NoticeSound::standard : NoticeSound::none;
}

void setNoticeSound (NoticeSound sound) { CustomMgr::getInstance()->setValue (soundKey, (int) sound); }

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

    // Ends the sound that is still playing, then begins with this file. A file that can't be read is silent.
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
    void openDevice()
    {
        constexpr int inputChannels = 0, outputChannels = 2;
        if (isOpen || devices.initialiseWithDefaultDevices (inputChannels, outputChannels).isNotEmpty())
            return;                                      // the text would say what went wrong: the program stays silent
        isOpen = true;
        player.setSource (&transport);
        devices.addAudioCallback (&player);
    }

    juce::AudioFormatManager formats;
    juce::AudioDeviceManager devices;
    juce::AudioSourcePlayer player;
    juce::AudioTransportSource transport;
    std::unique_ptr<juce::AudioFormatReaderSource> source;
    bool isOpen = false;
};
}

// The device is opened on a thread of its own: a sound server that doesn't answer must not hold the program.
struct CAudioPlay::Player : private juce::Thread
{
    Player() : juce::Thread ("sound") { startThread(); }

    ~Player() override
    {
        signalThreadShouldExit();
        notify();
        stopThread (2000);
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
            if (const auto file = takeNextFile(); file != juce::File())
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
