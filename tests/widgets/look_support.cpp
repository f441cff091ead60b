#include "look_support.h"

namespace
{
class Skins : public testing::Environment
{
    void SetUp() override
    {
        juce::File (DATA_FOLDER).getChildFile ("res").createSymbolicLink (juce::File::getCurrentWorkingDirectory().getChildFile ("res"), true);
        CLookAndFeelMgr::getInstance();
    }

    void TearDown() override
    {
        Image_Mgr::deleteInstance();
        CLookAndFeelMgr::deleteInstance();
    }
};

[[maybe_unused]] const auto* skins = testing::AddGlobalTestEnvironment (new Skins);
}
