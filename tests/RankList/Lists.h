// The library with a market of its own, and lists whose commands to the main content are recorded.
#pragma once

#include "QZ_Common/TradeCalendar.h"
#include "RankList/QuotationView.h"
#include "tests/dvex/library_support.h"
#include "tests/shell/framework/Probe.h"
#include "widgets/LookAndFeelManager.h"

class ListTest : public testing::Test
{
protected:
    static void SetUpTestSuite()
    {
        CLookAndFeelMgr::getInstance();
        juce::File (DATA_FOLDER).getChildFile ("system").copyDirectoryTo (juce::File::getCurrentWorkingDirectory().getChildFile ("system"));
        library_test::startMarket();
    }
    static void TearDownTestSuite()
    {
        TradeCalendar_Mgr::deleteInstance();
        dvx_fini();
    }

    // As a page would hold it. 30 rows fit.
    template <typename Panel> std::unique_ptr<Panel> makePanel (const juce::String& settings = {})
    {
        auto panel = std::make_unique<Panel> (PanelContext { .componentName = "List", .pageTitle = "Page" });
        panel->setVisible (true);
        panel->setSize (1280, 26 + 30 * 26 + 3);
        if (settings.isNotEmpty())
            panel->applyLayoutParams (juce::JSON::parse (settings));
        return panel;
    }

    // Quotes that the library keeps sending.
    static int countQuotes() { return library_test::countRegistrations ("IFullQuoteStock"); }
    static int countOrders() { return library_test::countRegistrations ("IBlockSort"); }

    static juce::String textAt (CQuotationViewBase& view, int row, const juce::String& columnKey)
    {
        const auto* content = view.getTable().getRow (row);
        for (const auto& column : view.getTable().getView().getColumnLayout().getAll())
            if (const size_t index = static_cast<size_t> (column.id - 1);
                column.record.key == columnKey && content != nullptr && index < content->cells.size())
                return content->cells[index] != nullptr ? content->cells[index]->text : juce::String();
        return {};
    }

    static juce::String codeAt (CQuotationViewBase& view, int row)
    {
        const auto* content = view.getTable().getRow (row);
        return content != nullptr ? content->code : juce::String();
    }

    // What can be read in place of rows.
    static juce::String noticeIn (const juce::Component& view)
    {
        for (const auto* child : view.getChildren())
        {
            const auto* notice = dynamic_cast<const emptyData_Component*> (child);
            const auto text = notice == nullptr                                ? noticeIn (*child)
                            : notice->isVisible() && notice->getHeight() > 100 ? notice->text
                                                                               : juce::String();
            if (text.isNotEmpty())
                return text;
        }
        return {};
    }

    juce::StringArray announced() const                  // codes of the commands stockChosen
    {
        juce::StringArray codes;
        for (const auto& command : mainContent.commands)
            if (command.getNumber() == 200)
                codes.add (command.getText ("Code"));
        return codes;
    }

    Probe mainContent { PanelContext { .componentName = "MAINCOMPONENT" } };
};
