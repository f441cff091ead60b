"""The page of one security: all its panels show the same one, and what is out of sight costs nothing."""
import unittest

from program_case import ProgramCase

FOLD_COLUMN, UNFOLD_COLUMN, TRADES_IN_COLUMN = (1233, 472), (1594, 472), (1400, 750)
CHART, TRADES = "IMinStock", "ITick"


class StockPage(ProgramCase):
    settings = "[market]\nstart=2024-05-10 10:30:00\n" + ProgramCase.settings

    def expect_shown(self, kind, codes):
        self.expect_equal(lambda: self.registered(kind), codes, kind)

    def test_one_security_in_every_panel(self):
        self.open_program()
        self.enter_as_visitor()
        self.expect_shown(CHART, ["SH000001"])
        self.desktop.type("600000")
        self.desktop.key("Return")
        self.expect_shown(CHART, ["SH600000"])
        self.expect_shown(TRADES, ["SH600000"])

        self.desktop.key("Next")                                                 # the next one of the market
        self.expect(lambda: self.registered(CHART) not in ([], ["SH600000"]), "Page Down in the chart")
        second = self.registered(CHART)
        self.expect_shown(TRADES, second)

        self.desktop.click(*FOLD_COLUMN)
        self.expect_shown(TRADES, [])
        self.desktop.key("Prior")
        self.expect_shown(CHART, ["SH600000"])
        self.desktop.click(*UNFOLD_COLUMN)
        self.expect_shown(TRADES, ["SH600000"])

        self.desktop.key("F1")                                                   # the day's trades: no chart
        self.expect_shown(CHART, [])
        self.desktop.key("Next")
        self.expect_shown(TRADES, second)
        self.desktop.key("Escape")                                               # back to the chart, with the security chosen since
        self.expect_shown(CHART, second)
        self.desktop.click(*TRADES_IN_COLUMN, times=2)
        self.expect_shown(CHART, [])
        self.desktop.key("Escape")
        self.expect_shown(CHART, second)

        self.desktop.type("998")                                                 # a list of indices, which the page keeps when F4 names none
        self.desktop.key("Return")
        self.expect(lambda: self.registered(CHART) not in ([], second), "the chart of the first index")
        self.expect_shown(TRADES, [])
        self.desktop.key("F5")
        self.expect(lambda: self.registered(TRADES), "the first index")
        self.desktop.type("399001")
        self.desktop.key("Return")
        self.expect_shown(CHART, ["SZ399001"])
        self.desktop.key("F5")
        self.expect_shown(CHART, [])
        self.desktop.key("F4")
        self.expect_shown(CHART, ["SZ399001"])
        self.desktop.key("Escape")
        self.expect_shown(CHART, [])


if __name__ == "__main__":
    unittest.main()
