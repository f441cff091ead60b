#include "formula/Signatures.h"

#include "formula/FunctionTable.h"

#include <algorithm>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace {

// The types that an argument can have: N a number, S a series, T a text, V the name of a variable, and combinations of them.
constexpr uint8_t N = typeNumber, S = typeSeries, T = typeText, V = variableInsteadOfValue, NS = N | S, NT = N | T, NST = N | S | T;

// What arguments several functions take.
struct Signature
{
    std::vector<uint8_t> argumentTypes;
    std::string_view functions;
};

// The functions with arguments, each in the row with the types that these can have.
const std::vector<Signature>& getSignatures()
{
    static const std::vector<Signature> signatures {
        { { NS }, "OPENMINUTES D1970TODATE DATETOD1970 T0TOTIME TIMETOT0 NOT REVERSE ABS SGN CEILING FLOOR INTPART FRACPART ROUND SIN "
                  "COS TAN ASIN ACOS ATAN LOG LN EXP SQRT COST WINNER VERTLINE" },
        { { N }, "BIDPRICE BIDVOL ASKPRICE ASKVOL SPLIT SPLITBARS DIVIDEND DIVIDBARS SPLITDATA RAND BETA BETAUP BETADOWN PPART "
                 "DYNAINFO FINANCE SYSPARAM" },
        { { S }, "BARSCOUNT BARSSINCE BARSLAST MEDIAN UBOUND LBOUND" },
        { { T }, "OPTIONLASTDAY STKNAMEEX STKLABELN INBLOCK STKCOUNT TPLDATACOUNT STRLEN LTRIM RTRIM LOWERSTR UPPERSTR STRTONUM "
                 "SELFSTRING FINDINDEXBYTIME" },
        { { NT }, "EXTDATA ESTDATA SELFDATA" },
        { { NS, NS }, "DATEDIFF COUNT SUM REF REFX BACKSET HHV LLV DMA HHVBARS LLVBARS SUMBARS CROSS ANY ALL MOD MAX MIN POW POLYLINE "
                      "PARTLINE" },
        { { S, NS }, "MA EMA FILTER FILTERX STD STDP VAR VARP AVEDEV DEVSQ FORCAST SLOPE" },
        { { S, N }, "WMA MD HOD LOD FLATZIGA ZIGA FFT" },
        { { NS, N }, "ZIG FLATZIG NUMTOSTR" },
        { { N, NS }, "LWINNER PWINNER" },
        { { S, S }, "ALTFILTER" },
        { { T, N }, "FBSTDAT STKFROMBLK STRLEFT STRRIGHT F10FIND INDINOTE" },
        { { N, T }, "DYNAINFO2 FINANCE2" },
        { { NT, T }, "DS" },
        { { T, T }, "STKINBLOCK STRCMP" },
        { { N, N }, "F10TEXT" },
        { { NS, NST }, "VALUEWHEN" },
        { { NS, T }, "DRAWBKBMP EXPLAIN" },
        { { NS, NT }, "EXPLAINICON" },
        { { V, N }, "SETLBOUND" },
        { { NS, NS, NS }, "TMA LONGCROSS BETWEEN RANGE LAST SAR SARTURN FILLRGN FILLRGNEX DRAWBAND" },
        { { NS, NST, NST }, "IF" },
        { { S, N, N }, "SMA VOLO PEAKA PEAKBARSA TROUGHA TROUGHBARSA" },
        { { NS, N, N }, "PEAK PEAKBARS TROUGH TROUGHBARS" },
        { { S, S, N }, "RELATE COVAR BETA2" },
        { { T, T, N }, "STRNCMP STRFIND" },
        { { T, N, N }, "STRMID" },
        { { N, N, N }, "COLORRGB" },
        { { NS, NS, NT }, "DRAWICON" },
        { { NS, NS, T }, "DRAWTEXT" },
        { { NS, NS, NS, NS }, "SETVAL" },
        { { NS, NS, NS, N }, "DRAWNUMBER PLANELINEEX" },
        { { NS, N, NS, N }, "DRAWGBK" },
        { { T, S, N, N }, "CORRTPL" },
        { { T, T, N, N }, "STKINDI" },
        { { V, N, N, N }, "SORT SORTPOS" },
        { { NS, NS, S, NS, N }, "DRAWLINE" },
        { { NS, NS, NS, NS, N }, "STICKLINE DRAWSL STICKLINEUD STICKLINEEX" },
        { { S, S, S, S, N }, "KLINE" },
        { { NS, N, N, N, T }, "DRAWTEXTEX" },
        { { NS, T, NS, N, N }, "EXPLAINEX" },
        { { S, NS, S, NS, N, N }, "LINEVALUE" },
        { { N, NS, NS, NS, N, NS, N }, "OPTION DELTA GAMMA THETA VEGA RHO IMV" },
    };
    return signatures;
}

std::unordered_set<int> makeSet (std::string_view names)
{
    const auto ids = getFunctionIds (names);
    return { ids.begin(), ids.end() };
}

// Whether a function always gives one number for all bars, and never a series.
bool givesNumber (int functionId)
{
    static const auto functions = makeSet ("INBLOCK STRCMP STRNCMP STRLEN STKCOUNT TPLDATACOUNT DYNAINFO FINANCE DYNAINFO2 FINANCE2 UBOUND "
                                           "LBOUND FINDINDEXBYTIME STKINBLOCK STRTONUM STRFIND F10FIND SYSPARAM RAND COLORRGB SORT SORTPOS "
                                           "SETLBOUND CURRENTDATE CURRENTTIME CAPITAL DRAWNULL STKTYPE DATATYPE DATATYPEM VOLUNIT MINDIFF "
                                           "DATACOUNT ISSPLIT");
    return functions.contains (functionId);
}

// Whether a function always gives a text.
bool givesText (int functionId)
{
    static const auto functions = makeSet ("MARKETLABEL MARKETNAME STKLABEL STKNAME BLKNAME GETAPPMAINDIR STKLABELN STKNAMEEX STKFROMBLK LTRIM "
                                           "RTRIM LOWERSTR UPPERSTR STRLEFT STRRIGHT STRMID NUMTOSTR F10TEXT SELFSTRING INDINOTE");
    return functions.contains (functionId);
}

// Whether a function computes each value of a series by itself, so that it gives a number if it gets only numbers.
bool isElementWise (int functionId)
{
    static const auto functions = makeSet ("REVERSE ABS SGN NOT LOG LN POW EXP SQRT SIN COS TAN ASIN ACOS ATAN CEILING FLOOR INTPART "
                                           "FRACPART ROUND OPENMINUTES D1970TODATE DATETOD1970 T0TOTIME TIMETOT0 MOD MAX MIN DATEDIFF "
                                           "BETWEEN RANGE OPTION DELTA GAMMA THETA VEGA RHO IMV");
    return functions.contains (functionId);
}

// What functions give that compute each value by itself: a number if all arguments are numbers, else a series.
int getElementWiseType (std::span<const int> argumentTypes)
{
    return std::ranges::all_of (argumentTypes, [] (int type) { return type == typeNumber; }) ? typeNumber : typeSeries;
}

// IF (condition, one, other) gives a text if both are texts.
int getTypeOfIf (std::span<const int> argumentTypes)
{
    const int textCount = static_cast<int> (std::ranges::count (argumentTypes.last (2), typeText));
    if (textCount == 1)
        return typeMismatch;
    return textCount == 2 ? typeText : getElementWiseType (argumentTypes);
}

// VALUEWHEN (condition, values) takes and gives only series.
int getTypeOfValueWhen (std::span<const int> argumentTypes)
{
    return argumentTypes[0] == typeSeries && argumentTypes[1] == typeSeries ? typeSeries : typeMismatch;
}

}

// Lists the functions of users' formulas by their ids, each with the types that its arguments can have.
static std::unordered_map<int, std::span<const uint8_t>> collectArgumentTypes()
{
    std::unordered_map<int, std::span<const uint8_t>> typesOfFunctions;
    for (const auto& signature : getSignatures())
    {
        // A signature has the names of several functions in one text, and the argument types that all of them take.
        for (const int functionId : getFunctionIds (signature.functions))
            typesOfFunctions[functionId] = signature.argumentTypes;
    }
    return typesOfFunctions;
}

// The types that a function accepts for each of its arguments, such as typeNumber | typeSeries.
std::span<const uint8_t> getArgumentTypes (int functionId)
{
    static const auto typesOfFunctions = collectArgumentTypes();
    const auto found = typesOfFunctions.find (functionId);
    return found == typesOfFunctions.end() ? std::span<const uint8_t>() : found->second;
}

// Tells the compiler of formulas what a function gives: a number, a text, or a series, which has one value for each bar
// (such as a day) of a chart. typeNone: it only draws. typeMismatch: its arguments don't go together.
int getResultType (int functionId, std::span<const int> argumentTypes)
{
    // Only functions that draw have a draw code.
    if (getDrawCode (functionId) != 0)
        return typeNone;

    if (givesNumber (functionId))
        return typeNumber;
    if (givesText (functionId))
        return typeText;

    // Functions such as ABS compute each value by itself: they give a number for a number, and a series for a series.
    if (isElementWise (functionId))
        return getElementWiseType (argumentTypes);

    // Two functions have rules of their own, and all others give a series.
    if (functionId == getFunctionId ("IF"))
        return getTypeOfIf (argumentTypes);
    if (functionId == getFunctionId ("VALUEWHEN"))
        return getTypeOfValueWhen (argumentTypes);
    return typeSeries;
}
