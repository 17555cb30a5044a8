import { expect, test } from 'vitest'
import { comparedPath, hostPathWithin, isAtOrIn, isBelow } from './host-path-within.ts'

const [E_ACUTE, E_AND_ACUTE] = ['\u00e9', 'e\u0301']

test.each<[NodeJS.Platform, string, string, string | null]>([
  // A folder's own path, with and without a slash, and a path that only begins like it.
  ['linux', '/a/b', '/a/b', '/'],
  ['linux', '/a/b', '/a/b/', '/'],
  ['linux', '/a/b/', '/a/b/c', '/c'],
  ['linux', '/a/b', '/a/bc', null],
  ['linux', '/a/b', '/a', null],
  ['linux', '/', '/a/b', '/a/b'],
  ['linux', '/', '/', '/'],
  // Steps to the parent folder, and names that only look like one.
  ['linux', '/a/b', '/a/b/../c', null],
  ['linux', '/a/b', '/a/x/../b//./c', '/c'],
  ['linux', '/a/b/../c', '/a/c/d', '/d'],
  ['linux', '/a', '/../../a/b', '/b'],
  ['linux', '/a/b', '/a/b/..c/d', '/..c/d'],
  // Paths without a root, such as those with "~".
  ['linux', '~', '~/a/b', '/a/b'],
  ['linux', '~/a', '~/a/../b', null],
  ['linux', 'a', '../a/b', null],
  ['linux', '', '/a', null],
  ['linux', '/', 'a', null],
  // Upper case and other Unicode forms are different names on some disks, and the same on others.
  ['linux', '/a/b', '/a/B/c', null],
  ['linux', `/a/${E_ACUTE}`, `/a/${E_AND_ACUTE}/c`, null],
  ['linux', '/a/b', '/a/b\\c', null],
  ['darwin', '/Users/Sam', '/users/sam/Docs', '/Docs'],
  ['darwin', `/a/${E_ACUTE.toUpperCase()}`, `/a/${E_AND_ACUTE}/C/${E_AND_ACUTE}`, `/C/${E_AND_ACUTE}`],
  ['darwin', '/a/Straße', '/a/STRASSE/C', '/C'],
  ['darwin', '/Users/sam', '/System/Volumes/Data/Users/sam/a', '/a'],
  ['darwin', '/system/volumes/data/Users', '/Users/sam', '/sam'],
  ['darwin', '/Users', '/System/Volumes/Database/Users', null],
  // Drives, shares, and all the ways in which Windows can spell the same path.
  ['win32', 'C:\\Users', 'c:/users/Sam/x', '/Sam/x'],
  ['win32', 'C:\\', 'C:\\a', '/a'],
  ['win32', 'C:', 'C:\\a', '/a'],
  ['win32', 'C:\\Users', 'D:\\Users', null],
  ['win32', 'C:\\a', 'C:\\a\\..\\b', null],
  ['win32', 'C:\\a', 'C:\\..\\..\\a\\b', '/b'],
  ['win32', 'C:\\a', '\\\\?\\C:\\a\\b', '/b'],
  ['win32', 'C:\\a', '\\\\.\\c:\\a\\b', '/b'],
  ['win32', 'C:\\a', 'C:\\a. .\\b', '/b'],
  ['win32', '\\\\nas\\film', '\\\\NAS\\Film\\a', '/a'],
  ['win32', '\\\\nas\\film\\', '\\\\?\\UNC\\nas\\film\\a', '/a'],
  ['win32', '\\\\nas\\film', '\\\\nas\\films\\a', null],
  ['win32', '\\\\nas\\film', '\\\\nas\\film\\..\\a', '/a'],
  ['win32', 'C:\\', '\\\\?\\Volume{1}\\a', null],
])('on %s, the part of %j inside %j is %j', (platform, root, hostPath, below) => {
  expect(hostPathWithin(root, hostPath, platform)).toBe(below)
  expect([isAtOrIn(root, hostPath, platform), isBelow(root, hostPath, platform)]).toEqual([below !== null, below !== null && below !== '/'])
})

test('a path in its comparable form can be split like any other', () => {
  const forms = [
    comparedPath('/A/./b/', 'linux'),
    comparedPath('/', 'linux'),
    comparedPath('/System/Volumes/Data', 'darwin'),
    comparedPath('//?/C:/Users/Ada.', 'win32'),
    comparedPath('c:', 'win32'),
    comparedPath('\\\\NAS\\film', 'win32'),
  ]
  expect(forms).toEqual(['/A/b', '/', '/', 'c:\\users\\ada', 'c:\\', '\\\\nas\\film\\'])
})
