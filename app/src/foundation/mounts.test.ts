import { expect, onTestFinished, test, vi } from 'vitest';
import { changedAt, isOnNetwork, isSameDisk, knowsOwners, namesOf, readMounts } from './mounts.ts';

const mounts = readMounts(`22 27 0:21 / /sys rw,relatime - sysfs sysfs rw
27 1 254:0 / / rw,relatime - ext4 /dev/vda rw
40 27 254:0 /home /srv/all\\040homes rw,relatime shared:1 - ext4 /dev/vda rw
41 27 8:1 /photos /home/dana/Photos rw - ext4 /dev/sda1 rw
42 27 8:1 / /mnt/disk rw - ext4 /dev/sda1 rw
43 27 0:55 / /mnt/office rw shared:9 - cifs //nas/office rw,vers=3.0
44 27 8:17 / /media/dana/STICK rw,nosuid - vfat /dev/sdb1 rw,uid=1000
45 27 0:56 / /home/dana/studio rw,nosuid - fuse.sshfs studio:photos rw,user_id=1000
`);

test.each([
  ['/srv/all homes/dana/.ssh/id', '/home/dana/.ssh/id'],
  ['/srv/all homes', '/home'],
  ['/home/dana/.ssh/id', '/srv/all homes/dana/.ssh/id'],
  ['/home/dana/Photos/a.jpg', '/mnt/disk/photos/a.jpg'],
  ['/mnt/disk/photos/a.jpg', '/home/dana/Photos/a.jpg'],
  ['/mnt/disk/music'],
  ['/mnt/disks'],
  ['/'],
])('%s is also called %s', (path, ...others) => {
  expect(namesOf(path, mounts)).toEqual([path, ...others]);
});

test('a program in a container calls the same files otherwise', () => {
  const container = readMounts(`70 60 0:80 / / rw - overlay overlay rw
71 70 254:0 /home/dana/shop/db /data rw - ext4 /dev/vda rw
`);
  expect(namesOf('/data/CURRENT', mounts, container)).toEqual([
    '/home/dana/shop/db/CURRENT',
    '/srv/all homes/dana/shop/db/CURRENT',
  ]);
  expect(namesOf('/etc/hosts', mounts, container)).toEqual([]);
});

test('other computers write to a disk in the network; a memory stick knows no owners, and neither tells of changes to old photos', () => {
  const isShared = (path: string) => isOnNetwork(path, mounts);
  expect(['/mnt/office/prices', '/mnt/disk/prices', '/mnt'].map(isShared)).toEqual([true, false, false]);
  const hasOwners = (path: string) => knowsOwners(path, mounts);
  expect(['/media/dana/STICK/prices', '/mnt/disk/prices'].map(hasOwners)).toEqual([false, true]);
  const photo = { ctimeMs: 1000, mtimeMs: 1000 };
  const changed = (path: string) => changedAt(path, photo, mounts);
  const photos = ['/media/dana/STICK/photo', '/home/dana/studio/photo', '/mnt/disk/photo'];
  expect(photos.map(changed)).toEqual([Infinity, Infinity, 1000]);
});

test('a new disk for the home folder counts as the old one, another memory card or a closed encrypted folder doesn’t', () => {
  vi.stubEnv('HOME', '/home/dana');
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(isSameDisk('/home\0old', '/home\0new')).toBe(true);
  expect(isSameDisk('/home\0old', '')).toBe(true);
  expect(isSameDisk('', '/home/dana\0new')).toBe(true);
  expect(isSameDisk('/media/EOS\0one', '/media/EOS\0two')).toBe(false);
  expect(isSameDisk('/home/dana/vault', '/home\0new')).toBe(false);
});
