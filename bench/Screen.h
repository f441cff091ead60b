// What painting and calculating costs, without a screen.
#pragma once

#include <ctime>
#include <fstream>

#include <juce_gui_basics/juce_gui_basics.h>
#include <unistd.h>

inline double getSeconds (clockid_t clock)
{
    timespec time {};
    clock_gettime (clock, &time);
    return static_cast<double> (time.tv_sec) + static_cast<double> (time.tv_nsec) * 1e-9;
}

inline double now() { return juce::Time::getMillisecondCounterHiRes(); }      // milliseconds

inline void print (const char* name, std::vector<double> times)
{
    std::sort (times.begin(), times.end());
    std::printf ("%-36s median %.2f ms, longest %.2f ms\n", name, times[times.size() / 2], times.back());
}

inline double getMemory()                                       // MB that the process holds
{
    std::ifstream file ("/proc/self/statm");
    long size = 0, resident = 0;
    file >> size >> resident;
    return static_cast<double> (resident * sysconf (_SC_PAGESIZE)) / 1e6;
}

// What a window is painted into. The environment's SCALE is that of the screen, such as 2.
class WindowPicture
{
public:
    WindowPicture (int width, int height)
        : image (juce::Image::ARGB, juce::roundToInt ((float) width * scale), juce::roundToInt ((float) height * scale),
                 true, juce::SoftwareImageType()) {}

    void paint (juce::Component& content, const juce::RectangleList<int>& parts)
    {
        const auto renderer = content.getLookAndFeel().createGraphicsContext (image, {}, image.getBounds());
        juce::Graphics g (*renderer);
        g.addTransform (juce::AffineTransform::scale (scale));
        g.reduceClipRegion (parts);
        content.paintEntireComponent (g, true);
    }
    void save (const juce::File& file) const
    {
        file.deleteFile();
        juce::FileOutputStream stream (file);
        juce::PNGImageFormat().writeImageToStream (image, stream);
    }

private:
    const float scale = juce::SystemStats::getEnvironmentVariable ("SCALE", "1").getFloatValue();
    juce::Image image;
};

// A window without a screen: what is to be repainted is painted with the next frame, as a window does it.
class Screen : private juce::Timer
{
public:
    explicit Screen (juce::Component& content) : panel (content), picture (content.getWidth(), content.getHeight())
    {
        panel.setCachedComponentImage (new Region (dirty));
        startTimer (16);
    }
    ~Screen() override { panel.setCachedComponentImage (nullptr); }

    struct Figures
    {
        double longestFrame = 0, longestWork = 0;        // work: all of the thread between two frames
        double paintTime = 0;
        int numFrames = 0;
    };
    Figures figures;

    void paintFrame()                                    // paints what was marked since the last frame
    {
        if (dirty.isEmpty())
            return;
        const double start = getSeconds (CLOCK_THREAD_CPUTIME_ID);
        picture.paint (panel, std::exchange (dirty, {}));
        const double frame = getSeconds (CLOCK_THREAD_CPUTIME_ID) - start;
        figures.longestFrame = std::max (figures.longestFrame, frame);
        figures.paintTime += frame;
        ++figures.numFrames;
    }

private:
    // Collects what the panel wants repainted.
    struct Region : juce::CachedComponentImage
    {
        explicit Region (juce::RectangleList<int>& list) : areas (list) {}
        void paint (juce::Graphics&) override {}
        bool invalidateAll() override { areas = juce::Rectangle<int> (10000, 10000); return true; }
        bool invalidate (const juce::Rectangle<int>& area) override { areas.add (area); return true; }
        void releaseResources() override {}
        juce::RectangleList<int>& areas;
    };

    void timerCallback() override
    {
        const double start = getSeconds (CLOCK_THREAD_CPUTIME_ID);
        figures.longestWork = std::max (figures.longestWork, start - std::exchange (lastFrame, start));
        paintFrame();
    }

    juce::Component& panel;
    WindowPicture picture;
    juce::RectangleList<int> dirty;
    double lastFrame = getSeconds (CLOCK_THREAD_CPUTIME_ID);
};

// What a live panel costs, after ten seconds for its first sorting, quotes and fonts.
inline void measureLive (juce::Component& content, const juce::String& name, int seconds)
{
    constexpr int warmUp = 10000;
    Screen screen (content);
    double memory = 0, thread = 0, process = 0;
    juce::Timer::callAfterDelay (warmUp, [&]
    {
        screen.figures = {};
        memory = getMemory();
        thread = getSeconds (CLOCK_THREAD_CPUTIME_ID);
        process = getSeconds (CLOCK_PROCESS_CPUTIME_ID);
    });
    juce::Timer::callAfterDelay (warmUp + seconds * 1000, [] { juce::MessageManager::getInstance()->stopDispatchLoop(); });
    juce::MessageManager::getInstance()->runDispatchLoop();                      // waits for messages, as the program does

    const auto& figures = screen.figures;
    const auto share = [seconds] (double used) { return used / seconds * 100; };
    std::printf ("%s, %d s\n", name.toRawUTF8(), seconds);
    std::printf ("program's thread    %6.2f %% of a core (painting %.2f %%, %d frames)\n", share (getSeconds (CLOCK_THREAD_CPUTIME_ID) - thread),
                 share (figures.paintTime), figures.numFrames);
    std::printf ("with the exchange   %6.2f %%\n", share (getSeconds (CLOCK_PROCESS_CPUTIME_ID) - process));
    std::printf ("longest frame       %6.2f ms, longest work at once %.2f ms\n", figures.longestFrame * 1000, figures.longestWork * 1000);
    std::printf ("memory              %6.1f MB, at the end %.1f MB\n", memory, getMemory());
}
