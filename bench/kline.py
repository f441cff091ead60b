#!/usr/bin/env python3
"""A K-line chart scrolled bar by bar: the program's and a well-known one in a browser, measured in the same run.

  kline.py FOLDER [--candles]

FOLDER holds bench_kline and bench_indicators. Needs chromium, and lightweight-charts: NODE_MODULES names the folder that has
it (default: ./node_modules, after "npm install lightweight-charts"). --candles: without indicators. SCALE is that of the screen.
"""
import http.server
import os
import subprocess
import sys
import tempfile
import threading
from pathlib import Path

PAGE = """<!DOCTYPE html><body style="margin:0"><div id="chart" style="width:1400px;height:900px"></div>
<script src="/chart.js"></script><script>
const panes = PANES, shown = 500, count = 1500, L = LightweightCharts;
let seed = 1; const random = () => (seed = seed * 16807 % 2147483647) / 2147483647;
let price = 100; const bars = [];
for (let i = 0; i < count; ++i) {
    const open = price, close = open * (1 + (random() - 0.5) * 0.04);
    bars.push({ time: 86400 * (10000 + i), open, close, high: Math.max(open, close) * 1.01, low: Math.min(open, close) * 0.99 });
    price = close;
}
const closes = bars.map(bar => bar.close), at = (values) => values.map((value, i) => ({ time: bars[i].time, value }));
const mean = n => closes.map((_, i) => {
    const part = closes.slice(Math.max(0, i - n + 1), i + 1);
    return part.reduce((a, b) => a + b) / part.length;
});
const chart = L.createChart(document.getElementById("chart"), { width: 1400, height: 900 });
chart.addSeries(L.CandlestickSeries).setData(bars);
const lineStyle = { lineWidth: 1, lastValueVisible: false, priceLineVisible: false };
const lines = (pane, all) => all.forEach(values => chart.addSeries(L.LineSeries, lineStyle, pane).setData(at(values)));
if (panes) {
    const m5 = mean(5), m10 = mean(10), m20 = mean(20), m60 = mean(60);
    lines(0, [m5, m10, m20, m60]);
    chart.addSeries(L.HistogramSeries, {}, 1).setData(at(closes.map(() => random() * 1e6)));
    lines(1, [closes.map(c => 4e5 + c), closes.map(c => 5e5 + c)]);
    chart.addSeries(L.HistogramSeries, {}, 2).setData(at(m5.map((v, i) => v - m20[i])));
    lines(2, [m5.map((v, i) => v - m20[i]), m10.map((v, i) => v - m20[i])]);
    lines(3, [m5.map((v, i) => closes[i] / v), m10.map((v, i) => closes[i] / v), m20.map((v, i) => closes[i] / v)]);
}
const times = []; let step = 0, before = 0;
function frame(now) {
    if (step > 20) times.push(now - before);
    before = now;
    if (++step > 520) { times.sort((a, b) => a - b); fetch("/result?" + times[times.length >> 1].toFixed(2)); return; }
    chart.timeScale().setVisibleLogicalRange({ from: count - shown - step, to: count - step });
    requestAnimationFrame(frame);
}
setTimeout(() => requestAnimationFrame(frame), 500);
</script>"""


def measure_browser(panes):
    script = Path(os.environ.get("NODE_MODULES", "node_modules")) / "lightweight-charts/dist/lightweight-charts.standalone.production.js"
    answer, done = [], threading.Event()

    class Handler(http.server.BaseHTTPRequestHandler):
        def do_GET(self):
            if self.path.startswith("/result"):
                answer.append(float(self.path.split("?")[1]))
                done.set()
            body = script.read_bytes() if self.path == "/chart.js" else PAGE.replace("PANES", str(panes).lower()).encode()
            self.send_response(200)
            self.send_header("Content-Type", "text/javascript" if self.path == "/chart.js" else "text/html; charset=utf-8")
            self.end_headers()
            self.wfile.write(body)

        def log_message(self, *_):
            pass

    server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Handler)
    threading.Thread(target=server.serve_forever, daemon=True).start()
    with tempfile.TemporaryDirectory(ignore_cleanup_errors=True) as profile:
        browser = subprocess.Popen(["chromium", "--headless", "--no-sandbox", "--disable-gpu", "--disable-gpu-vsync", "--disable-frame-rate-limit",
                                    "--window-size=1400,900", f"--force-device-scale-factor={os.environ.get('SCALE', 1)}",
                                    f"--user-data-dir={profile}", f"http://127.0.0.1:{server.server_port}/"],
                                   stderr=subprocess.DEVNULL, stdout=subprocess.DEVNULL)
        finished = done.wait(90)
        browser.terminate()
        browser.wait()
    return answer[0] if finished else None


panes = "--candles" not in sys.argv
subprocess.run(["xvfb-run", "-a", str(Path(sys.argv[1]).resolve() / ("bench_indicators" if panes else "bench_kline"))], check=True)
print(f"the same in a browser                median {measure_browser(panes)} ms")
