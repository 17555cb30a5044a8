/*
 * Checks how typed or pasted text becomes an absolute path, and what is then found there. The
 * table needs no files, because home, platform and temporary folder are passed in. The last test
 * creates real entries in a home from the fixture and looks them up.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { createHome } from './folders.fixture.ts'
import { hostPathFromTyped, locateComputerPath } from './typed-path.ts'

/**
 * `tmp` only matters on Windows, where `/tmp` is translated to it.
 */
const linux = { home: '/home/ann', platform: 'linux' as const, tmp: '/tmp' }
const mac = { home: '/Users/ann', platform: 'darwin' as const, tmp: '/tmp' }
const windows = { home: 'C:\\Users\\Ann', platform: 'win32' as const, tmp: 'C:\\Temp' }

// `undefined` means that the text is no absolute path: `\Users` on Windows lacks a drive.
// `/System/Volumes/Data` is only cut off before a whole folder name, so `Userspace` keeps it
// although it starts with `Users`.
test.each([
  [linux, " '/home/ann/a b/' ", '/home/ann/a b'],
  [linux, '/home/ann/My\\ files/\\(1\\)', '/home/ann/My files/(1)'],
  [linux, '/a/./b/../c//', '/a/c'],
  [linux, '/', '/'],
  [linux, '~', '/home/ann'],
  [linux, 'file:///~/x%20y', '/home/ann/x y'],
  [linux, 'FILE:///etc/hosts', '/etc/hosts'],
  [linux, 'file://nas/film', undefined],
  [linux, 'file:///%', undefined],
  [linux, '~bob/x', undefined],
  [linux, 'notes.md', undefined],
  [linux, '""', undefined],
  [mac, '/System/Volumes/Data/Users/ann', '/Users/ann'],
  [mac, '/System/Volumes/Data/Userspace', '/System/Volumes/Data/Userspace'],
  [windows, '/c/Users', 'C:\\Users'],
  [windows, '/D', 'D:\\'],
  [windows, 'c:', 'c:\\'],
  [windows, '/TMP/x/y', 'C:\\Temp\\x\\y'],
  [windows, '~/Music', 'C:\\Users\\Ann\\Music'],
  [windows, '"C:/Users/Ann/"', 'C:\\Users\\Ann'],
  [windows, '\\Users', undefined],
  [windows, '/etc/hosts', undefined],
  [windows, '\\\\nas\\film\\a b', '\\\\nas\\film\\a b'],
  [windows, 'file://nas/film/a%20b', '\\\\nas\\film\\a b'],
  [windows, 'file:///C:/a', 'C:\\a'],
])('on $platform, %s is interpreted correctly', (typist, words, path) => {
  expect(hostPathFromTyped(words, typist)).toBe(path)
})

test('a typed path leads to its target, or to the closest existing folder', async () => {
  const { at, services } = createHome()
  mkdirSync(at('a b'))
  writeFileSync(at('a b/notes'), '')
  const locate = (words: string) => locateComputerPath(words, services)
  expect(await locate('"~/a b/"')).toEqual({ kind: 'folder', path: at('a b') })
  expect(await locate('~/a\\ b/notes')).toEqual({ kind: 'file', path: at('a b/notes') })
  expect(await locate('~/a b/gone/x')).toEqual({ kind: 'missing', path: at('a b/gone/x'), nearest: at('a b') })
  // `notes` is a file, so nothing can lie below it. That counts as missing too, and the nearest
  // folder is the one around the file.
  expect(await locate('~/a b/notes/x')).toEqual({ kind: 'missing', path: at('a b/notes/x'), nearest: at('a b') })
  // A relative name fails before the disk is asked, and comes back trimmed.
  expect(await locate(' notes ')).toEqual({ kind: 'failed', path: 'notes' })
})
