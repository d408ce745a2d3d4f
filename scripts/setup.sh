#!/usr/bin/env bash
# The scripts source these shared functions.
set -euo pipefail
root=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)

# packages_of <group> prints the group's lines in packages.txt that are for this version of Debian.
packages_of() {
  awk -v heading="$1:" -v version="$(. /etc/os-release && echo "($VERSION_ID)")" '
    $1 == "##" { inside = $2 == heading }
    inside && /^[a-z0-9]/ && (!/\)$/ || $NF == version) { sub(/ \(.*/, ""); print }' "$root/packages.txt"
}

# need_packages <group> ... installs what is missing of the groups, and needs root only then.
need_packages() {
  local group line states missing=() as_root=()
  for group; do
    while read -r line; do
      states=$(dpkg-query -W -f='${Status}\n' ${line//|/} 2>/dev/null) || true
      [[ $states == *'ok installed'* ]] || missing+=("${line%% *}")
    done < <(packages_of "$group")
  done
  ((${#missing[@]})) || return 0

  echo "Installing ${#missing[@]} packages and all that they depend on: ${missing[*]}"
  if ((EUID != 0)); then
    as_root=(sudo)
    command -v sudo >/dev/null || {
      echo "That needs root, and there is no sudo. As root, run: $root/scripts/install_packages.sh ${missing[*]}" >&2
      return 1
    }
  fi
  "${as_root[@]}" "$root/scripts/install_packages.sh" "${missing[@]}"
}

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

# with_network_rights <command ...> runs a command that makes network namespaces, as tests and benchmarks of multicast
# and calls do. A user who is not root has that right inside a user namespace, where the system allows one. The servers
# and nft are in sbin.
with_network_rights() {
  local launcher=(unshare --map-current-user --keep-caps)
  ((EUID != 0)) && "${launcher[@]}" unshare --net true 2>/dev/null || launcher=()
  PATH=$PATH:/usr/sbin:/sbin "${launcher[@]}" "$@"
}
