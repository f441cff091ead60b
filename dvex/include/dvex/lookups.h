// Look-ups: answered from memory when the call returns, on any thread. `out` is reset first; false for an unknown code.
#pragma once

#include <functional>
#include <list>

#include <dvex/records.h>

namespace v1
{
bool QZdata_GetGoodsinfo (ObjInfo& out, const std::string& code, int step);   // step 0: `code` itself; +1 and -1: its neighbours
bool QZdata_GetCNName (Minimal& out, const std::string& code);
bool QZdata_GetBlockInfo (const std::string& idOrCode, stBlock& out);
int  QZdata_GetBlockInfoWithType (eBlockType type, std::vector<stBlock>& out);
int  QZdata_getRelationBlockWithObj (const std::string& code, std::vector<stBlock>& out);
std::string QZdata_getIndexStockWithCode (const std::string& code);
int  QZdata_GetObjList (const std::string& code, std::vector<std::string>& out);
std::list<std::shared_ptr<Financial>> QZdata_getFin (const std::vector<std::string>& codes);

// Keyboard search: calls back exactly once, on the calling thread, before it returns. Returns the number of matches.
int  QZdata_SpiritChange (const std::string& text, int max, const std::function<void (const std::vector<ObjInfo>&)>& callback, int mask);
void QZdata_updateFunctionKeyInfo (const std::vector<std::string>& keys, const std::vector<std::string>& names, int kind);
void QZdata_updateFormulaInfo (const std::vector<std::string>& initials, const std::vector<std::string>& names, int kind);

int  QZdata_getRecentBrowse (std::vector<ObjInfo>& out, int max);
void QZdata_putRecentBrowseInfo (const std::vector<ObjInfo>& securities);

int  QZdata_getMyStockGroups (const std::string& key, std::vector<std::string>& names);
int  QZdata_getMyStockInfoWithName (const std::string& key, const std::string& group, int max, std::vector<ObjInfo>& out);
void QZdata_putMyStockInfo (const std::string& key, const std::string& group, const std::vector<ObjInfo>& securities);
void QZdata_clearMyStockInfo (const std::string& key);
}

namespace dvex
{
v1::stBlock QZdata_getIndustryBlockWithObj (const std::string& code);
int64_t     QZdata_getCapital (const std::string& code, int64_t time);   // circulating shares on that day; 0 unknown
int64_t     marketTime();                                                // the exchange's clock, seconds
}
