// The desktop's file dialog. A script in its place notes what it was asked, and answers.
#include <gtest/gtest.h>

#include "platform/file_dialog/FileDialog.h"
#include "tests/support/MessageLoop.h"

TEST (FileDialog, AsksTheDesktopFromTheFolderOfTheProgram)
{
    const auto here = juce::File::getCurrentWorkingDirectory(), programs = here.getChildFile ("programs"),
               noted = here.getChildFile ("noted"), chosen = here.getChildFile ("a b.txt");
    programs.createDirectory();
    const auto replaceProgram = [&] (const char* name, const juce::String& lastLine)
    {
        programs.getChildFile (name).replaceWithText ("#!/bin/sh\nprintf '%s\\n' \"$@\" > noted\n" + lastLine + "\n", false, false, "\n");
        programs.getChildFile (name).setExecutePermission (true);
    };
    const auto path = juce::SystemStats::getEnvironmentVariable ("PATH", {});
    setenv ("PATH", (programs.getFullPathName() + ":" + path).toRawUTF8(), 1);

    juce::Component opener;
    opener.addToDesktop (0);
    const juce::String window (reinterpret_cast<juce::pointer_sized_int> (opener.getWindowHandle())), folder = here.getFullPathName();
    const std::vector<platform::FileKind> kinds { { "图片"_s, "*.png;*.jpg" }, { "文件"_s, "*.txt" } };
    const struct { const char* program; platform::FileQuestion question; juce::String asked; } cases[]
    {
        { "zenity", { "打开"_s, here, kinds },
          "--file-selection\n--title=打开\n--filename="_s + folder + "/\n"
          "--file-filter=图片 (*.png *.jpg) | *.png *.jpg *.PNG *.JPG\n--file-filter=文件 (*.txt) | *.txt *.TXT"_s },
        { "zenity", { "保存"_s, chosen, {}, true },
          "--file-selection\n--title=保存\n--filename="_s + folder + "/a b.txt\n--save\n--confirm-overwrite" },
        { "kdialog", { "打开"_s, here, kinds },
          "--title\n打开\n--attach\n"_s + window + "\n--getopenfilename\n" + folder + "/\n图片 (*.png *.jpg)\n文件 (*.txt)"_s },
        { "kdialog", { "保存"_s, chosen, {}, true },
          "--title\n保存\n--attach\n"_s + window + "\n--getsavefilename\n" + folder + "/a b.txt" },
    };
    for (const auto& [program, question, asked] : cases)
    {
        setenv ("KDE_FULL_SESSION", juce::String (program) == "kdialog" ? "true" : "", 1);
        replaceProgram (program, "echo '" + chosen.getFullPathName() + "'");
        juce::File answer;
        const platform::FileDialog dialog (opener, question, [&] (const juce::File& file) { answer = file; });
        EXPECT_TRUE (waitUntil ([&] { return answer == chosen; })) << program;
        EXPECT_EQ (noted.loadFileAsString().trimEnd(), asked);
    }

    // The desktop's dialog ends when nobody waits for its answer any more.
    replaceProgram ("kdialog", "echo $$ > process; exec sleep 60");
    auto dialog = std::make_unique<platform::FileDialog> (opener, cases[2].question, [] (const juce::File&) { FAIL(); });
    const auto process = here.getChildFile ("process");
    ASSERT_TRUE (waitUntil ([&] { return process.loadFileAsString().isNotEmpty(); }));
    dialog = nullptr;
    EXPECT_FALSE (juce::File ("/proc/" + process.loadFileAsString().trim()).exists());

    // Where there is neither program, the toolkit has one, and what is typed is the name.
    programs.deleteRecursively();
    setenv ("PATH", programs.getFullPathName().toRawUTF8(), 1);
    chosen.create();
    juce::File answer;
    dialog = std::make_unique<platform::FileDialog> (opener, cases[0].question, [&] (const juce::File& file) { answer = file; });
    const auto findName = []
    {
        return dynamic_cast<juce::TextEditor*> (juce::KeyboardFocusTraverser()
                                                    .getDefaultComponent (juce::Component::getCurrentlyModalComponent()));
    };
    ASSERT_NE (findName(), nullptr);
    findName()->keyPressed (juce::KeyPress (juce::KeyPress::escapeKey));
    EXPECT_TRUE (waitUntil ([] { return juce::Component::getCurrentlyModalComponent() == nullptr; }));
    dialog = std::make_unique<platform::FileDialog> (opener, cases[0].question, [&] (const juce::File& file) { answer = file; });
    auto* const name = findName();
    ASSERT_NE (name, nullptr);
    name->setText (chosen.getFileName());
    name->keyPressed (juce::KeyPress (juce::KeyPress::returnKey));
    EXPECT_TRUE (waitUntil ([&] { return answer == chosen; }));

    unsetenv ("KDE_FULL_SESSION");
    setenv ("PATH", path.toRawUTF8(), 1);
}
