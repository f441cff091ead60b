"""A user's watch lists from his side: naming a group in its tab, adding without a connection, and a program that is killed."""
import json
import os
import tempfile
import time
import unittest

from desktop import Desktop, TOP

USER_ID, MAIN, ADD = "10016", "塔恩维克（v1.6.6）", "添加股票"
NEW_GROUP, ADD_STOCK = (266, 103), (800, 103)            # on 自选股 at 1280 pixels, with the sample user's groups


class WatchLists(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory(prefix="tarnwick-watchlists")
        self.addCleanup(folder.cleanup)
        self.desktop = Desktop(folder.name)
        self.addCleanup(self.desktop.stop)
        self.desktop.start(program=os.environ.get("TARNWICK_FOLDER", TOP / "build/Tarnwick"), size="1280x800")
        self.expect(lambda: "塔恩维克" in self.desktop.windows(), "no login window")
        self.password = next(account["password"] for account in self.desktop.ctl("accounts") if account["username"] == "demo16")
        self.desktop.type("demo16")
        self.desktop.key("Tab")
        self.enter()

    def enter(self):
        self.desktop.type(self.password)
        self.desktop.key("Return")
        self.expect(lambda: MAIN in self.desktop.windows(), "no main window")
        time.sleep(1)
        self.desktop.key("F6")
        time.sleep(1)

    def expect(self, condition, message):
        self.assertTrue(self.desktop.wait_for(condition), message)

    def groups(self):
        """What the server keeps."""
        file = self.desktop.run_folder / "market/accounts/watchlists.json"
        if not file.exists():
            return {}
        return {group["name"]: group["codes"].split(",") for group in json.loads(file.read_text())[USER_ID]}

    def test_nothing_is_lost(self):
        self.expect(lambda: len(self.groups()) == 3, "the sample groups")
        self.desktop.click(*NEW_GROUP)
        self.desktop.type("abcdef")                      # at once: the letters belong to the tab
        self.desktop.key("Return")
        self.expect(lambda: "abcd" in self.groups(), "four characters of the typed name")

        self.desktop.ctl("drop")
        self.desktop.click(*ADD_STOCK)
        self.expect(lambda: ADD in self.desktop.windows(), "the add dialog")
        self.desktop.type("000002")
        self.desktop.key("Return")
        time.sleep(0.5)
        self.assertNotIn("SZ000002", self.groups()["abcd"])
        self.desktop.stop_program(force=True)

        self.desktop.start(keep=True)
        self.expect(lambda: "塔恩维克" in self.desktop.windows(), "no login window")
        time.sleep(1)
        self.enter()
        self.expect(lambda: self.groups()["abcd"] == ["SZ000002"], "added without a connection, before the program was killed")


if __name__ == "__main__":
    unittest.main()
