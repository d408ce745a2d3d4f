#!/usr/bin/env bash
# Installs Debian packages as root, without starting or enabling the services that come with them: the tests and
# benchmarks run their own nginx or kamailio. Services that the machine had before stay as they are.
#   scripts/install_packages.sh <package> ...
set -euo pipefail
policy=/usr/sbin/policy-rc.d

# Lists the links that start a service at boot, under systemd and under SysV init.
boot_links() {
  shopt -s nullglob
  find /etc/systemd/{system,user}/ /etc/rc[2-5].d/S* -type l 2>/dev/null | sort || true
}

# Packages ask the policy before they start a service. Ours only refuses this run, so that it does no harm to another
# installation, or if we are killed and leave it behind.
forbid_starts() {
  grep -qs ORVA_INSTALLING $policy && return
  [[ ! -e $policy ]] || mv $policy $policy.before-orva
  cat >$policy <<END
#!/bin/sh
[ -z "\$ORVA_INSTALLING" ] || exit 101
[ ! -x $policy.before-orva ] || exec $policy.before-orva "\$@"
END
  chmod 755 $policy
}

restore_policy() {
  rm -f $policy
  [[ ! -e $policy.before-orva ]] || mv $policy.before-orva $policy
}

disable_new_services() {
  local link
  for link in $(comm -13 <(echo "$links_before") <(boot_links)); do
    [[ -L $link ]] || continue # it went with another link of its service
    case $link in
      /etc/rc*) update-rc.d "${link##*/S??}" disable ;;
      *) rm "$link" ;;
    esac
  done
  [[ ! -d /run/systemd/system ]] || systemctl daemon-reload
}

# Of all that apt prints, this shows the sizes, and a line for each tenth of the download and of the installation.
show_progress() {
  local line shown=
  local -A stages=([dl]=Downloaded [pm]=Installed)
  while read -r line; do
    if [[ $line =~ ^(dl|pm)status:.*:([1-9][0-9]+)\.[0-9]+: ]]; then
      line="${stages[${BASH_REMATCH[1]}]} $((BASH_REMATCH[2] / 10 * 10)) %"
    elif [[ $line != *' newly installed, '* && $line != 'Need to get '* && $line != 'After this operation, '* ]]; then
      continue
    fi
    [[ $line == "$shown" ]] || echo "  $line"
    shown=$line
  done
}

links_before=$(boot_links)
forbid_starts
trap 'restore_policy; disable_new_services' EXIT
export ORVA_INSTALLING=1 DEBIAN_FRONTEND=noninteractive NEEDRESTART_SUSPEND=1 LC_ALL=C
apt-get update -qq
apt-get install -y --no-install-recommends --no-remove -o DPkg::Lock::Timeout=300 -o APT::Status-Fd=1 "$@" | show_progress
