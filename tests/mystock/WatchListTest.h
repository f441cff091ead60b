// The library with its simulated server, and a manager for one of the sample users.
#pragma once

#include <gtest/gtest.h>

#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "mystock/MyStockManager.h"
#include "tests/dvex/library_support.h"
#include "tests/support/MessageLoop.h"

class WatchListTest : public testing::Test
{
protected:
    void SetUp() override
    {
        for (const auto* folder : { "market", "UserCustom" })
            juce::File::getCurrentWorkingDirectory().getChildFile (folder).deleteRecursively();
        startLibrary();
        changeToVisitor();
        manager().reload();
    }
    void TearDown() override
    {
        changeToVisitor();
        dvx_fini();
    }

    static void startLibrary() { library_test::startMarket(); }

    static void restart()                                // of the program, with the same user
    {
        dvx_fini();
        startLibrary();
        CustomMgr::getInstance()->load();
        manager().reload();
    }

    static CMyStockMgr& manager() { return *CMyStockMgr::getInstance(); }

    static void signIn (const juce::String& userName, const juce::String& userId, int level = 16)
    {
        UserRecord user;
        user.userName = userName;
        user.userId = userId;
        user.token = "t";
        user.loginType = LoginType::password;
        user.level = level;
        changeUser (user);
        library_test::Received<bool> connected;
        WaitForConnected (userId.toStdString(), [connected] (bool state) { connected.add (state); }, 20, 1, false);
        connected.waitFor (1);
    }

    // What the server keeps: "自选股=SH600000,SZ000001;新建组2="
    static juce::String onServer (const std::string& userId)
    {
        const auto answer = library_test::answerOf ([&] (auto callback) { zxg::get (userId, callback); });
        const auto groups = juce::JSON::parse (library_test::parsed (answer.text)["data"].toString());
        juce::StringArray texts;
        if (auto* object = groups.getDynamicObject())
            for (const auto& [name, codes] : object->getProperties())
                texts.add (name.toString() + "=" + codes.toString());
        return texts.joinIntoString (";");
    }

    static juce::String here()
    {
        juce::StringArray texts;
        for (const auto& group : manager().getGroups())
            texts.add (group.name.text + "=" + group.codes.joinIntoString (","));
        return texts.joinIntoString (";");
    }

    static const inline GroupName own { "自选股"_s };
};
