#include "look_support.h"

#include "QZ_Common/Analytics.h"

namespace
{
class Skins : public testing::Environment
{
    void SetUp() override
    {
        for (auto* folder : { "res", "system" })
            juce::File (DATA_FOLDER).getChildFile (folder).createSymbolicLink (juce::File::getCurrentWorkingDirectory().getChildFile (folder), true);
        CLookAndFeelMgr::getInstance();
    }

    void TearDown() override
    {
        Analytics::deleteInstance();
        Image_Mgr::deleteInstance();
        CLookAndFeelMgr::deleteInstance();
    }
};

[[maybe_unused]] const auto* skins = testing::AddGlobalTestEnvironment (new Skins);
}
