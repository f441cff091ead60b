"""The main window as its user meets it: keys, typed shortcuts, menus, page tabs, and the window itself."""
import time
import unittest

from program_case import MENU, ProgramCase

WIDTH, HEIGHT = ProgramCase.width, ProgramCase.height
TABS, LIST, CLOCK = 75, (0, 120, 600, 500), (WIDTH - 122, HEIGHT - 24, 110, 24)
SELECTED_TAB, MENU_ENTRY, ENTRY_ON, UNDERLINE, MARKED_ROW = "1D1F23", "169DFF", "1478C8", "169DFF", "15354B"
WARNING = (0xFF, 0x2D, 0x4B)


class Pages(ProgramCase):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        cls.open_program()
        cls.enter_as_visitor()

    def tearDown(self):
        super().tearDown()
        self.assertTrue(self.desktop.program_runs())
        self.desktop.key("Escape", "Escape")
        self.expect(lambda: self.selected_tab() == 0 or self.desktop.key("Escape"), "no way back to the home page")

    @classmethod
    def selected_tab(cls):
        """Where the selected page tab begins."""
        row = cls.desktop.picture(0, TABS - 3, WIDTH, 1).hex().upper()
        colours = [row[i:i + 6] for i in range(0, len(row), 6)]
        return colours.index(SELECTED_TAB) if SELECTED_TAB in colours else None

    def expect_tab(self, condition, message):
        self.expect(lambda: (tab := self.selected_tab()) is not None and condition(tab), message)

    def test_keys_reach_the_frame_from_everywhere(self):
        self.expect_tab(lambda tab: tab == 0, "the home page comes first")
        for place in ((300, 300), (WIDTH - 40, 160), (WIDTH - 100, 50)):        # a panel, another one, beside the navigation
            self.desktop.click(*place)
            self.desktop.key("F3")
            self.expect_tab(lambda tab: tab > 0, f"F3 after a click at {place}")
            self.desktop.key("Escape")
            self.expect_tab(lambda tab: tab == 0, f"Escape after a click at {place}")
        self.desktop.key("F3")
        self.expect_tab(lambda tab: tab > 0, "F3")
        self.desktop.click(60, HEIGHT - 37)                                      # an index in the status bar
        self.desktop.key("Escape")
        self.expect_tab(lambda tab: tab == 0, "Escape after a click in the status bar")
        self.desktop.type("6")                                                   # into the search field
        self.desktop.key("Escape")
        self.desktop.key("F3")
        self.expect_tab(lambda tab: tab > 0, "F3 after leaving the search field")

    def test_escape_leads_from_a_web_page_to_the_entry_before(self):
        self.desktop.click(601, 41)                      # 涨停炸板
        board, review = (3, 100), (3, 137)
        self.expect(lambda: self.desktop.colour(*board) == ENTRY_ON, "板块分析")
        self.desktop.click(60, review[1])
        self.expect(lambda: self.desktop.colour(*review) == ENTRY_ON and len(set(self.desktop.picture(150, 130, 300, 100))) > 20, "涨停复盘")
        self.desktop.key("Escape")
        self.expect(lambda: self.desktop.colour(*board) == ENTRY_ON, "板块分析 again")

    def test_keys_on_a_diagnosis_and_its_chart_bring_the_next_one(self):
        def diagnosed():
            return {code.split()[0] for code in self.registered("IKStock")} & set(self.registered("IFullQuoteStock"))

        self.desktop.click(359, 15)                      # 策略
        self.choose(392, 414)                            # 智能诊股
        self.expect(diagnosed, "a share with its chart")
        former = diagnosed()
        for step in (lambda: self.desktop.key("Down"),
                     lambda: (self.desktop.click(600, 780), self.desktop.key("Next")),
                     lambda: self.desktop.scroll(600, 780, -1)):
            step()
            self.expect(lambda: diagnosed() - former, "the diagnosis is still that of the former share")
            former = diagnosed()

    def test_typed_codes_open_pages_and_name_their_tabs(self):
        captions = set()
        for code, end in (("600519", "shift+Return"), ("000001", "ctrl+Return")):          # a quick hand still holds them
            self.desktop.type(code)
            self.desktop.key(end)
            self.expect_tab(lambda tab: tab > 0, code)
            self.expect(lambda: self.registered("IMinStock")[0].endswith(code), code)
            self.expect(lambda: (caption := self.desktop.picture(self.selected_tab(), 70, 90, 20)) not in captions and not captions.add(caption),
                        "the tab names the security on show")

    def test_lists_live_on_through_a_lost_connection(self):
        def colours(area=LIST):
            return set(zip(*[iter(self.desktop.picture(*area))] * 3))

        def connected():
            return self.desktop.ctl("status")["connected"]

        self.desktop.type("1")
        self.desktop.key("Return")
        self.expect_tab(lambda tab: tab > 0, "the list's page")
        self.expect(lambda: len(colours()) > 50, "the list")
        self.desktop.ctl("drop")
        self.expect(lambda: WARNING in colours(CLOCK), "it says that prices stand still")
        self.assertGreater(len(colours()), 50, "the list keeps its content")
        self.desktop.ctl("restore")
        self.expect(connected, "no connection")
        self.expect(lambda: WARNING not in colours(CLOCK), "the clock is back")
        shown = self.desktop.picture(*LIST)
        self.expect(lambda: self.desktop.picture(*LIST) != shown, "prices move again")

    def test_menus_follow_the_mouse(self):
        self.desktop.click(220, 15)                                              # 报价
        left = self.expect_window(MENU)[0]
        self.desktop.move(268, 15)                                               # 数据
        self.expect(lambda: (self.desktop.window(MENU) or (left,))[0] > left, "the next menu")
        self.desktop.move(300, 45)
        self.expect(lambda: self.desktop.colour(262, 40) == MENU_ENTRY, "the entry under the mouse")

        self.desktop.move(220, 15)
        self.expect(lambda: (self.desktop.window(MENU) or (0,))[0] == left, "the former menu")
        for entry, seconds in ((76, 0.4), (104, 0.4), (132, 4)):                 # those with a submenu: 沪深排名, 涨幅排名, 综合排名
            self.glide_to_submenu(240, entry, 400, entry + 150, seconds)
            self.desktop.move(240, 46)                                           # 自选股
            self.expect(lambda: len(self.desktop.find(f"^{MENU}$")) == 1, "the submenu stays")
        self.desktop.key("Escape")

        self.desktop.type("1")
        self.desktop.key("Return")
        self.expect_tab(lambda tab: tab > 0, "the list's page")
        self.desktop.click(WIDTH - 28, 640, button=3)                            # in its chart, at the edge of the screen
        left, top, *_ = self.expect_window(MENU)
        self.glide_to_submenu(left + 20, top + 110, left - 80, top - 110)        # 周期选择: 1分钟 is up at the left
        self.desktop.click(left + 20, top + 110)
        time.sleep(0.3)
        self.assertEqual(len(self.desktop.find(f"^{MENU}$")), 2, "a click on an entry with a submenu keeps both menus open")
        self.desktop.key("Escape")

    def glide_to_submenu(self, x, y, to_x, to_y, seconds=0.4):
        self.desktop.move(x, y)
        menus = self.expect(lambda: len(found := self.desktop.find(f"^{MENU}$")) == 2 and found, "the submenu")
        self.desktop.glide(x, y, to_x, to_y, seconds)                            # over other entries
        time.sleep(0.3)
        self.assertEqual(self.desktop.find(f"^{MENU}$"), menus, "the submenu closed on the way to it")

    def test_a_click_counts_on_the_way_to_a_submenu(self):
        self.desktop.click(220, 15)                                              # 报价
        self.expect_window(MENU)
        self.desktop.move(240, 132)                                              # 综合排名
        self.expect(lambda: len(self.desktop.find(f"^{MENU}$")) == 2, "the submenu")
        self.desktop.scroll(280, 160, 1)                                         # 沪深指数
        time.sleep(0.5)
        self.assertIsNotNone(self.desktop.window(MENU), "the wheel chose the entry")
        self.desktop.click(280, 160)
        self.expect_gone(MENU)

    def place(self):
        return self.desktop.place_of(self.desktop.find("塔恩维克（")[0])

    def cancel_question(self):
        shown = self.selected_tab()
        self.desktop.click(176, 15)                                              # 系统
        self.choose(198, 130, times=2)                                           # 网络检测
        self.expect_window("提示")
        self.desktop.click(929, 522, times=3)                                    # 取消
        self.expect_gone("提示")
        time.sleep(0.5)
        self.assertEqual(self.selected_tab(), shown, "further clicks opened a share behind the menu or the dialog")

    def test_a_double_click_is_one_click(self):
        self.desktop.click(176, 15, times=2)                                     # 系统
        self.expect_window(MENU)
        time.sleep(0.5)
        self.assertIsNotNone(self.desktop.window(MENU), "its second half closed the menu")
        full = self.place()
        self.desktop.click(226, 15, times=2)                                     # 报价
        time.sleep(0.5)
        self.assertEqual(self.place(), full, "meant for the menu, not for the title bar")
        self.assertIsNotNone(self.desktop.window(MENU))
        self.desktop.click(268, 15)                                              # 数据, which the mouse has just opened
        time.sleep(0.5)
        self.assertIsNotNone(self.desktop.window(MENU), "the click closed it")
        self.desktop.click(268, 15)
        self.expect_gone(MENU)

        places = []
        for x, y in ((602, 41), (793, 50)):                                      # 涨停炸板, 研报策略: tabs of one width
            self.desktop.click(x, y)
            self.expect_tab(lambda tab: tab > max(places, default=0), "a page with a tab of its own")
            places.append(self.selected_tab())
        self.desktop.click(places[1] - 12, TABS + 5, times=2)                    # the first tab's cross, where the other tab's comes then
        self.expect_tab(lambda tab: tab == places[0], "the first page closes")
        time.sleep(0.5)
        self.assertEqual(self.selected_tab(), places[0], "its second half closed the other page, too")

        self.desktop.type("1")                                                   # 沪深A股
        self.desktop.key("Return")
        self.expect_tab(lambda tab: tab > places[0], "the ranking")
        ranking = self.selected_tab()
        self.expect(lambda: len(set(self.desktop.picture(*LIST))) > 50, "its shares")
        self.desktop.click(600, 300, times=3)
        self.expect(lambda: self.registered("ITick"), "the share's page")
        time.sleep(0.5)
        self.desktop.key("Escape")
        self.expect_tab(lambda tab: tab == ranking, "a third click showed the cross-hair, and Escape hid that")

        self.desktop.click(602, 41)
        self.desktop.click(60, 137)                                              # 涨停复盘, a web page
        self.expect(lambda: self.desktop.colour(3, 137) == ENTRY_ON and len(set(self.desktop.picture(1000, 455, 400, 30))) > 20, "涨停复盘")
        self.cancel_question()
        review = self.selected_tab()
        self.desktop.xdotool("mousemove", 600, 350, "click", "--repeat", 4, "--delay", 190, 1)   # a share: two clicks open it
        self.expect(lambda: self.registered("ITick"), "the share's page")
        time.sleep(0.5)
        self.desktop.key("Escape")
        self.expect_tab(lambda tab: tab == review, "further clicks showed the cross-hair, and Escape hid that")

        self.desktop.type("1")                                                   # 沪深A股
        self.desktop.key("Return")
        self.expect_tab(lambda tab: tab == ranking, "the ranking again")
        self.cancel_question()

    def test_window_is_restored_moved_and_resized(self):
        def expect(*wanted):
            self.expect_equal(self.place, wanted)

        self.desktop.click(800, 15, times=2)
        expect(160, 66, 1280, 768)
        self.desktop.drag(900, 80, 860, 60)
        expect(120, 46, 1280, 768)
        self.desktop.drag(1398, 400, 1498, 400)                                  # the right border
        expect(120, 46, 1380, 768)
        self.desktop.drag(1498, 400, 1200, 400)
        expect(120, 46, 1280, 768)
        self.desktop.click(900, 60, times=2)
        expect(0, 0, WIDTH, HEIGHT)


class Strategies(ProgramCase):
    def test_return_opens_the_marked_share(self):
        self.open_program()
        self.sign_in("demo128")
        self.expect_home()
        self.desktop.type("1")                           # a list, while the mouse rests in the middle of the screen since before the start
        self.desktop.key("Return")
        row_height = 26
        self.expect(lambda: bytes.fromhex(UNDERLINE) in self.desktop.picture(WIDTH // 2, HEIGHT // 2, 1, row_height), "another row is underlined")
        self.desktop.click(1316, 41)                     # 策略精选, whose first button shows an introduction
        self.expect(lambda: not self.registered("IMinStock"), "the home page is still there")
        self.expect(lambda: self.desktop.colour(1200, 201) == MARKED_ROW, "no marked share below the titles")
        self.desktop.key("Return")
        self.expect(lambda: any(not code.startswith(("SH000", "SZ399")) for code in self.registered("IMinStock")), "no share")
        self.assertIsNone(self.desktop.window("策略介绍"))


if __name__ == "__main__":
    unittest.main()
