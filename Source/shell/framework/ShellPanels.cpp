#include "shell/framework/ShellPanels.h"

#include "shell/framework/Analysis.h"
#include "shell/framework/Combine.h"
#include "shell/framework/JsonTabBar.h"
#include "shell/framework/Sidebar.h"

namespace
{
template <typename Panel> std::unique_ptr<BaseComponent> make (const PanelContext& context)
{
    return std::make_unique<Panel> (context);
}
}

void registerShellPanels (PanelFactory& factory)
{
    factory.add ("CombineComponent", make<CombineComponentEx>);
    factory.add ("AnalysisComponent", make<AnalysisComponent>);
    factory.add ("SliderBar", make<SidebarComponent>);
    factory.add ("SliderBarH", make<CSideBarComponentHorizontal>);
    factory.add ("TestComponent", make<TestComponent>);
}
