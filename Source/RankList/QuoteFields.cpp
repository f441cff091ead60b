// What the numbers of quote fields mean.
#include "RankList/QuotationData.h"

#include "QZ_Common/Text.h"
#include "constants/Tables.h"

namespace
{
template <typename Record> struct Field
{
    int id;
    double (*value) (const Record&);
};

constexpr Field<v1::Dyna> quoteFields[] =
{
    { 33,  [] (const v1::Dyna& q) { return q.last; } },
    { 34,  [] (const v1::Dyna& q) { return q.previousClose; } },
    { 36,  [] (const v1::Dyna& q) { return q.open; } },
    { 37,  [] (const v1::Dyna& q) { return q.high; } },
    { 38,  [] (const v1::Dyna& q) { return q.low; } },
    { 40,  [] (const v1::Dyna& q) { return q.last; } },
    { 42,  [] (const v1::Dyna& q) { return (double) q.volume; } },
    { 43,  [] (const v1::Dyna& q) { return q.amount; } },
    { 195, [] (const v1::Dyna& q) { return (double) q.lastVolume; } },
    { 196, [] (const v1::Dyna& q) { return q.inner; } },
    { 197, [] (const v1::Dyna& q) { return q.outer; } },
    { 198, [] (const v1::Dyna& q) { return q.change; } },
    { 199, [] (const v1::Dyna& q) { return q.previousClose != 0 ? roundQuoteValue (q.change / q.previousClose * 100) : 0.0; } },
    { 200, [] (const v1::Dyna& q) { return q.IncreaseSpeed(); } },
    { 201, [] (const v1::Dyna& q) { return q.amplitude; } },
    { 202, [] (const v1::Dyna& q) { return q.averagePrice; } },
    { 203, [] (const v1::Dyna& q) { return q.orderRatio; } },
    { 205, [] (const v1::Dyna& q) { return q.volumeRatio; } },
    { 213, [] (const v1::Dyna& q) { return (double) q.rising; } },
    { 214, [] (const v1::Dyna& q) { return (double) q.falling; } },
    { 216, [] (const v1::Dyna& q) { return q.limitUp; } },
    { 217, [] (const v1::Dyna& q) { return q.limitDown; } },
    { 220, [] (const v1::Dyna& q) { return q.change3Days; } },
    { 222, [] (const v1::Dyna& q) { return q.change5Days; } },
    { 230, [] (const v1::Dyna& q) { return q.change1Minute; } },
    { 231, [] (const v1::Dyna& q) { return q.change5Minutes; } },
    { 256, [] (const v1::Dyna& q) { return q.turnover; } },
    { 258, [] (const v1::Dyna& q) { return q.pe; } },
    { 259, [] (const v1::Dyna& q) { return q.pb; } },
    { 260, [] (const v1::Dyna& q) { return q.circulatingValue; } },
    { 261, [] (const v1::Dyna& q) { return q.totalValue; } },
    { 289, [] (const v1::Dyna& q) { return q.mainNet; } },
};

constexpr Field<v1::FundFlow> flowFields[] =
{
    { 289,  [] (const v1::FundFlow& f) { return (double) f.mainNet; } },
    { 1000, [] (const v1::FundFlow& f) { return (double) f.mainNet; } },
    { 1001, [] (const v1::FundFlow& f) { return (double) f.mainNet3Days; } },
    { 1002, [] (const v1::FundFlow& f) { return (double) f.mainNet5Days; } },
    { 1003, [] (const v1::FundFlow& f) { return (double) f.mainNet10Days; } },
};

template <typename Record, size_t size> double valueOf (const Field<Record> (&fields)[size], const Record& record, int id)
{
    const auto* field = findRow (fields, &Field<Record>::id, id);
    return field != nullptr ? field->value (record) : 0.0;
}
}

double dynaFieldValue (const v1::Dyna& quote, int fieldId) { return valueOf (quoteFields, quote, fieldId); }
double fundFlowFieldValue (const v1::FundFlow& flow, int fieldId) { return valueOf (flowFields, flow, fieldId); }
