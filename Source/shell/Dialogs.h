// The windows behind the entries 系统设置, 关于塔恩维克 and 客服 of the menu.
#pragma once

#include <memory>

#include <juce_gui_basics/juce_gui_basics.h>

void showSystemSettings();
int showAboutDialog();
std::shared_ptr<juce::Component> showServiceDialog();    // not modal; the handle closes it
