// A MountedDisk is a small disk with a file system of its own, in the machine that with_disks.sh prepares. It can be
// pulled out and come back, and a share can be out of reach.
#pragma once

#include <cstdlib>
#include <gtest/gtest.h>
#include <string>

namespace orva::test {

struct FileSystem {
  const char* name;
  const char* format; // $disk is a device, $point the mount point
  const char* mount;
};
inline void PrintTo(const FileSystem& system, std::ostream* out) { *out << system.name; }

inline constexpr FileSystem Ext4 = {"ext4", "mkfs.ext4 -q -F -m 0 $disk", "mount $disk $point"},
                            Exfat = {"exfat", "mkfs.exfat $disk", "mount -t exfat $disk $point"},
                            Fat32 = {"fat32", "mkfs.vfat -F 32 $disk", "mount -t vfat $disk $point"},
                            Ntfs = {"ntfs", "mkntfs -Q -F $disk", "ntfs-3g $disk $point"},
                            Smb = {"smb", Ext4.format,
                                   "mount $disk /srv/disk && mount -t cifs //127.0.0.1/disk $point -o guest"},
                            Nfs = {"nfs", Ext4.format,
                                   "mount $disk /srv/disk && exportfs -ra && mount -t nfs4 127.0.0.1:/ $point"};

class MountedDisk {
 public:
  explicit MountedDisk(const FileSystem& system) : system(system) {
    EXPECT_TRUE(Run("echo 1 >/sys/bus/pseudo/drivers/scsi_debug/add_host; $await; " + std::string(system.format)));
    EXPECT_TRUE(Run(system.mount));
  }
  ~MountedDisk() { Run("umount -l $point; umount -l /srv/disk; echo -1 >/sys/bus/pseudo/drivers/scsi_debug/add_host"); }
  MountedDisk(const MountedDisk&) = delete;

  std::string File(const std::string& name) const { return "/mnt/disk/" + name; }
  void PullOut() { Run("echo 1 >/sys/block/${disk#/dev/}/device/delete"); }
  void Insert() { EXPECT_TRUE(Run("umount -l $point; $await; " + std::string(system.mount))); }
  // Until a share is back, this process can't start another: that would wait for the share.
  void LoseReach(int seconds) {
    Run("(ip link set lo down; sleep " + std::to_string(seconds) + "; ip link set lo up) & true");
  }

 private:
  static bool Run(std::string command) {
    constexpr std::string_view Await = "$await",
                               Waits =
                                   "for time in $(seq 300); do disk=$(ls /dev/sd?) && break; sleep 0.1; "
                                   "for host in /sys/class/scsi_host/*; do echo - - - >$host/scan; done; done";
    if (const size_t at = command.find(Await); at != command.npos) command.replace(at, Await.size(), Waits);
    return std::system(("exec >/dev/null 2>&1; point=/mnt/disk disk=$(ls /dev/sd?); " + command).c_str()) == 0;
  }

  const FileSystem system;
};

} // namespace orva::test
