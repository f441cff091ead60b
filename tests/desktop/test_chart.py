"""The K-line chart as its user leaves it and finds it again."""
import time
import unittest

from program_case import ProgramCase

WEEKS, MONTHS = 6, 7


class Chart(ProgramCase):
    def open_chart(self, **options):
        self.open_program(**options)
        self.addCleanup(self.desktop.stop_program)
        self.enter_as_visitor()
        self.desktop.type("600000")
        self.desktop.key("Return")
        self.expect_equal(lambda: self.registered("IMinStock"), ["SH600000"])
        self.desktop.key("F5")                           # from the minutes to the bars
        self.expect(lambda: self.registered("IKStock"), "no bars")

    def test_a_killed_program_finds_the_chart_as_it_was(self):
        self.open_chart()
        self.desktop.key("F8")
        self.expect_equal(lambda: self.kept_chart("Period"), WEEKS)
        self.desktop.key("alt+4")
        self.expect_equal(lambda: self.kept_chart("SubChart"), ["VOL", "MACD", "DMA"])

        self.desktop.stop_program(force=True)
        self.open_chart(keep=True)
        self.desktop.key("F8")
        self.expect_equal(lambda: self.kept_chart("Period"), MONTHS)
        self.assertEqual(self.kept_chart("SubChart"), ["VOL", "MACD", "DMA"])
        self.assertTrue(self.desktop.program_runs())

    def test_indicators_outlive_a_start_without_their_formulas(self):
        self.open_chart()
        self.desktop.key("alt+4")
        self.expect_equal(lambda: self.kept_chart("SubChart"), ["VOL", "MACD", "DMA"])

        self.desktop.stop_program()
        (self.desktop.run_folder / "Formula/sysFormula.dat").unlink()
        self.open_chart(keep=True)
        self.desktop.key("alt+4")                        # there is no indicator to add
        self.desktop.key("F8")
        self.expect_equal(lambda: self.kept_chart("Period"), WEEKS)
        self.assertEqual(self.kept_chart("SubChart"), ["VOL", "MACD", "DMA"])

    def test_escape_closes_the_minutes_then_hides_the_cross_hair(self):
        view = (0, 150, 20, 70)                          # K线 among the views at the left
        self.open_chart()
        self.desktop.move(700, 400)
        time.sleep(1)
        shown = self.desktop.picture(*view)
        self.desktop.click(700, 400, times=2)
        self.desktop.key("space")
        self.expect(lambda: self.desktop.find("SH600000"), "the minutes of that day")
        self.desktop.click(1300, 700)                    # in that window: the chart keeps the keyboard
        self.desktop.type("60")                          # takes the keyboard to the search field
        self.desktop.key("Escape")
        self.desktop.key("Escape")
        self.expect(lambda: not self.desktop.find("SH600000"), "the minutes stay")
        line = (1000, 380, 1, 60)
        self.expect(lambda: b"\xff\xff\xff" in self.desktop.picture(*line), "the cross-hair")
        self.desktop.key("Escape")
        self.expect(lambda: b"\xff\xff\xff" not in self.desktop.picture(*line), "the cross-hair stays")
        self.assertEqual(self.desktop.picture(*view), shown)
        self.desktop.key("Escape")
        self.expect(lambda: self.desktop.picture(*view) != shown, "with nothing to hide it leaves")

    def test_another_day_brings_what_was_published_overnight(self):
        def latest():
            return max((call["time"] for call in self.desktop.ctl("status")["calls"] if call["call"] == "v1::QZdata_getNews"), default=None)

        self.open_chart()
        asked = self.expect(latest, "no news")
        time.sleep(1)                                    # the record of calls tells seconds
        self.desktop.ctl("clock", "nextday")
        self.expect(lambda: latest() > asked, "yesterday's news stay")


if __name__ == "__main__":
    unittest.main()
