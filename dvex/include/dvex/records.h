// The records of the market data library.
#pragma once

#include <algorithm>
#include <cfloat>
#include <cstdint>
#include <cstring>
#include <limits>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace v1 {

// Text in a fixed field: UTF-8, zero-terminated, cut at a character. Converts from and to std::string.
template <size_t N> class FixedText
{
public:
    FixedText() = default;
    FixedText (std::string_view text) { *this = text; }

    // Stores a text. If it is too long, only the characters that fit are kept.
    FixedText& operator= (std::string_view text)
    {
        const bool isTooLong = text.size() >= N;         // the last byte is zero
        auto length = isTooLong ? N - 1 : text.size();
        while (isTooLong && length > 0 && isInsideCharacter (text[length]))
            --length;
        std::memset (bytes, 0, N);
        std::memcpy (bytes, text.data(), length);
        return *this;
    }

    operator std::string() const { return bytes; }
    std::string_view view() const { return bytes; }
    bool empty() const { return bytes[0] == 0; }
    friend bool operator== (const FixedText& a, std::string_view b) { return a.view() == b; }

private:
    static bool isInsideCharacter (char byte) { return (byte & 0xc0) == 0x80; }  // UTF-8 marks all bytes of a character but the first
    char bytes[N] {};
};

// One K-line bar or one minute. Exactly 224 bytes; v1::getSizeOfKline() says so.
struct HisQuote                                   // offset
{
    FixedText<24> code;                           //   0  "SH600000"
    FixedText<24> name;                           //  24
    int64_t time          = 0;                    //  48  0 = empty record
    double  price         = -DBL_MAX;             //  56  minute: its last price; bar: = close
    double  open          = -DBL_MAX;             //  64
    double  high          = -DBL_MAX;             //  72
    double  low           = -DBL_MAX;             //  80
    double  close         = -DBL_MAX;             //  88
    int64_t volume        = 0;                    //  96  shares, without the after-hours trades
    double  amount        = 0;                    // 104
    double  averagePrice  = -DBL_MAX;             // 112  minute: average of the day so far
    double  leadingLine   = 0;                    // 120  minute of a main index; 0 = not drawn
    double  dkx           = 0;                    // 128  minute of a main index; signed
    double  previousClose = -DBL_MAX;             // 136
    int64_t afterHoursVolume = 0;                 // 144  STAR market only
    double  afterHoursAmount = 0;                 // 152
    double  superLargeIn  = -DBL_MAX, superLargeOut = -DBL_MAX;   // 160, 168
    double  largeIn       = -DBL_MAX, largeOut      = -DBL_MAX;   // 176, 184
    double  mediumIn      = -DBL_MAX, mediumOut     = -DBL_MAX;   // 192, 200
    double  smallIn       = -DBL_MAX, smallOut      = -DBL_MAX;   // 208, 216
};
static_assert (sizeof (HisQuote) == 224);
int32_t getSizeOfKline();                         // 224; the program checks it at start

struct MinHead { std::string code; int64_t time = 0; double previousClose = 0; };  // time: Beijing midnight of the day;
                                                                                   // empty code: no data for that day

} // namespace v1

struct LabelExK                                    // period: 0 1 min, 1 5 min, 2 15 min, 3 30 min, 4 hour,
{ std::string code; int period = 5; };             //         5 day, 6 week, 7 month, 8 quarter

namespace v1 {

struct Minimal { std::string code, name; };

struct ObjInfo
{
    std::string code;            // "SH600000"; function rows of the search: the function key
    std::string name;            // "浦发银行"
    std::string shortCode;       // "600000", as shown; EMPTY means: the library does not know the code
    std::string extra;           // kept for the library; pass it through unread
    int kind     = 1;            // search category: 0 index, 1 stock, 9900 block, 9001 function key, 9002 indicator
    int subKind  = 0;            // = kind for 9001 and 9002, else 0
    int sharesPerLot = 100;
    int decimals = 2;            // price decimals
    int type     = 9;            // 0 index, 1 sector block, 9 A share, 10 B share
    int connect  = 0;            // 3: belongs to Stock Connect
    double limit = 0.10;         // daily price limit as a fraction; 0.10 for indices and blocks too

    bool   isIndex() const { return type == 0 || type == 1; }   // index OR sector block: "has members instead of a company"
    bool   isBlock() const { return type == 1; }                // sector block only
    bool   isSciTechInno() const { return type == 9 && code.compare (0, 5, "SH688") == 0; }   // STAR market
    int    getType() const { return type; }
    bool   checkType (int t) const { return type == t; }
    bool   checkLuGuTong (int c) const { return connect == c; }
    int    getDecimal() const { return decimals; }
    double changeLimit() const { return limit; }
};

enum class eBlockType : int { industry = 1, conceptBlock = 2, region = 3 };   // argument of the look-up by type

struct stBlock
{
    std::string id;              // what lists, sorts and filters take
    std::string name;
    std::string code;            // what quotes, K-lines and GetGoodsinfo take
    std::vector<std::string> members;   // full codes in the library's order; blocks for a list of sectors
    int kind = 0;                // 2 concept, 3 region, 4 industry, 0 everything else (not the eBlockType numbers)
};

struct Dyna                                       // real-time quote of a security, index or sector block
{
    std::string code, name, leadingStock;         // leadingStock: code of a block's strongest member
    int64_t time = 0;
    double  last = 0, open = 0, high = 0, low = 0, previousClose = 0, averagePrice = 0;
    int64_t volume = 0;                           // shares
    double  amount = 0;
    int64_t tradeCount = 0, sharesPerTrade = 0;   // the program replaces them by -1 for Shanghai codes
    double  change = 0;                           // yuan
    double  changePercent = 0;                    // percent
    double  amplitude = 0;                        // percent
    int64_t lastVolume = 0;                       // latest trade, shares
    double  turnover = 0;                         // percent
    double  volumeRatio = 0;                      // of a block: shown as 力度
    double  orderRatio = 0;                       // percent, signed
    double  inner = 0, outer = 0;                 // shares sold into bids, bought from asks
    double  limitUp = 0, limitDown = 0;           // 0: none, as for indices and blocks
    double  mainForceNet = 0;                     // as FundFlow::mainForceNet
    double  pe = 0, pb = 0;                       // pe is negative for a loss; NaN: nothing published
    double  totalShares = 0, totalValue = 0;
    double  circulatingShares = 0, circulatingValue = 0;
    uint32_t rising = 0, falling = 0;             // members of an index or block
    double  reserved = 0;                         // key "ab" in quotes of past days; nobody shows it
    double  change3Days = 0, change5Days = 0;     // fraction
    double  change1Minute = 0, change5Minutes = 0;// fraction
    double  speed = 0;                            // fraction, over three minutes
    int64_t afterHoursVolume = 0;                 // shares, STAR market
    double  afterHoursAmount = 0;

    double IncreaseSpeed() const { return speed; }
};

struct FlowBySize { int64_t in = 0, out = 0; int64_t net() const { return in - out; }  int64_t total() const { return in + out; } };

struct FundFlow                                   // yuan, today unless said
{
    std::string code, name;
    int64_t mainForceIn = 0, mainForceOut = 0, mainForceNet = 0;                         // main force = super-large + large orders
    int64_t mainForceNet3Days = 0, mainForceNet5Days = 0, mainForceNet10Days = 0;        // today included
    FlowBySize superLarge, large, medium, small;
};

struct FiveOrder
{
    std::string code, name;
    double  previousClose = 0;
    double  bid[5] {}, ask[5] {};                 // [0] is the best price; 0 = no order at that level
    int64_t bidVolume[5] {}, askVolume[5] {};     // shares
    double  orderRatio = 0;                       // percent, signed
    double  orderDifference = 0;                  // shares, signed
};

struct Tick
{
    std::string code;
    int64_t time = 0;                             // at most one tick per time stamp
    double  price = 0;
    int64_t volume = 0, tradeCount = 0;
    bool    auction = false;                      // opening or closing auction
};

struct stPriVol { double price = 0; int64_t buy = 0, sell = 0, neutral = 0; };  // shares; neutral is always 0: every
                                                                               // trade counts as buy or sell
} // namespace v1

namespace dvex {
constexpr double unknown = std::numeric_limits<double>::quiet_NaN();

struct FinSupplement
{
    std::string code, period;                     // "2024-09-30"
    double primeOperationIncome = unknown, operatingProfit = unknown, netProfit = unknown;   // yuan, this year so far
};
}

namespace v1 {
struct Financial                                  // 25 figures, each NaN (`unknown`) until published
{
    std::string code, name;
    double basicEps = dvex::unknown, netAssetsPerShare = dvex::unknown, reservePerShare = dvex::unknown, undistributedPerShare = dvex::unknown,
           totalShares = dvex::unknown, roe = dvex::unknown, CirculateEquityA = dvex::unknown, CirculateEquityB = dvex::unknown,
           totalAssets = dvex::unknown, cashPerShare = dvex::unknown, inventories = dvex::unknown, receivables = dvex::unknown,
           currentAssets = dvex::unknown, fixedAssets = dvex::unknown, totalLiabilities = dvex::unknown,
           currentLiabilities = dvex::unknown, longTermLiabilities = dvex::unknown,
           debtRatio = dvex::unknown, equity = dvex::unknown, capitalReserve = dvex::unknown,
           netMargin = dvex::unknown, profitGrowth = dvex::unknown, incomeGrowth = dvex::unknown,
           grossMargin = dvex::unknown, operatingMargin = dvex::unknown;

    double MainIncome() const { return extra ? extra->primeOperationIncome : dvex::unknown; }
    double jlr() const { return netMargin; }
    void   supplement (std::shared_ptr<dvex::FinSupplement> record) { extra = std::move (record); }
    std::shared_ptr<dvex::FinSupplement> supplement() const { return extra; }

private:
    std::shared_ptr<dvex::FinSupplement> extra;
};
}
