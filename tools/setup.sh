# Installs what the build and the tests need and is missing. Sourced by run.sh and test.sh.
packages=(build-essential cmake ninja-build pkg-config python3
    juce-modules-source juce-tools libboost-dev libspdlog-dev libssl-dev libcurl4-openssl-dev rapidjson-dev
    libfreetype-dev libfontconfig-dev libpng-dev libjpeg-dev libgdk-pixbuf-2.0-dev
    libx11-dev libxext-dev libxtst-dev libxdamage-dev libxfixes-dev libxrender-dev libxrandr-dev libxinerama-dev libxcursor-dev
    libvncserver-dev libasound2-dev libwebkit2gtk-4.1-dev
    libtesseract-dev tesseract-ocr-chi-sim libfreexl-dev
    fonts-wqy-microhei fonts-arphic-uming fonts-arphic-ukai)
test_packages=(libgtest-dev libgmock-dev libxcb-imdkit-dev xvfb xauth openbox metacity xdotool imagemagick x11-utils x11-xserver-utils)

install_packages()
{
    local missing=()
    for package in "$@"; do
        [ "$(dpkg-query -W -f '${db:Status-Status}' "$package" 2>/dev/null)" = installed ] || missing+=("$package")
    done
    [ ${#missing[@]} -eq 0 ] && return

    local root=() advice="Packages are missing. Install them as root: apt-get install --no-install-recommends ${missing[*]}"
    [ "$(id -u)" -eq 0 ] || root=(sudo)
    if [ ${#root[@]} -gt 0 ] && ! command -v sudo > /dev/null; then
        echo "$advice" >&2
        exit 1
    fi
    echo "Installing ${missing[*]}"
    # Debian may be updating itself, as it does after a start: that takes some minutes. For that, apt-get waits only when it installs.
    local problem
    while problem=$("${root[@]}" env LC_ALL=C apt-get update -qq 2>&1 || true); [[ $problem == *"Could not get lock"* ]]; do sleep 2; done
    [ -z "$problem" ] || echo "$problem" >&2             # one of the machine's sources may be broken, as long as the others have all
    "${root[@]}" env DEBIAN_FRONTEND=noninteractive \
        apt-get install -y -qq --no-install-recommends -o DPkg::Lock::Timeout=600 "${missing[@]}" > /dev/null ||
        { echo "$advice" >&2; exit 1; }
}

# What was built in another folder, by another compiler or on another release of Debian is built anew. What users made in the run folder stays.
drop_outdated_build()
{
    local toolkit; toolkit=$(sed -n 's/^JUCE_DIR:PATH=//p' build/CMakeCache.txt 2> /dev/null || true)        # each release has another one
    if ! grep -qsxF "CMAKE_HOME_DIRECTORY:INTERNAL=$PWD" build/CMakeCache.txt || [ ! -d "$toolkit" ]; then
        rm -f build/CMakeCache.txt build/build.ninja
    fi

    # A compiler refuses headers that its predecessor precompiled. They are made anew, and so is all that needs them.
    local compiler; compiler=$(c++ -print-prog-name=cc1plus)
    if [ -d build/cmake ] && [ -f "$compiler" ]; then
        find build/cmake -name "*.gch" ! -newermc "$compiler" -delete            # c: when it was installed, not when it was made
    fi
}
