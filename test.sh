#!/bin/bash
# Builds everything and runs the tests, on a virtual display.
set -eu
cd "$(dirname "$(readlink -f "$0")")"

. tools/setup.sh
install_packages "${packages[@]}" "${test_packages[@]}"
drop_outdated_build

cmake --preset release -DTARNWICK_TESTS=ON -DTARNWICK_STRICT="${CI:-OFF}" > /dev/null
ninja -C build
ctest --test-dir build --output-on-failure -j "${TEST_JOBS:-4}" "$@"
