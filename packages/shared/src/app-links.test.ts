import { expect, test } from 'vitest'
import { filePathOfTesselwickLink, tesselwickLinkOf, tesselwickUrlOf } from './app-links.ts'

test.each([
  ['tesselwick://chat/2026-10-14-plans-x1', { href: '/chats/2026-10-14-plans-x1', kind: 'chat', name: '2026-10-14-plans-x1' }],
  ['tesselwick://SETTINGS/grok-account', { href: '/settings/grok-account', kind: 'settings', name: 'grok-account' }],
  ['tesselwick://project/My%20%231/', { href: '/projects/My%20%231', kind: 'project', name: 'My #1' }],
  ['tesselwick://chat', undefined],
  ['tesselwick://chat/a/b', undefined],
  ['tesselwick://chat/a%2Fb', undefined],
  ['tesselwick://chat/..', undefined],
  ['tesselwick://constructor/x', undefined],
  ['https://chat/x', undefined],
  ['tesselwick://skill/%', undefined],
])('%s names %o', (address, link) => {
  expect(tesselwickLinkOf(address)).toEqual(link)
})

test.each([
  ['tesselwick://file/~/notes/a%20b.html', '~/notes/a b.html'],
  ['tesselwick://file/Users/me/C#/why?.md', '/Users/me/C#/why?.md'],
  ['tesselwick://file/Users/me/a.html#top', '/Users/me/a.html'],
  ['tesselwick://file/a/../b', '/a/../b'],
  ['tesselwick://file/C:/Users/a.md', '/C:/Users/a.md'],
  ['tesselwick://file/tmp/100%.png', '/tmp/100%.png'],
  ['tesselwick://file/', undefined],
  ['tesselwick://chat/a', undefined],
])('%s names the file %s', (address, path) => {
  expect(filePathOfTesselwickLink(address)).toBe(path)
})

test.each([
  ['/apps/mail?tab=1', 'tesselwick://app/mail'],
  ['/projects/My%20%231', 'tesselwick://project/My%20%231'],
  ['/apps', undefined],
  ['/files?file=a', undefined],
])('the screen %s has the public address %s', (href, url) => {
  expect(tesselwickUrlOf(href)).toBe(url)
})
