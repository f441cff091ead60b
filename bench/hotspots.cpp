// 热点星空 with all concepts: from the answer to the finished picture.
//
//   bench_hotspots [rounds]
#include <dvex/lifecycle.h>

#include "bench/Screen.h"
#include "constants/Blocks.h"
#include "info/Panels.h"
#include "shell/framework/BaseComponent.h"
#include "shell/framework/ComponentMgr.h"
#include "widgets/LookAndFeelManager.h"

int main (int argc, char** argv)
{
    setenv ("TZ", "Asia/Shanghai", 1);
    const int rounds = argc > 1 ? std::atoi (argv[1]) : 20;
    juce::ScopedJuceInitialiser_GUI toolkit;
    dvx_init ("[market]\nstart=2024-05-10 10:30:00\n[net]\ndelay=0\n[ctl]\non=0\n");
    CLookAndFeelMgr::getInstance();
    registerInfoPanels (*PanelFactory::getInstance());
    {
        const auto panel = PanelFactory::getInstance()->create ({ .componentName = "StarsGraph" });
        panel->setSize (1180, 560);
        panel->setVisible (true);
        CComponentMgr::getInstance()->postToComponent (ComponentCommand (HubCommand::stockChosen).to ("StarsGraph")
                                                           .set ("BlockPath", juce::String (ConceptsBlock)));
        juce::MessageManager::getInstance()->runDispatchLoopUntil (3000);        // names and the first ranking

        Screen screen (*panel);
        panel->repaint();
        juce::MessageManager::getInstance()->runDispatchLoopUntil (300);         // fonts
        screen.figures = {};
        for (int i = 0; i < rounds; ++i)
        {
            panel->reloadData();
            juce::MessageManager::getInstance()->runDispatchLoopUntil (300);
        }
        std::printf ("an answer and its picture: at most %.2f ms; the picture alone on average %.2f ms, %d pictures\n",
                     screen.figures.longestWork * 1000, screen.figures.paintTime / screen.figures.numFrames * 1000, screen.figures.numFrames);
    }
    CLookAndFeelMgr::deleteInstance();
    dvx_fini();
}
