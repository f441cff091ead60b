"""A virtual desktop with the program on it, used with mouse and keyboard as a person would.

It consists of a display of its own, a window manager (WINDOW_MANAGER; openbox when that isn't set) and the program in a fresh
copy of its run folder. Only what was started here is ended here.
"""
import contextlib
import ctypes
import json
import os
import re
import shlex
import shutil
import signal
import subprocess
import time
from pathlib import Path

TOP = Path(__file__).resolve().parents[2]
USER_FILES = ("UserCustom", "logs", "dump", "accounts", "bars", "*.txt*", "remembered.json", "control")


class Desktop:
    def __init__(self, folder):
        self.folder = Path(folder)
        self.state_file = self.folder / "desktop.json"
        self.run_folder = self.folder / "Tarnwick"
        self.state = json.loads(self.state_file.read_text()) if self.state_file.exists() else {}

    # --- start and stop

    def start(self, program=TOP / "build/Tarnwick", size="1920x1080", arguments=(), settings="", keep=False, offers=False):
        """Opens the desktop if there is none, and the program on it. keep: in the run folder as it was left. offers: with the
        window that covers a part of the first page after a sign-in."""
        self.folder.mkdir(parents=True, exist_ok=True)
        if not self._is_running("display"):
            self._start_display(size)
        if not (keep and self.run_folder.exists()):
            shutil.rmtree(self.run_folder, ignore_errors=True)
            is_users = shutil.ignore_patterns(*USER_FILES)
            shutil.copytree(program, self.run_folder, ignore=lambda folder, names: () if Path(folder).name == "system" else is_users(folder, names))
        if settings:
            (self.run_folder / "dvex.ini").write_text(settings, encoding="utf-8")
        process = self.start_program(arguments)
        if not offers:
            self.wait_for(self._hold_offers_back)
        return process

    def _hold_offers_back(self):
        try:
            return self.ctl("next", "yxhd::QZdata_getLunBoTu", "empty", "times=1000") is not None
        except RuntimeError:                             # the exchange isn't open yet
            return False

    def start_program(self, arguments=()):
        with open(self.folder / "output.txt", "ab") as log:
            # By a relative name, as run.sh does.
            process = subprocess.Popen([f"{self.run_folder.name}/Tarnwick", *arguments], cwd=self.folder, env=self.environment(),
                                       stdout=log, stderr=log, stdin=subprocess.DEVNULL, start_new_session=True)
        self._remember("program", process.pid)
        return process

    def _start_display(self, size):
        read_end, write_end = os.pipe()
        # -ardelay: ms until a held key is repeated. On a busy machine each one is held for a while.
        display = subprocess.Popen(["Xvfb", "-displayfd", str(write_end), "-screen", "0", f"{size}x24", "-nolisten", "tcp", "-noreset",
                                    "-ardelay", "2000"],
                                   pass_fds=[write_end], stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, start_new_session=True)
        os.close(write_end)
        with os.fdopen(read_end) as numbers:
            number = numbers.readline().strip()
        if not number:
            raise RuntimeError("no virtual display could be started")
        self.state["DISPLAY"] = ":" + number
        self._remember("display", display.pid)
        if not any(self._start_manager() for _ in range(2)):                     # on a busy machine the first one may get nowhere
            raise RuntimeError("no window manager could be started")

    def _start_manager(self):
        self._end("manager")
        manager = subprocess.Popen(shlex.split(os.environ.get("WINDOW_MANAGER", "openbox --sm-disable")), env=self.environment(),
                                   stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, start_new_session=True)
        self._remember("manager", manager.pid)
        return self.wait_for(lambda: subprocess.run(["xdotool", "get_desktop"], env=self.environment(), capture_output=True).returncode == 0)

    def stop_program(self, force=False):
        self._end("program", signal.SIGKILL if force else signal.SIGTERM)

    def stop(self):
        for name in ("program", "manager", "display"):
            self._end(name)
        self.state_file.unlink(missing_ok=True)

    def program_runs(self):
        return self._is_running("program")

    # --- mouse and keyboard

    def xdotool(self, *arguments):
        return subprocess.run(["xdotool", *map(str, arguments)], env=self.environment(), check=True, capture_output=True, text=True).stdout.strip()

    def move(self, x, y):
        self.xdotool("mousemove", x, y)

    def click(self, x, y, button=1, times=1):
        self.xdotool("mousemove", x, y, "sleep", 0.05, "click", "--repeat", times, "--delay", 80, button)
        self.wait_for(self._buttons_are_up)              # a busy window manager passes it on late, and the next keys would overtake it

    def glide(self, x1, y1, x2, y2, seconds=0.4):
        """As a hand moves: over all that lies between, in steps of a pixel or two."""
        self.xdotool("mousemove", x1, y1, *self._steps(x1, y1, x2, y2, 200, seconds / 200))

    def drag(self, x1, y1, x2, y2):
        """As quickly as a hand does it, with as many steps as a mouse reports."""
        self.xdotool("mousemove", x1, y1, "mousedown", 1, *self._steps(x1, y1, x2, y2, 25, 0.008), "mouseup", 1)

    @staticmethod
    def _steps(x1, y1, x2, y2, number, seconds):
        steps = [("mousemove", round(x1 + (x2 - x1) * step / number), round(y1 + (y2 - y1) * step / number), "sleep", seconds)
                 for step in range(1, number + 1)]
        return [word for step in steps for word in step]

    def scroll(self, x, y, steps):
        """steps above 0: down."""
        self.xdotool("mousemove", x, y, "click", "--repeat", abs(steps), "--delay", 30, 5 if steps > 0 else 4)

    def type(self, text):
        self.xdotool("type", "--delay", 40, text)

    def key(self, *keys):
        """F1 to F10 go by their places on the keyboard: by name, xdotool holds Alt down with them on releases after Debian 13."""
        self.xdotool("key", *(re.sub(r"\bF(\d|10)$", lambda found: str(66 + int(found[1])), key) for key in keys))

    def request_close(self, window):
        """As a taskbar does, whatever has the keyboard."""
        self._ask_manager(window, "_NET_CLOSE_WINDOW")

    def maximise(self, window, wanted=True):
        """As a key of the desktop does, not the window's own button."""
        self._ask_manager(window, "_NET_WM_STATE", int(wanted), "_NET_WM_STATE_MAXIMIZED_HORZ", "_NET_WM_STATE_MAXIMIZED_VERT")

    def minimise(self, window):
        self.xdotool("windowminimize", window)

    def restore(self, window):
        """As a taskbar does."""
        self.xdotool("windowactivate", window)

    def _ask_manager(self, window, message, *data):
        with self._connection() as (x11, display):
            client_message, substructure_redirect = 33, 1 << 20
            numbers = [x11.XInternAtom(display, item.encode(), False) if isinstance(item, str) else item for item in (message, 32, *data)]
            event = (ctypes.c_long * 24)(client_message, 0, 0, 0, int(window), *numbers)
            x11.XSendEvent(display, x11.XDefaultRootWindow(display), False, substructure_redirect, event)

    def _buttons_are_up(self):
        with self._connection() as (x11, display):
            *_, held = answer = [ctypes.c_ulong() for _ in range(7)]
            x11.XQueryPointer(display, x11.XDefaultRootWindow(display), *map(ctypes.byref, answer))
            return held.value & 0x1F00 == 0              # the other bits are keys

    @contextlib.contextmanager
    def _connection(self):
        x11 = ctypes.CDLL("libX11.so.6")
        x11.XOpenDisplay.restype = ctypes.c_void_p
        display = ctypes.c_void_p(x11.XOpenDisplay(self.state["DISPLAY"].encode()))
        yield x11, display
        x11.XCloseDisplay(display)

    # --- what is to be seen

    def shot(self, file):
        self._take_picture(str(file))

    def picture(self, x, y, width, height):
        """The colours of a part of the screen, three bytes a point."""
        return self._take_picture("-crop", f"{width}x{height}+{x}+{y}", "-depth", "8", "rgb:-")

    def _take_picture(self, *arguments):
        """Without -silent, each picture rings the bell. Metacity plays a sound then, and on Debian testing it hangs now and then where no
        sound server runs."""
        return subprocess.run(["import", "-silent", "-window", "root", *arguments], env=self.environment(), check=True, capture_output=True).stdout

    def colour(self, x, y):
        """The colour of one point as RRGGBB."""
        return self.picture(x, y, 1, 1).hex().upper()

    def find(self, name):
        """Numbers of the visible windows whose title matches."""
        for _ in range(50):
            found = subprocess.run(["xdotool", "search", "--onlyvisible", "--name", name], env=self.environment(), capture_output=True, text=True)
            if "X Error" not in found.stderr:            # any window that closed meanwhile ends the search
                return [window for window in found.stdout.split() if not self._is_minimised(window)]
        raise RuntimeError(found.stderr)

    def _is_minimised(self, window):
        """Some window managers keep a minimised window open, out of sight."""
        state = subprocess.run(["xprop", "-id", window, "_NET_WM_STATE"], env=self.environment(), capture_output=True, text=True)
        return "_NET_WM_STATE_HIDDEN" in state.stdout

    def windows(self):
        """Titles of the visible windows."""
        names = (subprocess.run(["xdotool", "getwindowname", window], env=self.environment(), capture_output=True, text=True)
                 for window in self.find("."))
        return [name.stdout.strip() for name in names if name.returncode == 0]   # one may have closed meanwhile

    def window(self, title):
        """Place and size of the visible window with this title: x, y, width, height; None when there is none."""
        found = self.find(f"^{re.escape(title)}$")
        return self.place_of(found[-1]) if found else None

    def place_of(self, window):
        """None when it has closed meanwhile."""
        place = subprocess.run(["xdotool", "getwindowgeometry", "--shell", window], env=self.environment(), capture_output=True, text=True)
        if place.returncode != 0:
            return None
        lines = dict(line.split("=") for line in place.stdout.splitlines())
        return tuple(int(lines[name]) for name in ("X", "Y", "WIDTH", "HEIGHT"))

    def takes_keys(self, title):
        """Whether the keyboard belongs to that window."""
        focused = subprocess.run(["xdotool", "getactivewindow", "getwindowname"], env=self.environment(), capture_output=True, text=True)
        return focused.returncode == 0 and focused.stdout.strip() == title

    def click_in(self, title, x, y):
        """A click at a place inside a window."""
        left, top, *_ = self.window(title)
        self.click(left + x, top + y)

    def wait_for(self, condition, seconds=20):
        end = time.monotonic() + seconds
        while time.monotonic() < end:
            result = condition()
            if result:
                return result
            time.sleep(0.1)
        return condition()

    # --- the exchange behind the program

    def ctl(self, *arguments):
        """What dvexctl prints; an exception when it failed."""
        command = [str(self.run_folder / "dvexctl"), "--dir", str(self.run_folder), *map(str, arguments)]
        result = subprocess.run(command, capture_output=True, text=True)
        if result.returncode != 0:
            raise RuntimeError(result.stderr.strip() or result.stdout.strip())
        return json.loads(result.stdout) if result.stdout.strip() else None

    def account(self, user):
        return next(account for account in self.ctl("accounts") if account["username"] == user)

    def sign_in(self, user):
        """At the login, with the keyboard alone: the cursor is in the field for the name."""
        password = self.account(user)["password"]
        self.key("ctrl+a")                               # a name may stand there from the last time
        self.type(user)
        self.key("Tab")
        self.type(password)
        self.key("Return")

    # --- processes

    def environment(self):
        return {**os.environ, "DISPLAY": self.state.get("DISPLAY", ""), "LC_ALL": "C.UTF-8"}

    def _remember(self, name, process):
        self.state[name] = [process, _start_time(process)]
        self.state_file.write_text(json.dumps(self.state))

    def _is_running(self, name):
        process, started = self.state.get(name, [0, None])
        return bool(process) and started is not None and _start_time(process) == started

    def _end(self, name, first=signal.SIGTERM):
        process = self.state.get(name, [0])[0]
        for number, seconds in ((first, 10), (signal.SIGKILL, 5)):
            if not self._is_running(name):
                break
            os.kill(process, number)
            self.wait_for(lambda: not self._is_running(name), seconds)
        self.state.pop(name, None)


def _start_time(process):
    """Tells a process from a later one with the same number; None when it has ended."""
    try:
        os.waitpid(process, os.WNOHANG)
    except (ChildProcessError, OSError):
        pass
    try:
        fields = Path(f"/proc/{process}/stat").read_text().rpartition(")")[2].split()
    except OSError:
        return None
    return None if fields[0] == "Z" else fields[19]
