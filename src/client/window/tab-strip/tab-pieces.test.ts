import { expect, test } from 'vitest'
import { linkTargetOf } from '../../common/links/targets/open-target.ts'
import type { ScreenTab } from '../../common/tabs/model/window-tab.ts'
import { stepOf, stepStackOf } from '../../common/tabs/tab-steps.ts'
import { dropSurface, putSurface, surfaceLocation } from '../../common/tabs/tab-surface.ts'

test.each([
  ['  ', undefined, { kind: 'stay' }],
  ['#prices', '/home/me', { kind: 'stay' }],
  ['JavaScript:alert(1)', undefined, { kind: 'none' }],
  ['java\nscript:alert(1)', '/home/me', { kind: 'none' }],
  ['DATA:text/html,x', undefined, { kind: 'none' }],
  ['blob:https://a.example/1', undefined, { kind: 'none' }],
  ['https://a.example/b?c#d', undefined, { kind: 'page', url: 'https://a.example/b?c#d' }],
  ['file:///home/me/a%20b.md', undefined, { kind: 'file', path: '/home/me/a b.md' }],
  ['notes.md?raw#top', '/home/me/C#/50%', { kind: 'file', path: '/home/me/C#/50%/notes.md' }],
  ['../notes.md', '/home/me/', { kind: 'file', path: '/home/notes.md' }],
  ['notes.md', '/', { kind: 'file', path: '/notes.md' }],
  ['notes.md', undefined, { kind: 'none' }],
])('the address %j in %j leads to %j', (address, base, target) => {
  expect(linkTargetOf(address, base)).toEqual(target)
})

const folder = { hostPath: '/mnt/tour', walked: '~/Tour' }
test.each([
  [{ kind: 'file', name: 'a', path: '/a' }, {}, { kind: 'file', name: 'a', path: '/a' }],
  [{ kind: 'file', name: 'a', path: '/a' }, { picked: { count: 3 } }, { kind: 'folder', path: '', picked: 3 }],
  [
    { kind: 'file', name: 'a', path: '/a' },
    { picked: { count: 3, folder } },
    { kind: 'folder', path: '~/Tour', hostPath: '/mnt/tour', picked: 3 },
  ],
  [{ kind: 'folder', path: '~' }, { walked: folder }, { kind: 'folder', path: '~' }],
  [
    { kind: 'folder', path: '~' },
    { view: { screen: 'computer', folder: { display: '/home/me' } }, finder: { selected: [{ path: '/home/me/a' }] } },
    { kind: 'folder', path: '/home/me', selected: '/home/me/a' },
  ],
  [
    { kind: 'folder', path: '~' },
    { view: { screen: 'computer', folder: { display: '/home/me' } }, walked: folder, finder: { selected: [{ path: 'a' }, { path: 'b' }] } },
    { kind: 'folder', path: '~/Tour', hostPath: '/mnt/tour' },
  ],
] as const)('a tab at %j whose screen reports %j is at %j', (location, facts, expected) => {
  expect(surfaceLocation(location, facts)).toEqual(expected)
})

test('a screen that is removed only removes its own information', () => {
  const [first, second] = [{ screen: 'home' }, { screen: 'apps' }]
  const said = putSurface(putSurface({}, 'tab', 'view', first), 'tab', 'view', second)
  expect(dropSurface(said, 'tab', 'view', first)).toBe(said)
  expect(dropSurface(said, 'tab', 'view', second)).toEqual({})
})

test('back goes through the page, the screen and earlier visits, and from a site out into its tab', () => {
  const tab: ScreenTab = { id: 'a', kind: 'screen', href: '/files', history: { entries: ['/new-tab', '/files'], index: 1 } }
  const visited = { ...tab, history: { entries: ['/files'], index: 0 }, past: [{ id: 'b', kind: 'screen' as const, href: '/new-tab' }] }
  const back = (...of: Parameters<typeof stepStackOf>) => stepOf(stepStackOf(...of), 'back')
  const outer = (canGoBack: boolean, canGoForward = false) => ({ canGoBack, canGoForward })
  expect(back(tab, { guest: { canGoBack: true, canGoForward: false } })).toBe('guest')
  expect([back(tab), stepOf(stepStackOf(tab), 'forward')]).toEqual(['screen', undefined])
  expect(back(visited)).toBe('visits')
  expect([back(visited, { outer: outer(true) }), back(visited, { outer: outer(false) })]).toEqual(['outer', undefined])
  expect(back(undefined, { outer: outer(true) })).toBe('outer')
  expect(stepOf(stepStackOf(tab, { outer: outer(false, true) }), 'forward')).toBe('outer')
})
