#!/bin/bash
# Builds the program if something has changed, and starts it. Arguments go to the program.
set -eu
cd "$(dirname "$(readlink -f "$0")")"

if [ -z "${DISPLAY:-}" ]; then
    echo "Tarnwick needs a display: start it from a desktop session, or set DISPLAY. CONTRIBUTING.md tells how to see it without one." >&2
    exit 1
fi

if ! mkdir -p build 2> /dev/null || { [ ! -w . ] && [ ! -w build ]; }; then
    echo "Nothing can be written to $PWD/build. Copy the project to a folder that you can write to." >&2
    exit 1
fi
if [ ! -w build ]; then                                  # after a start with sudo, for instance
    echo "The build belongs to $(stat -c %U build). Take it over with: sudo chown -R $(id -un) build" >&2
    exit 1
fi

exec {turn}< build                                       # two builds at once would write over each other's files
flock -n $turn || { echo "Another start is still building. This one goes on after it."; flock $turn || true; }

. tools/setup.sh
install_packages "${packages[@]}"
drop_outdated_build

[ -f build/build.ninja ] || cmake --preset release -DTARNWICK_TESTS=OFF > /dev/null
if [ ! -x build/Tarnwick/Tarnwick ]; then
    echo "Building Tarnwick. This takes some minutes the first time."
fi
NINJA_STATUS='[%p] ' ninja -C build program              # says how far it is
exec build/Tarnwick/Tarnwick "$@" {turn}<&-
