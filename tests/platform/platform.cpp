#include <csignal>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include <gtest/gtest.h>

#include "platform/crash_record/CrashRecord.h"
#include "platform/helper_process/HelperChannel.h"
#include "platform/paths/Paths.h"
#include "platform/single_instance/SingleInstance.h"
#include "tests/support/MessageLoop.h"

TEST (Paths, namesFromOutsideStayOneName)
{
    const std::pair<const char*, const char*> cases[] { { "demo16", "demo16" }, { "../x", ".._x" }, { "a\\b/c\n", "a_b_c_" },
                                                        { "..", "" }, { ".", "" }, { "", "" } };
    for (const auto& [text, name] : cases)
        EXPECT_EQ (platform::toFileName (text), juce::String (name)) << text;
    EXPECT_EQ (platform::toFileName ("张三"_s), "张三"_s);

    const auto folder = juce::File::getCurrentWorkingDirectory();
    EXPECT_EQ (platform::fileInRunFolder ("\\res\\white"), folder.getChildFile ("res/white"));
}

TEST (SingleInstance, findsAndEndsCopiesByTheirFile)
{
    // A copy under its own path, so that no other "sleep" of this machine is touched.
    const auto program = juce::File::getCurrentWorkingDirectory().getChildFile ("sleeper");
    ASSERT_TRUE (juce::File ("/bin/sleep").getLinkedTarget().copyFileTo (program));
    program.setExecutePermission (true);

    const auto process = fork();
    if (process == 0)
    {
        signal (SIGTERM, SIG_IGN);                       // a copy that does not listen is ended all the same
        execl (program.getFullPathName().toRawUTF8(), "sleeper", "60", nullptr);
        _exit (1);
    }

    ASSERT_TRUE (waitUntil ([&] { return ! platform::findOtherProcessesOf (program).empty(); }));
    EXPECT_EQ (platform::findOtherProcessesOf (program), std::vector<int> { process });
    EXPECT_TRUE (platform::endProcesses ({ process }, 100));
    int status = 0;
    waitpid (process, &status, 0);
    EXPECT_EQ (WTERMSIG (status), SIGKILL);
    EXPECT_TRUE (platform::findOtherProcessesOf (program).empty());
}

TEST (SingleInstance, knowsCopiesByTheLockOfTheirFolder)
{
    const int folder = open (platform::runFolder().getFullPathName().toRawUTF8(), O_RDONLY | O_CLOEXEC);
    ASSERT_EQ (flock (folder, LOCK_EX | LOCK_NB), 0);    // all that can be seen of another user's copy
    EXPECT_TRUE (platform::isAnotherInstanceRunning());
    EXPECT_FALSE (platform::terminateOtherInstances());

    // A copy that was killed counts as ended with its first thread, and keeps the lock until its last one has gone.
    const auto killed = fork();
    if (killed == 0)
    {
        std::thread ([]
        {
            juce::Thread::sleep (200);
            _exit (0);
        }).detach();
        syscall (SYS_exit, 0);                           // this thread alone
    }
    close (folder);                                      // only the other process has the lock now
    ASSERT_TRUE (waitUntil ([] { return platform::findOtherProcessesOf (platform::thisProgram()).empty(); }));
    EXPECT_FALSE (platform::isAnotherInstanceRunning());
    waitpid (killed, nullptr, 0);
}

TEST (SingleInstance, bringsQuitRequestsToTheMessageThread)
{
    int asked = 0;
    platform::QuitRequests requests ([&] { ++asked; });
    raise (SIGTERM);
    EXPECT_TRUE (waitUntil ([&] { return asked == 1; }));
}

TEST (HelperProcess, leavesNoZombieWhenItEndsBeforeItsOwner)
{
    const auto idFile = juce::File::getCurrentWorkingDirectory().getChildFile ("helper_id");
    idFile.deleteFile();                                 // of a former run
    const auto helper = platform::HelperProcess::start ("/bin/sh", { "-c", "echo $$ > helper_id" });
    ASSERT_NE (helper, nullptr);
    ASSERT_TRUE (waitUntil ([&] { return idFile.loadFileAsString().endsWith ("\n"); }));
    const int process = idFile.loadFileAsString().getIntValue();
    EXPECT_TRUE (waitUntil ([&] { return kill (process, 0) != 0; }));
}

TEST (CrashRecord, isWrittenAndTheCrashStaysOne)
{
    const auto folder = juce::File::getCurrentWorkingDirectory().getChildFile ("dump");
    folder.createDirectory();
    for (int i = 0; i < 15; ++i)
        folder.getChildFile ("dump_1-" + juce::String (i) + ".dmp").create();

    const auto process = fork();
    if (process == 0)
    {
        platform::installCrashRecord (166, "1.6.6.166, commit 5f6a");
        raise (SIGSEGV);
        _exit (0);
    }
    int status = 0;
    waitpid (process, &status, 0);
    ASSERT_TRUE (WIFSIGNALED (status));
    EXPECT_EQ (WTERMSIG (status), SIGSEGV);

    EXPECT_EQ (folder.getNumberOfChildFiles (juce::File::findFiles, "dump_1-*.dmp"), 10);
    const auto records = folder.findChildFiles (juce::File::findFiles, false, "dump_166-*.dmp");
    ASSERT_EQ (records.size(), 1);
    EXPECT_TRUE (records[0].getFileName().contains (juce::Time::getCurrentTime().formatted ("-%Y%m%d-")));
    const auto lines = juce::StringArray::fromLines (records[0].loadFileAsString());
    EXPECT_TRUE (lines[0].startsWith ("signal 11"));
    EXPECT_EQ (lines[1], "version 1.6.6.166, commit 5f6a");
}
