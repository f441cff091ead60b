#include "widgets/Images.h"
#include "widgets/LookAndFeelManager.h"
#include "widgets/demo/WidgetsDemo.h"

namespace
{
class DemoApplication : public juce::JUCEApplication
{
public:
    const juce::String getApplicationName() override { return "widgets_demo"; }
    const juce::String getApplicationVersion() override { return "1"; }

    void initialise (const juce::String&) override
    {
        juce::File::getSpecialLocation (juce::File::currentExecutableFile).getParentDirectory().setAsCurrentWorkingDirectory();
        CLookAndFeelMgr::getInstance();
        window = makeWidgetsDemo();
    }

    void shutdown() override
    {
        window = nullptr;
        Image_Mgr::deleteInstance();
        CLookAndFeelMgr::deleteInstance();
    }

private:
    std::unique_ptr<juce::DocumentWindow> window;
};
}

START_JUCE_APPLICATION (DemoApplication)
