"""A formula of the user's own, from the first key to the chart of the next day."""
import time
import unittest

from program_case import MAIN, ProgramCase

MANAGER, GROUP, EDITOR, DELETION = "公式管理", "新建公式组", "公式编辑器-新建", "删除分组"
FIRST_CATEGORY, NEW, PREVIEW = (60, 94), (71, 654), (728, 654)                   # in the manager
PREVIEW_GROUND = (685, 654)                              # grey while there is nothing to preview
SOURCE, SOURCE_FRAME, OK = (530, 450), (291, 450), (618, 654)                    # in the editor


class Formulas(ProgramCase):
    width, height = 1280, 768

    def tearDown(self):
        self.desktop.stop_program()
        super().tearDown()

    def open_manager(self, **options):
        self.open_program(**options)
        self.enter_as_visitor()
        self.desktop.key("ctrl+f")
        self.expect_keys(MANAGER)

    def make_group(self, name):
        """Leaves the question open whether to add a formula."""
        self.desktop.click_in(MANAGER, *FIRST_CATEGORY)
        self.desktop.click_in(MANAGER, *NEW)
        self.expect_keys(GROUP)
        self.desktop.type(name)
        self.desktop.key("Return")
        self.expect_keys("提示")

    def colour_in(self, title, x, y):
        left, top, *_ = self.desktop.window(title)
        return self.desktop.colour(left + x, top + y)

    def test_a_new_formula_outlives_a_killed_program(self):
        self.open_manager()
        self.make_group("mine")
        self.desktop.key("Return")                       # 添加
        place = self.expect_keys(EDITOR)
        self.desktop.maximise(self.desktop.find(f"^{EDITOR}$")[-1])              # by the desktop, and back by its own title bar
        self.expect_equal(lambda: self.desktop.window(EDITOR), (0, 0, self.width, self.height))
        time.sleep(0.5)                                  # the program hears of it a little later
        self.desktop.click(200, 12, times=2)
        self.expect_equal(lambda: self.desktop.window(EDITOR), place)
        self.desktop.type("MY7")
        unfocused = self.colour_in(EDITOR, *SOURCE_FRAME)
        self.desktop.click_in(EDITOR, *SOURCE)
        self.expect(lambda: self.colour_in(EDITOR, *SOURCE_FRAME) != unfocused, "the source has no cursor")
        self.desktop.type("A:MA(C,7);")
        self.desktop.click_in(EDITOR, *OK)
        self.expect_gone(EDITOR)
        self.expect_keys(MANAGER)
        self.desktop.click_in(MANAGER, *PREVIEW)         # it is marked
        self.expect_equal(lambda: self.kept_chart("MainChart"), ["MY7"])

        self.desktop.stop_program(force=True)
        self.open_manager(keep=True)
        disabled = self.colour_in(MANAGER, *PREVIEW_GROUND)
        self.desktop.type("MY7")
        self.desktop.key("Return")
        self.expect(lambda: self.colour_in(MANAGER, *PREVIEW_GROUND) != disabled, "the formula isn't found")
        self.desktop.click_in(MANAGER, *PREVIEW)
        self.expect(lambda: self.registered("ITick"), "no chart")
        self.desktop.key("Escape")
        self.expect_gone(MANAGER)
        self.expect_keys(MAIN)
        panes = self.kept_chart("SubChart")
        self.desktop.key("alt+4")                        # the chart keeps its arrangement anew
        self.expect(lambda: self.kept_chart("SubChart") != panes, "the chart has no other panes")
        self.assertEqual(self.kept_chart("MainChart"), ["MY7"])

    def test_a_held_key_presses_once(self):
        """And doesn't answer the question that it brings."""
        self.open_manager()
        self.make_group("abc")
        self.desktop.key("Escape")                       # no formula in it
        self.expect_keys(MANAGER)
        self.desktop.key("Tab", "Tab")                   # 删除
        for key in ("Return", "space"):
            self.expect_keys(MANAGER)
            self.desktop.xdotool("keydown", key)
            self.expect_keys(DELETION)
            time.sleep(2.5)                              # the key is repeated after less
            self.desktop.xdotool("keyup", key)
            self.assertEqual(self.desktop.windows().count(DELETION), 1)
            self.desktop.key("Tab", key)                 # 否
            self.expect_gone(DELETION)

    def test_leaving_asks_for_an_unsaved_name_first(self):
        self.open_manager()
        main = self.desktop.find(f"^{MAIN[:4]}（")[0]
        for name, answer, afterwards in (("abc", ("Return",), "提示"), ("xyz", ("Tab", "Return"), MANAGER)):          # 是, 否
            self.expect_keys(MANAGER)
            self.desktop.click_in(MANAGER, *FIRST_CATEGORY)
            self.desktop.click_in(MANAGER, *NEW)
            self.expect_keys(GROUP)
            self.desktop.type(name)
            self.desktop.request_close(main)
            self.expect(lambda: len(self.desktop.find(f"^{GROUP}$")) == 2, "no question")
            self.expect_keys(GROUP)
            self.desktop.key(*answer)
            self.expect_keys("退出登录")
            self.assertFalse(self.desktop.window("提示"), "two questions at once")
            self.desktop.key("Escape")
            self.expect_keys(afterwards)                 # a new group offers to add a formula
            self.desktop.key("Escape")


if __name__ == "__main__":
    unittest.main()
