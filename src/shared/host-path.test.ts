/*
 * Checks the path functions on plain strings, without touching a disk, so POSIX, drive-letter and
 * network-share notation can be tested on one machine. The tables run one test per row, and
 * several checks compare functions with each other rather than with a fixed value.
 */
import { expect, test } from 'vitest'
import {
  displayHostPath,
  displayPath,
  folderLabel,
  folderOf,
  isFolderPath,
  joinHostPath,
  nameOf,
  nameOfPath,
  relativeHostPath,
} from './host-path.ts'
import { osConventions } from './os-conventions.ts'

test.each([
  ['/home/ann/a b.txt', 'a b.txt', '/home/ann'],
  ['/home/ann/', 'ann', '/home'],
  ['/home', 'home', '/'],
  ['/', '', '/'],
  ['/a\\b', 'a\\b', '/'],
  ['~/notes', 'notes', '~'],
  ['C:\\Users\\Ann\\', 'Ann', 'C:\\Users'],
  ['C:\\Users', 'Users', 'C:\\'],
  ['C:/Users/Ann', 'Ann', 'C:/Users'],
  ['C:\\', '', 'C:\\'],
  ['\\\\nas\\film\\a.mkv', 'a.mkv', '\\\\nas\\film\\'],
])('%s is called %j and is in %s', (path, name, folder) => {
  // A root has an empty last name, so nameOf falls back to the whole path: "/" gives "" from
  // nameOfPath but "/" from nameOf.
  expect([nameOfPath(path), folderOf(path), nameOf(path)]).toEqual([name, folder, name || path])
})

test.each([
  ['/home/ann/.local/share/Trash/files', 'Trash'],
  ['/media/stick/.Trash-1000/files/', 'Trash'],
  ['/media/stick/.Trash/1000/files', 'Trash'],
  ['/Users/ann/.Trash', 'Trash'],
  ['C:\\$Recycle.Bin\\S-1-5-21', 'Trash'],
  ['/home/ann/.local/share/Trash/files/trip', 'trip'],
  ['/home/ann/files', 'files'],
])('the folder %s is called %s in messages', (path, label) => {
  // The trash has a different name depending on the system's conventions, so "Trash" in the table
  // is just a marker. A folder inside the trash, such as "trip", keeps its own name because the
  // pattern must match at the end of the path.
  expect(folderLabel(path)).toBe(label === 'Trash' ? osConventions().trash : label)
})

test.each([
  ['/home/ann', '/home/ann/a/b', 'a/b'],
  ['/home/ann/', '/home/ann', ''],
  ['/home/ann', '/home/anna', undefined],
  ['/home/Ann', '/home/ann/a', undefined],
  ['/', '/etc', 'etc'],
  ['C:\\', 'c:\\Users\\Ann', 'Users\\Ann'],
  ['C:\\Users', 'c:\\users\\Ann', 'Ann'],
])('from %s to %s it is %j', (root, path, below) => {
  expect(relativeHostPath(root, path)).toBe(below)
  expect(below === undefined || joinHostPath(root, below).toLowerCase() === path.toLowerCase()).toBe(true)
})

test('a path in the home folder is written relative to it', () => {
  const shown = [
    displayHostPath('/home/ann/a', '/home/ann'),
    displayHostPath('/home/ann', '/home/ann/'),
    displayHostPath('/home/anna', '/home/ann'),
    displayHostPath('C:\\Users\\Ann\\a', 'C:\\Users\\Ann'),
    displayHostPath('/etc', '/'),
    displayPath('/home/ann/a/', '/home/ann'),
  ]
  // "/etc" stays as it is because a home of "/" is a root without a name, and "/home/anna" because
  // it merely begins with the same letters.
  expect(shown).toEqual(['~/a', '~', '/home/anna', '~\\a', '/etc', '~/a'])
  expect(['/a/', '/a\\', 'C:\\a\\', '/a'].map(isFolderPath)).toEqual([true, false, true, false])
  expect(joinHostPath('C:\\Users', 'Ann/notes')).toBe('C:\\Users\\Ann\\notes')
})
