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

template <auto member, typename Record> double read (const Record& record) { return static_cast<double> (record.*member); }

double readChangePercent (const v1::Dyna& quote)
{
    return quote.previousClose != 0 ? roundQuoteValue (quote.change / quote.previousClose * 100) : 0.0;
}

using v1::Dyna, v1::FundFlow;

constexpr Field<Dyna> quoteFields[] =
{
    { 33, read<&Dyna::last> }, { 34, read<&Dyna::previousClose> }, { 36, read<&Dyna::open> }, { 37, read<&Dyna::high> }, { 38, read<&Dyna::low> },
    { 40, read<&Dyna::last> }, { 42, read<&Dyna::volume> }, { 43, read<&Dyna::amount> },
    { 195, read<&Dyna::lastVolume> }, { 196, read<&Dyna::inner> }, { 197, read<&Dyna::outer> },
    { 198, read<&Dyna::change> }, { 199, readChangePercent }, { 200, read<&Dyna::speed> }, { 201, read<&Dyna::amplitude> },
    { 202, read<&Dyna::averagePrice> }, { 203, read<&Dyna::orderRatio> }, { 205, read<&Dyna::volumeRatio> },
    { 213, read<&Dyna::rising> }, { 214, read<&Dyna::falling> }, { 216, read<&Dyna::limitUp> }, { 217, read<&Dyna::limitDown> },
    { 220, read<&Dyna::change3Days> }, { 222, read<&Dyna::change5Days> },
    { 230, read<&Dyna::change1Minute> }, { 231, read<&Dyna::change5Minutes> },
    { 256, read<&Dyna::turnover> }, { 258, read<&Dyna::pe> }, { 259, read<&Dyna::pb> },
    { 260, read<&Dyna::circulatingValue> }, { 261, read<&Dyna::totalValue> }, { 289, read<&Dyna::mainForceNet> },
};

constexpr Field<FundFlow> flowFields[] =
{
    { 289, read<&FundFlow::mainForceNet> }, { 1000, read<&FundFlow::mainForceNet> },
    { 1001, read<&FundFlow::mainForceNet3Days> }, { 1002, read<&FundFlow::mainForceNet5Days> }, { 1003, read<&FundFlow::mainForceNet10Days> },
};

template <typename Record, size_t size> double valueOf (const Field<Record> (&fields)[size], const Record& record, int id)
{
    const auto* field = findRow (fields, &Field<Record>::id, id);
    return field != nullptr ? field->value (record) : 0.0;
}
}

double dynaFieldValue (const v1::Dyna& quote, int fieldId) { return valueOf (quoteFields, quote, fieldId); }
double fundFlowFieldValue (const v1::FundFlow& flow, int fieldId) { return valueOf (flowFields, flow, fieldId); }
