#include "RankList/WatchLists.h"

WatchLists& getWatchLists()
{
    static WatchLists watchLists;
    return watchLists;
}
