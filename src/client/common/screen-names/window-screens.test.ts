/*
 * Tests what a window says about an address: the location above a tab, the name of a folder and
 * the title of a tab, and also which project a link means. The names that addresses lack, such as
 * chat titles and volumes, are passed in as small objects.
 */
import { expect, test } from 'vitest'
import { osConventions } from '../../../shared/os-conventions.ts'
import { projectOfLink } from '@tesselwick/shared/project-names.ts'
import { folderTitle } from './files.tsx'
import { screenLocation, screenPresentation } from './window-screens.tsx'

const SESSION = 'ses_01JAAAAAAAAAAAAAAAAAAAAAAA'
const CHAT = '2026-10-14-plans-x1'
const { computer } = osConventions()

// `/apps/constructor` has a slug that plain objects inherit as a property, so a lookup must not
// take the inherited value for an app. `/release-notes` defines no location and therefore falls
// back to `newTab`.
test.each<[string, object]>([
  ['/apps/mail', { kind: 'app', name: 'Mail', site: 'mail.test' }],
  ['/apps/other', { kind: 'app', name: 'other' }],
  ['/apps/constructor', { kind: 'app', name: 'constructor' }],
  [`/chats/${CHAT}`, { kind: 'chat', title: 'Plans' }],
  ['/files?file=/C%23/a.md', { kind: 'file', name: 'a.md', path: '/C#/a.md' }],
  ['/files?root=/x&path=y/z', { kind: 'folder', path: '/x/y/z' }],
  [`/tasks/${SESSION}`, { kind: 'task', title: 'Task' }],
  ['/extensions', { kind: 'screen', screen: 'extensions' }],
  ['/activity', { kind: 'screen', screen: 'activity' }],
  ['/release-notes', { kind: 'newTab' }],
])('%s is at %j', (href, location) => {
  const names = { appsBySlug: { mail: { title: 'Mail', name: 'mail', site: 'mail.test' } }, chatTitles: { [CHAT]: 'Plans' } }
  expect(screenLocation(href, names)).toEqual(location)
})

// The volume is listed as `/media/disk`, and a slash at the end of the root must not hide its
// name.
test.each([
  ['recents:', '', 'Recents'],
  ['computer:', '', computer],
  ['/', '', computer],
  ['C:\\', '', computer],
  ['C:\\', 'Work', 'Work'],
  ['/media/disk/', '', 'Photos'],
  ['/media', 'disk/a', 'a'],
])('the folder %s%s is called %s', (root, path, title) => {
  expect(folderTitle({ root, path }, { volumes: [{ name: 'Photos', path: '/media/disk' }] })).toBe(title)
})

// No screen matches `/nowhere`, so `windowScreenAt` returns the new tab for it.
test('every screen has a title', () => {
  expect(['/activity', '/browser', '/new-tab', '/nowhere'].map((href) => screenPresentation(href).title)).toEqual([
    'Activity',
    'Browser',
    'New tab',
    'New tab',
  ])
})

// `b` is the name of the first project and the id of the second, and the id wins.
test('a project is addressed by its id or its name while it exists', () => {
  const projects = [{ id: 'a', name: 'b' }, { id: 'b', name: 'x' }, { id: 'c', name: 'old', retired: true }] // prettier-ignore
  expect(['b', 'x', 'old'].map((name) => projectOfLink(projects, name)?.id)).toEqual(['b', 'b', undefined])
})
