"""The K-line chart as its user leaves it and finds it again."""
import unittest

from program_case import ProgramCase

WEEKS, MONTHS = 6, 7


class Chart(ProgramCase):
    def open_chart(self, **options):
        self.open_program(**options)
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


if __name__ == "__main__":
    unittest.main()
