#include "selection/pools/PoolPage.h"

#include "QZ_Common/Json.h"
#include "constants/Literals.h"
#include "constants/Tables.h"
#include "selection/pools/Introduction.h"
#include "web/WebWindows.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
using Conditions = PoolStyle::Conditions;
using Past = sharePools::StrategyPool;

constexpr PoolStyle styles[] =                           // the last four: strategy, has dates, names authors, past results
{
    { Pool::marginTrading, "融资策略", ListKind::marginTrading },
    { Pool::northbound, "北向优选", ListKind::northbound },
    { Pool::publicFunds, "公募持仓榜", ListKind::holdings },
    { Pool::privateFunds, "私募持仓榜", ListKind::holdings },
    { Pool::qfii, "QFII持仓榜", ListKind::holdings },
    { Pool::insurers, "保险持仓榜", ListKind::holdings },
    { Pool::socialSecurity, "社保养老持仓榜", ListKind::holdings },
    { Pool::choice, "精选", ListKind::choice, Conditions::none, "精选股池", false, true, Past::choice },
    { Pool::funds, "资金面", ListKind::funds, Conditions::signalAndFunds, "资金面", false, true },
    { Pool::technical, "技术面", ListKind::technical, Conditions::signalAndTechnique, "技术面", false, true },
    { Pool::research, "研报", ListKind::research, Conditions::signalAndOverlay, "", true, true, Past::research },
    { Pool::whiteHorse, "白马", ListKind::whiteHorse, Conditions::signalAndOverlay, "", false, false, Past::whiteHorse },
    { Pool::forecast, "预期", ListKind::forecast, Conditions::signalAndOverlay, "", false, false, Past::forecast },
    { Pool::basic, "基础池", ListKind::basic, Conditions::signalAndOverlay, "", false, false, Past::basic },
    { Pool::combined, "综合", ListKind::combined, Conditions::signalAndOverlay, "", false, false, Past::combined },
};

// Columns that show a member of the pool's record as it is.
constexpr std::pair<const char*, const char*> columnMembers[] =
{
    { "NetMarginTradingSellAmt", "netMarginTradingSellAmt" }, { "MarginTradingSellAmtRatio", "marginTradingSellAmtRatio" },
    { "NetMarginTradingSellAmt5", "netMarginTradingSellAmt5" }, { "NetMarginTradingSellAmt10", "netMarginTradingSellAmt10" },
    { "NetMarginTradingSellAmt20", "netMarginTradingSellAmt20" }, { "NetMarginTradingSellAmt30", "netMarginTradingSellAmt30" },
    { "HoldingAll", "endHeldNum" }, { "ZhanLiuTongBi%", "heldRatio" }, { "ZengJianGuShu", "inorderNum" },
    { "YuQiYingShou", "erevenue" }, { "YuQiJingLi", "enet" }, { "YuQiMeiGuShouYi", "eps" }, { "YuQiShiYingLv", "epe" },
    { "TouZiPingJi", "compreRatingCn" }, { "YanBaoBiaoTi", "research_title" },
};

constexpr int historyWidth = 160;

juce::StringArray getTags (int flags)
{
    enum Flag { research = 1, basic = 2, whiteHorse = 4, forecast = 8, best = research | whiteHorse | forecast };
    if ((flags & best) == best)
        return { "优选"_s };
    juce::StringArray tags;
    if ((flags & research) != 0)
        tags.add ("研报"_s);
    if ((flags & whiteHorse) != 0)
        tags.add ("白马"_s);
    if ((flags & forecast) != 0)
        tags.add ("预期"_s);
    if (flags == basic)
        tags.add ("基础"_s);
    return tags;
}

std::string getCode (const juce::var& paper) { return readText (paper, "market_code").toStdString(); }
Day getPaperDay (const juce::var& record) { return toDay (readInt64 (record, "research_create_timestamp") / 1000); }
}

const PoolStyle& findPoolStyle (Pool pool) { return *findRow (styles, &PoolStyle::pool, pool); }

//======================================================================================================================
PoolPage::PoolPage (const PanelContext& context, const PoolStyle& itsStyle) : BaseComponent (context), style (itsStyle)
{
    if (const juce::String strategy (style.strategy); strategy.isNotEmpty())
    {
        introduction = std::make_unique<CTeacherChoiceIntroduce> (style.strategy);
        addAndMakeVisible (*introduction);
    }
    if (style.conditions != Conditions::none)
        createConditions();

    listPanel.show ({ .componentName = getComponentName() + "List", .groupName = style.title }, {}, [this] (const PanelContext& inner)
    {
        return std::make_unique<CExtendSelectStockResult> (inner, style.listKind);
    });
    list = static_cast<CExtendSelectStockResult*> (listPanel.get());
    offerPastResults();
    auto& view = list->getView();
    view.getModel().valueProvider = [this] (const std::string& code, const std::string& key, quote_data::stUserDefineItem& item)
    {
        return provideValue (code, key, item);
    };
    view.codeColourHook = [this] (const juce::String& code, juce::Colour& colour)
    {
        const bool isBoughtByFunds = readInt (findRecord (code.toStdString()), "zjjmQc") > 0;
        if (isBoughtByFunds)
            colour = juce::Colour (0xffff802b);
    };
    view.doubleClickHook = [this] (const juce::String& code, const juce::String& key)
    {
        if (key != "YanBaoBiaoTi")
            return false;
        if (const auto address = readText (findRecord (code.toStdString()), "research_pdf_pc"); address.isNotEmpty())
            WebDialog::getInstance()->showUrl (address);
        return true;
    };
}

PoolPage::~PoolPage() = default;

void PoolPage::offerPastResults()
{
    if (style.listKind == ListKind::marginTrading)
    {
        history = std::make_unique<CHvButton> ("历史表现"_s);
        history->styleAsAction();
        history->setFont (makeYaHeiFont (20.0f));
        history->onClick = [] { openPastResults ({ .kind = ListKind::marginTrading }, "历史表现"_s); };
        addAndMakeVisible (*history);
    }
    else if (style.listKind == ListKind::northbound)
        list->offerPastResults ([] { return PastResultsSource { .kind = ListKind::northbound }; });
    else if (style.pastResults)
        list->offerPastResults ([this]
        {
            return PastResultsSource { .fundType = *style.pastResults,
                                       .pools = conditions != nullptr ? conditions->getCommittedChoices().overlays
                                                                      : juce::StringArray() };
        });
}

void PoolPage::createConditions()
{
    if (style.hasDates)
    {
        auto withDate = std::make_unique<CTargetSelectStockCondition>();
        dated = withDate.get();
        dated->onDateChanged = [this] { showItems (true); };
        conditions = std::move (withDate);
    }
    else
        conditions = std::make_unique<CSelectStockCondition>();

    if (style.conditions == Conditions::signalAndTechnique)
        conditions->setToggleCellWidth (185);
    conditions->createConditionRow (true);
    if (style.conditions == Conditions::signalAndOverlay)
    {
        conditions->createOverlayRow (true);
        conditions->setOverlayPerLine();
    }
    else if (style.conditions == Conditions::signalAndFunds)
        conditions->createOverlayRow (true, { { "快速增持"_s }, { "火速增持"_s }, { "极速增持"_s } });
    else if (style.conditions == Conditions::signalAndTechnique)
        conditions->createOverlayRow (false, { { "顺藤摸瓜"_s }, { "空中加油"_s } });
    if (style.listKind != ListKind::marginTrading)
        conditions->setRestoreText ("清空已选"_s);
    conditions->onConfirm = [this] { request(); };
    conditions->onRestoreDefault = [this] { clearConditions(); };
    addAndMakeVisible (*conditions);
}

//======================================================================================================================
void PoolPage::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);

    auto pool = style.pool;
    const auto* named = findRow (styles, &PoolStyle::title, settings["realName"].toString());
    if (named != nullptr && named->listKind == ListKind::holdings && style.listKind == ListKind::holdings)
    {
        holdings = named->title;
        pool = named->pool;
    }

    data = std::make_unique<PoolData> (pool);
    dataCallbacks.clear();
    dataCallbacks.push_back (data->changed.keep ([this] { showItems(); }));
    dataCallbacks.push_back (data->failed.keep ([this] { list->showFailure(); }));
    dataCallbacks.push_back (data->updateTimeChanged.keep ([this] { list->setUpdateTime (data->getUpdateTime()); }));
    restoreState();
    request();
}

void PoolPage::restoreState()
{
    const auto state = getStateToRestore();
    if (! state.isObject() || readText (state, "name") != holdings)
        return;
    list->getView().restoreListState (state["List"]);
    if (conditions == nullptr)
        return;
    SelectStockChoices choices;
    if (const auto signal = readText (state, "formula"); signal.isNotEmpty())
        choices.signals.add (signal);
    choices.overlays = readTexts (state["overlay"]);
    conditions->setChoices (choices, true);
    if (dated != nullptr)
        dated->setDate (toDay (readText (state, "reportDate")));
}

juce::var PoolPage::getPageState() const
{
    juce::NamedValueSet state { { "List", list->getView().getListState() } };
    if (conditions != nullptr)
    {
        state.set ("formula", conditions->getCommittedCondition());
        state.set ("overlay", conditions->getCommittedChoices().overlays);
    }
    if (holdings.isNotEmpty())
        state.set ("name", holdings);
    if (dated != nullptr)
        state.set ("reportDate", toText (dated->getDate()));
    return makeObject (state);
}

void PoolPage::reloadData()
{
    BaseComponent::reloadData();
    if (data != nullptr)
        data->reload();
}

void PoolPage::showWarmPrompt (std::function<void()> onClick)
{
    list->showWarmPrompt (style.namesAuthors ? showTeacherInfoDialog : std::move (onClick));
}

//======================================================================================================================
void PoolPage::request()
{
    const auto choices = conditions != nullptr ? conditions->getChoices() : SelectStockChoices();
    list->refreshList();
    data->request ({ .signal = choices.signals[0], .conditions = choices.overlays });
}

void PoolPage::clearConditions()
{
    const bool isDated = dated != nullptr && ! dated->getDate().is_not_a_date();
    const SafePointer self (this);
    if ((conditions->getChoices() == SelectStockChoices() && ! isDated) || ! confirmClearing() || self == nullptr)
        return;
    conditions->setChoices ({}, true);
    if (dated != nullptr)
        dated->setDate ({});
    request();
}

Day PoolPage::getDate() const { return dated != nullptr ? dated->getDate() : Day(); }

// A share has its newest record, or that of the chosen day.
juce::var PoolPage::findRecord (const std::string& code) const
{
    if (data == nullptr)
        return {};
    const auto day = getDate();
    if (day.is_not_a_date())
        return data->getItem (code);
    for (const auto& item : data->getItems())
        if (getCode (item) == code && getPaperDay (item) == day)
            return item;
    return {};
}

void PoolPage::showItems (bool fromTop)
{
    auto codes = data->getCodes();
    if (dated != nullptr)
    {
        std::set<Day> days;
        for (const auto& item : data->getItems())
            days.insert (getPaperDay (item));
        dated->setAllowedDays (days);
        if (! getDate().is_not_a_date())
            std::erase_if (codes, [this] (const std::string& code) { return findRecord (code).isVoid(); });
    }
    list->showStocks (codes, fromTop);
    list->setUpdateTime (data->getUpdateTime());
}

bool PoolPage::provideValue (const std::string& code, const std::string& columnKey, quote_data::stUserDefineItem& item) const
{
    const auto record = findRecord (code);
    if (record.isVoid())
        return false;
    item.tag = 0;
    if (columnKey == "LeiXing")
        for (const auto& tag : getTags (readInt (record, "flag")))
            item.texts.push_back (tag);
    else if (columnKey == "YanBaoRiQi")
    {
        item.texts.push_back (toText (getPaperDay (record)));
        item.rank = readDouble (record, "research_create_timestamp");            // so that the newest comes first also within a day
    }
    else
        for (const auto& [column, member] : columnMembers)
            if (columnKey == column)
                item.texts.push_back (readText (record, member));
    return ! item.texts.empty();
}

//======================================================================================================================
void PoolPage::resized()
{
    auto area = getLocalBounds();
    if (introduction != nullptr)
    {
        introduction->setBounds (area.removeFromTop (CTeacherChoiceIntroduce::height));
        area.removeFromTop (1);
    }
    if (conditions != nullptr)
    {
        if (history != nullptr)
            history->setBounds (area.getRight() - historyWidth + 20, area.getY() + 18, 100, 28);
        area.removeFromTop (conditions->setBoundsForWidth (area.getX(), area.getY(), area.getWidth() - (history != nullptr ? historyWidth : 0)));
        area.removeFromTop (1);
    }
    listPanel.setBounds (area);
}

void PoolPage::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::pageGaps));
    if (history != nullptr)
    {
        g.setColour (findColour (skin::window::background));
        g.fillRect (conditions->getBounds().withX (conditions->getRight()).withWidth (historyWidth));
    }
}
