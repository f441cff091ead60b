// The program's skins and pictures for a test, and a look at what a component draws.
#pragma once

#include <gtest/gtest.h>

#include "widgets/Images.h"
#include "widgets/LookAndFeelManager.h"

// The manager of the skins lives once in a process; each test starts with the dark skin.
class LookTest : public testing::Test
{
protected:
    LookTest() { CLookAndFeelMgr::getInstance()->setStyle (Skin::black); }
};
