// The securities that the user looked at last, the newest first. One of the first twenty keeps its place when looked at again.
#pragma once

#include <vector>

#include <dvex/records.h>
#include <juce_core/juce_core.h>

#include "QZ_Common/CallbackList.h"

class CRecentBrowseDataMgr
{
public:
    ~CRecentBrowseDataMgr();

    void addRecentBrowse (const v1::ObjInfo& security);
    std::vector<v1::ObjInfo> getRecentBrowse() const { return list; }

    int addCallback (std::function<void()> onChanged) { return changeCallbacks.add (std::move (onChanged)); }
    void removeCallback (int id) { changeCallbacks.remove (id); }
    [[nodiscard]] CallbackHandle subscribeToChanges (std::function<void()> onChanged) { return changeCallbacks.subscribe (std::move (onChanged)); }

    JUCE_DECLARE_SINGLETON (CRecentBrowseDataMgr, true)

private:
    CRecentBrowseDataMgr();

    std::vector<v1::ObjInfo> list;
    CallbackList<> changeCallbacks;
};
