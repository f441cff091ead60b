#include "shell/framework/MainContent.h"

MainContent* findMainContentComponent (const juce::Component& component) { return component.findParentComponentOfClass<MainContent>(); }
