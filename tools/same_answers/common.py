"""What compare and compare_formulas share: a few processes at a time, copies of run folders, and short differences."""
import concurrent.futures
import os
import random
import shutil
import sys
import time

PROCESSES = 3                                            # so that one can go on working meanwhile
HERE = os.path.dirname(os.path.abspath(__file__))
PROJECT = os.path.dirname(os.path.dirname(HERE))
WORK = PROJECT + '/build/same_answers'                     # what is built and kept for the next comparison


def idle_times():
    with open('/proc/stat', encoding='ascii') as file:
        rows = [line.split() for line in file if line.startswith('cpu') and line[3].isdigit()]
    return {int(row[0][3:]): int(row[4]) for row in rows}


def restrict_processors():
    """All that is started from here shares three processors, however many threads it has: those with least to do now."""
    before = idle_times()
    time.sleep(1)
    after = idle_times()
    allowed = list(os.sched_getaffinity(0))
    random.shuffle(allowed)                              # of equally busy ones, not always the same
    os.sched_setaffinity(0, sorted(allowed, key=lambda number: before[number] - after[number])[:PROCESSES])


def run_folder(folder):
    """The folder with libdvex.so: the given one, or Tarnwick/ in a build folder."""
    for candidate in (folder, os.path.join(folder, 'Tarnwick')):
        if os.path.exists(os.path.join(candidate, 'libdvex.so')):
            return os.path.abspath(candidate)
    sys.exit(f'{folder}: there is no libdvex.so')


def copy_parts(source, target, names):
    for name in names:
        path = os.path.join(target, name)
        os.makedirs(os.path.dirname(path), exist_ok=True)
        copy = shutil.copytree if os.path.isdir(os.path.join(source, name)) else shutil.copy2
        copy(os.path.join(source, name), path)


def at_once(function, jobs):
    """The results in the order in which they come."""
    with concurrent.futures.ThreadPoolExecutor(PROCESSES) as pool:
        futures = [pool.submit(function, *job) for job in jobs]
        try:
            for future in concurrent.futures.as_completed(futures):
                yield future.result()
        except BaseException:
            pool.shutdown(wait=False, cancel_futures=True)
            raise


def read(path):
    with open(path, 'rb') as file:
        return file.read().decode('utf-8', 'replace')


def short_difference(old, new, before=70, after=110):
    """Where two texts part, in two lines."""
    place = next((i for i, (a, b) in enumerate(zip(old, new)) if a != b), min(len(old), len(new)))
    start = max(old.rfind('\n', 0, place) + 1, place - before)

    def part(text):
        return repr(text[start:place + after])[1:-1] + ('' if place < len(text) else ' (the end)')
    return f'    at character {place} of {len(old)} and {len(new)}\n    - {part(old)}\n    + {part(new)}'
