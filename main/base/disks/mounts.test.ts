import { mountOf, mountsIn } from '@tesselwick/workspace/lib/files/mount-table.ts'
import { expect, test } from 'vitest'
import { isOnOtherDisk, otherDisks, shownDisks } from './mounts.ts'

const TABLE = `21 27 0:20 / /proc rw shared:12 - proc proc rw
27 1 8:1 / / rw,relatime shared:1 - ext4 /dev/sda1 rw
28 27 8:2 / /home rw - ext4 /dev/sda2 rw
29 27 8:3 / /boot/efi rw - vfat /dev/sda3 rw
30 27 8:2 /anna/Music /srv/music rw - ext4 /dev/sda2 rw
31 27 0:50 / /run/user/1000 rw - tmpfs tmpfs rw
32 27 8:17 / /media/anna/Holiday\\040photos rw - exfat /dev/sdb1 rw
33 28 0:60 / /home/anna/Server rw - cifs //server/share rw
36 28 0:62 / /home/anna/.cache/remote rw - cifs //server/cache rw
34 27 8:33 / /data rw - ext4 /dev/sdc1 rw
35 34 0:61 / /data rw - fuse.sshfs anna@host:/ rw
`

test('the mount table tells which disks are the person’s, which are shown, and on which a file is', () => {
  const all = mountsIn(TABLE)
  const places = (found: typeof all) => found.map(({ at, source }) => [at, source])
  expect(places(otherDisks(['/home/anna', '/tmp'], all))).toEqual([
    ['/data', 'anna@host:/'],
    ['/home/anna/.cache/remote', '//server/cache'],
    ['/home/anna/Server', '//server/share'],
    ['/media/anna/Holiday photos', '/dev/sdb1'],
  ])
  expect(places(otherDisks(['/home/anna', '/data/Tesselwick'], all))).not.toContainEqual(['/data', 'anna@host:/'])
  expect(places(shownDisks(['/home/anna', '/run'], all))).toEqual([['/home/anna/Server', '//server/share']])
  expect(['/home/anna/Server/a', '/home/anna/Servers'].map((at) => mountOf(at, all)?.at)).toEqual(['/home/anna/Server', '/home'])
})

test.each<[NodeJS.Platform, string, boolean]>([
  ['linux', '/data/Taxes', true],
  ['linux', '/database', false],
  ['darwin', '/Volumes/Stick/Taxes', true],
  ['darwin', '/Users/anna', false],
  ['win32', 'D:\\Taxes', true],
  ['win32', '\\\\server\\share\\Taxes', true],
  ['win32', 'c:\\Users\\anna', false],
])('on %s, %s is on another disk: %s', (platform, place, expected) => {
  expect(isOnOtherDisk(place, ['/data'], platform)).toBe(expected)
})
