#!/usr/bin/env bash
# Runs a command that makes disks with scsi_debug and mounts them, in the machine of with_kernel.sh. An SMB and an NFS
# server show what is mounted at /srv/disk.
set -euo pipefail
PATH=$PATH:/usr/sbin:/sbin
modprobe -a sd_mod ext4 exfat vfat nls_cp437 nls_ascii nls_utf8 fuse nfsd nfsv4 \
  cifs ccm gcm cmac sha512_generic ghash-generic hmac md5 aes_generic ctr
modprobe scsi_debug dev_size_mb=40 add_host=0 per_host_store=1
mkdir -p /srv/disk /mnt/disk /run/samba /var/lib/samba/private /var/cache/samba /var/log/samba /var/lib/nfs/v4recovery
cat >/tmp/smb.conf <<'END'
[global]
map to guest = Bad User
guest account = root
smb ports = 445
interfaces = lo
bind interfaces only = yes
disable spoolss = yes
load printers = no
[disk]
path = /srv/disk
guest ok = yes
read only = no
force user = root
END
smbd -D -s /tmp/smb.conf
echo '/srv/disk *(rw,no_root_squash,insecure,fsid=0,no_subtree_check)' >/etc/exports
mount -t nfsd none /proc/fs/nfsd
touch /var/lib/nfs/etab /var/lib/nfs/rmtab
rpc.mountd -N 3
rpc.nfsd -N 3 4
echo Y >/proc/fs/nfsd/v4_end_grace # else no file can be made for 90 seconds
exec "$@"
