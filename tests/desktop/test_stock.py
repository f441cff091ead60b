"""The page of one security: all its panels show the same one, and what is out of sight costs nothing."""
import os
import tempfile
import time
import unittest

from desktop import Desktop, TOP

WIDTH, HEIGHT = 1600, 900
FOLD_COLUMN, UNFOLD_COLUMN = (1225, 472), (1594, 472)
CHART, TRADES = "IMinStock", "ITick"


class StockPage(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.folder = tempfile.TemporaryDirectory(prefix="tarnwick-stock-")
        cls.addClassCleanup(cls.folder.cleanup)
        cls.desktop = Desktop(cls.folder.name)
        cls.addClassCleanup(cls.desktop.stop)
        cls.desktop.start(program=os.environ.get("TARNWICK_FOLDER", TOP / "build/Tarnwick"), size=f"{WIDTH}x{HEIGHT}",
                          settings="[market]\nstart=2024-05-10 10:30:00\n[ctl]\non=1\n")
        assert cls.desktop.wait_for(lambda: "塔恩维克" in cls.desktop.windows()), "no login window"
        time.sleep(1)
        cls.desktop.click(WIDTH // 2 + 229, HEIGHT // 2 + 200)                   # 游客登录
        assert cls.desktop.wait_for(lambda: "塔恩维克（v1.6.6）" in cls.desktop.windows()), "no main window"

    def shown(self, kind):
        return list(self.desktop.ctl("status")["registrations"].get(kind, {}))

    def expect(self, kind, codes):
        self.assertTrue(self.desktop.wait_for(lambda: self.shown(kind) == codes, 8), f"{kind}: {self.shown(kind)} instead of {codes}")

    def test_one_security_in_every_panel(self):
        self.expect(CHART, ["SH000001"])                                         # the home page is there
        self.desktop.type("600000")
        self.desktop.key("Return")
        self.expect(CHART, ["SH600000"])
        self.expect(TRADES, ["SH600000"])

        self.desktop.key("Next")                                                 # the next one of the market
        self.assertTrue(self.desktop.wait_for(lambda: self.shown(CHART) not in ([], ["SH600000"]), 8), "Page Down in the chart")
        second = self.shown(CHART)
        self.expect(TRADES, second)

        self.desktop.click(*FOLD_COLUMN)
        self.expect(TRADES, [])
        self.desktop.key("Prior")
        self.expect(CHART, ["SH600000"])
        self.desktop.click(*UNFOLD_COLUMN)
        self.expect(TRADES, ["SH600000"])

        self.desktop.key("F1")                                                   # the day's trades: no chart
        self.expect(CHART, [])
        self.desktop.key("Next")
        self.expect(TRADES, second)
        self.desktop.key("Escape")                                               # back to the chart, with the security chosen since
        self.expect(CHART, second)


if __name__ == "__main__":
    unittest.main()
