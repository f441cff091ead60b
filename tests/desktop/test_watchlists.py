"""A user's watch lists from his side: naming a group in its tab, adding without a connection, and a program that is killed."""
import json
import os
import signal
import subprocess
import time
import unittest.mock

from desktop import Desktop
from program_case import ProgramCase

USER_ID, ADD, EXPORT = "10016", "添加股票", "自选股导出"
NEW_GROUP, ADD_STOCK = (266, 103), (800, 103)            # on 自选股 at 1280 pixels, with the sample user's groups
NEXT_GROUP = (341, 103)                                  # once one was made
PLUS = "FFFFFF"
FILE_DIALOG = """#!/bin/sh
# In place of the desktop's file dialog, which opens in no locale that lacks Chinese.
[ "$(locale charmap 2>&1)" = UTF-8 ] || exit 1
until xprop -name files -f _NET_WM_PID 32c -set _NET_WM_PID $$; do sleep 0.1; done &
exec xev -name files -geometry 700x500+20+200 > /dev/null
"""


class WatchLists(ProgramCase):
    width, height = 1280, 800

    def tearDown(self):
        self.desktop.stop_program()
        super().tearDown()

    def enter(self):
        self.desktop.type(self.account("demo16")["password"])
        self.desktop.key("Return")
        self.expect_home()
        self.desktop.key("F6")

    def groups(self):
        """What the server keeps."""
        file = self.desktop.run_folder / "market/accounts/watchlists.json"
        if not file.exists():
            return {}
        return {group["name"]: group["codes"].split(",") for group in json.loads(file.read_text())[USER_ID]}

    def unsent(self, name):
        """The codes of a group as the program keeps them while the server lacks a change of any group."""
        for file in self.desktop.run_folder.glob("UserCustom/**/customArchive.json"):
            for group in json.loads(file.read_text()).get("MyStockChanges", {}).get("groups", []):
                if group["name"] == name:
                    return group["codes"]
        return None

    def test_nothing_is_lost(self):
        self.open_program()
        self.desktop.type("demo16")
        self.desktop.key("Tab")
        self.enter()
        self.expect(lambda: len(self.groups()) == 3, "the sample groups")
        self.expect(lambda: self.desktop.colour(*NEW_GROUP) == PLUS, "the tab for a new group")
        self.desktop.click(*NEW_GROUP)
        self.expect(lambda: self.desktop.colour(*NEXT_GROUP) == PLUS, "a tab whose name can be typed")
        self.desktop.click(*NEXT_GROUP)
        self.desktop.type("abcdef")                      # at once: the letters belong to the second tab
        self.desktop.key("Return")
        self.expect(lambda: "abcd" in self.groups(), "four characters of the typed name")

        self.desktop.ctl("drop")
        self.desktop.click(*ADD_STOCK)
        self.expect_keys(ADD)
        self.desktop.type("000002")
        self.desktop.key("Return")
        self.expect(lambda: self.unsent("abcd") == "SZ000002", "kept for later")
        self.assertNotIn("SZ000002", self.groups()["abcd"])
        self.desktop.stop_program(force=True)

        self.open_program(keep=True)
        self.enter()
        self.expect(lambda: self.groups()["abcd"] == ["SZ000002"], "added without a connection, before the program was killed")

    def test_keys_behind_a_typed_code_mean_its_security(self):
        self.open_program()
        self.desktop.type("demo16")
        self.desktop.key("Tab")
        self.enter()
        self.expect(lambda: len(self.groups()) == 3, "the sample groups")
        self.desktop.type("600036")
        self.desktop.key("Return")
        self.expect(lambda: self.registered("IMinStock") == ["SH600036"], "its page")
        self.program.send_signal(signal.SIGSTOP)         # as on a busy machine: all keys wait at once
        for code in ("000002", "300750"):
            self.desktop.type(code)
            self.desktop.key("Return")
        self.desktop.key("Insert")
        time.sleep(0.3)
        self.program.send_signal(signal.SIGCONT)
        self.expect(lambda: any("SZ300750" in codes for codes in self.groups().values()), "the last typed one in the watch list")

    def test_return_leads_through_the_export_of_a_list(self):
        self.open_program()
        self.desktop.type("demo16")
        self.desktop.key("Tab")
        self.enter()
        self.expect(lambda: self.desktop.colour(*NEW_GROUP) == PLUS, "the list")
        time.sleep(1)                                    # its rows
        self.desktop.click(300, 152, button=3)
        self.choose(375, 278)                            # 导出股票数据
        self.expect_keys(EXPORT)
        file = self.desktop.folder / "£.csv"
        for name in (file.with_name("other"), file):
            self.desktop.key("ctrl+a")
            self.desktop.type(name)
            left, top, *_ = self.desktop.window(EXPORT)
            self.desktop.click(left + 200, top + 230)    # the file's type,
            self.choose(left + 200, top + 260)           # which stays as it was
            self.expect_keys(EXPORT)
            self.desktop.key("Return")
            self.expect_keys("提示")
            self.desktop.key("Return")                   # to create it
            self.expect_keys(EXPORT)
            if name != file:
                self.desktop.click_in(EXPORT, 235, 426)  # 上一步
        for y in (340, 120):                             # the columns' scroll bar: down, and up again
            self.desktop.click_in(EXPORT, 375, y)
        self.desktop.click_in(EXPORT, 51, 165)           # 最新
        self.desktop.key("Return")
        self.expect(file.exists, "the file with the typed name")
        self.assertEqual(file.read_text(encoding="gbk").splitlines()[0], "代码,名称,最新,")
        self.desktop.key("Return")
        self.expect_gone(EXPORT)

    def test_a_notice_stays_above_an_open_file_dialog(self):
        program = self.desktop.folder / "zenity"
        program.write_text(FILE_DIALOG)
        program.chmod(0o755)
        changes = {"PATH": f"{program.parent}:{os.environ['PATH']}", "KDE_FULL_SESSION": "", "LC_ALL": "not_installed"}
        with unittest.mock.patch.object(self.desktop, "environment", lambda: {**Desktop.environment(self.desktop), **changes}):
            self.open_program()
        self.desktop.type("demo16")
        self.desktop.key("Tab")
        self.enter()
        self.expect(lambda: self.desktop.colour(*NEW_GROUP) == PLUS, "the tab for a new group")
        self.desktop.click(*ADD_STOCK)
        self.expect_keys(ADD)
        self.desktop.click_in(ADD, 332, 66)              # 导入, 上传
        time.sleep(0.3)
        self.desktop.click_in(ADD, 199, 325)
        self.expect_window("files")
        owner = ["xprop", "-name", "files", "WM_TRANSIENT_FOR"]
        self.expect(lambda: b"window id" in subprocess.run(owner, env=self.desktop.environment(), capture_output=True).stdout,
                    "it belongs to no window")
        self.expect(lambda: abs(self.desktop.window("files")[0] + 350 - self.width // 2) < 40, "it stays in the corner")
        files = self.desktop.window("files")
        self.desktop.ctl("elsewhere", "login")
        x, y, *_ = self.expect_keys("提醒")
        title = self.desktop.colour(x + 200, y + 10)
        self.desktop.click(files[0] + 20, files[1] + 480)
        time.sleep(1)
        self.assertEqual(self.desktop.colour(x + 200, y + 10), title, "the notice is covered")


if __name__ == "__main__":
    unittest.main()
