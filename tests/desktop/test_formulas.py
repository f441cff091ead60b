"""A formula of the user's own, from the first key to the chart of the next day."""
import time
import unittest

from program_case import ProgramCase

MANAGER, EDITOR = "公式管理", "公式编辑器-新建"
FIRST_CATEGORY, NEW, PREVIEW = (60, 94), (71, 654), (728, 654)                   # in the manager
SOURCE, OK = (530, 450), (618, 654)                      # in the editor


class Formulas(ProgramCase):
    width, height = 1280, 768

    def open_manager(self, **options):
        self.open_program(**options)
        self.enter_as_visitor()
        self.desktop.key("ctrl+f")
        self.expect_keys(MANAGER)

    def test_a_new_formula_outlives_a_killed_program(self):
        self.open_manager()
        self.desktop.click_in(MANAGER, *FIRST_CATEGORY)
        self.desktop.click_in(MANAGER, *NEW)
        self.expect_keys("新建公式组")
        self.desktop.type("我的")
        self.desktop.key("Return")
        self.expect_keys("提示")
        self.desktop.key("Return")                       # 添加
        self.expect_keys(EDITOR)
        self.desktop.type("测试")
        self.desktop.click_in(EDITOR, *SOURCE)
        time.sleep(0.5)
        self.desktop.type("A:MA(C,7);")
        time.sleep(0.5)                                  # it is checked once the keys rest
        self.desktop.click_in(EDITOR, *OK)
        self.expect_gone(EDITOR)
        self.expect_keys(MANAGER)
        self.desktop.click_in(MANAGER, *PREVIEW)         # it is marked
        self.expect_equal(lambda: self.kept_chart("MainChart"), ["测试"])

        self.desktop.stop_program(force=True)
        self.open_manager(keep=True)
        self.desktop.type("测试")
        self.desktop.key("Return")
        time.sleep(1)
        self.desktop.click_in(MANAGER, *PREVIEW)
        time.sleep(2)
        self.desktop.key("Escape")
        self.expect_gone(MANAGER)
        self.desktop.key("alt+4")                        # the chart keeps its arrangement anew
        time.sleep(2)
        self.assertEqual(self.kept_chart("MainChart"), ["测试"])


if __name__ == "__main__":
    unittest.main()
