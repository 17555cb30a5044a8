/*
 * Checks how paths and tab locations become trails, and how a chat's folder is found from a path.
 * The crumbs are flattened to one string by `words`, so that label, path and link are compared
 * together. Paths are plain strings and no disk is read.
 */
import { expect, test } from 'vitest'
import { chatFolderOf, locationCrumbs, pathCrumbs, type Crumb, type TrailLocation } from './crumbs.ts'

/**
 * The places overlap on purpose: "/" contains every other path here, and the cloud folder is
 * inside the home folder. Each result thus depends on which place wins.
 */
const home = '/home/maren'
const volumes = [
  { kind: 'drive', name: 'Disk', path: '/' },
  { kind: 'drive', name: 'Photos', path: '/media/photos' },
  { kind: 'cloud', name: 'Family cloud', path: '/home/maren/Cloud' },
]
/**
 * Writes a crumb as "label (path) →". The brackets are left out for a part without a path, and the
 * arrow for one without a link.
 */
const words = (crumbs: readonly Crumb[]) =>
  crumbs.map(({ label, path, to }) => `${label}${path ? ` (${path})` : ''}${to ? ' →' : ''}`).join(' | ')

// The last part has no arrow, because it is the folder being shown. "~/Cloud/Trips" starts at the
// cloud folder and not at home, while "Choir/Tour" has no root on this computer and so gets
// neither paths nor links.
test.each([
  ['~/Documents/Choir', 'maren (/home/maren) → | Documents (/home/maren/Documents) → | Choir (/home/maren/Documents/Choir)'],
  ['/home/maren/', 'maren (/home/maren)'],
  ['~/Cloud/Trips', 'Family cloud (/home/maren/Cloud) → | Trips (/home/maren/Cloud/Trips)'],
  ['/media/photos/2026', 'Photos (/media/photos) → | 2026 (/media/photos/2026)'],
  ['/usr/bin', 'Disk (/) → | usr (/usr) → | bin (/usr/bin)'],
  ['/', 'Disk (/)'],
  ['Choir/Tour', 'Choir | Tour'],
])('%s starts at the place that the person knows', (path, crumbs) => {
  expect(words(pathCrumbs(path, { home, volumes }))).toBe(crumbs)
})

// The id is the first name below a parent: "2027-05-01-tour-a1" from
// ".../w1/2027-05-01-tour-a1/plans/May.md".
test('a file of a chat is shown in the folder with the name of its chat', () => {
  const parents = [`${home}/.tesselwick/work/w1`, '/data/temp']
  const chat = chatFolderOf(`${parents[0]}/2027-05-01-tour-a1/plans/May.md`, parents)
  expect(chat).toEqual({ id: '2027-05-01-tour-a1', path: `${parents[0]}/2027-05-01-tour-a1` })
  // The chat's folder is inside both "/" and the home folder, yet the trail starts there, because
  // the innermost named place counts.
  const shown = pathCrumbs(`${chat!.path}/plans/May.md`, {
    home,
    volumes: [...volumes, { kind: 'chat', name: 'Spring tour', path: chat!.path }],
  })
  expect(shown.map(({ label }) => label)).toEqual(['Spring tour', 'plans', 'May.md'])
  // A parent itself names no chat, and the home folder is outside both parents.
  expect([parents[0]!, home].map((path) => chatFolderOf(path, parents))).toEqual([undefined, undefined])
})

// "/" has no name of its own, so without a volume it gives no crumb. "~" can't be expanded without
// a home folder and stays a plain name without a link.
test('a path shows its own names until the places are known', () => {
  expect(words(pathCrumbs('/'))).toBe('')
  expect(words(pathCrumbs('/usr/bin'))).toBe('usr (/usr) → | bin (/usr/bin)')
  expect(words(pathCrumbs('~/x'))).toBe('~ | x')
})

// "C:" and the share have no volume here, so their labels come from the root itself without its
// final backslash, while the path keeps it.
test('Windows paths start with their drive or share', () => {
  const windows = { home: 'C:\\Users\\Maren', volumes: [{ kind: 'drive', name: 'Backup (D:)', path: 'D:\\' }] }
  expect(words(pathCrumbs('~\\Music', windows))).toBe('Maren (C:\\Users\\Maren) → | Music (C:\\Users\\Maren\\Music)')
  expect(words(pathCrumbs('D:\\2026\\May', windows))).toBe('Backup (D:) (D:\\) → | 2026 (D:\\2026) → | May (D:\\2026\\May)')
  expect(words(pathCrumbs('C:\\Temp', windows))).toBe('C: (C:\\) → | Temp (C:\\Temp)')
  expect(words(pathCrumbs('\\\\nas\\team\\plans', windows))).toBe('\\\\nas\\team (\\\\nas\\team\\) → | plans (\\\\nas\\team\\plans)')
})

// When items are picked, their count becomes the last part, so the folder before it turns into a
// link. An empty path leaves only the count.
test.each<[TrailLocation, string]>([
  [{ kind: 'app', name: 'Calendar' }, 'Apps → | Calendar'],
  [{ kind: 'chat', title: 'Tour' }, 'Tour'],
  [{ kind: 'folder', path: '~/Documents', picked: 3 }, 'maren (/home/maren) → | Documents (/home/maren/Documents) → | 3 items'],
  [{ kind: 'folder', path: '', picked: 2 }, '2 items'],
  [{ kind: 'folder', path: 'recents:' }, 'Recents'],
  [{ kind: 'page' }, ''],
])('%o is shown as a trail', (location, crumbs) => {
  expect(words(locationCrumbs(location, { home, volumes }))).toBe(crumbs)
})
