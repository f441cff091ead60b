#include "QZ_Common/MarketingData.h"

#include <dvex/yxhd.h>

#include "QZ_Common/Channel.h"

namespace
{
std::string getChannelText() { return std::to_string (readChannel().id); }
}

JsonCallback CMarketingDataBase::expectAnswer()
{
    return toMessageThread (*this, [wanted = number.next()] (CMarketingDataBase& self, const std::string& json, const std::string&, dvex::getter_indicator)
    {
        if (! self.number.isLatest (wanted))
            return;
        self.result = json;
        if (self.listener != nullptr)
            self.listener->dataArrived();
    });
}

void CMarketingDataNews::request() { yxhd::QZdata_getDaoHang (getChannelText(), expectAnswer()); }

void CMarketingDataExit::request() { yxhd::QZdata_getTuiChu (getChannelText(), expectAnswer()); }

void CSellPageData::request() { yxhd::QZdata_getLunBoTu (getChannelText(), expectAnswer()); }
