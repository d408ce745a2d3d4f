#!/usr/bin/env bash
# Installs the packages of packages.txt that are missing. Sourced by demo.sh and test.sh; needs root only when some are.
set -euo pipefail
root=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)

missing=()
while read -r package; do
  dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
done < <(grep -vE '^\s*(#|$)' "$root/packages.txt")

if ((${#missing[@]})); then
  echo "Installing ${#missing[@]} packages: ${missing[*]}"
  as_root=()
  ((EUID == 0)) || as_root=(sudo)
  "${as_root[@]}" apt-get update -qq
  DEBIAN_FRONTEND=noninteractive "${as_root[@]}" apt-get install -y -qq --no-install-recommends "${missing[@]}" >/dev/null
fi

# build <directory> [cmake options ...] -- [targets ...]
build() {
  local directory=$1 options=()
  shift
  while (($#)) && [[ $1 != -- ]]; do
    options+=("$1")
    shift
  done
  cmake -S "$root" -B "$directory" -G Ninja "${options[@]}" >"$directory.log" 2>&1 || { cat "$directory.log"; return 1; }
  cmake --build "$directory" -- "${@:2}"
}
