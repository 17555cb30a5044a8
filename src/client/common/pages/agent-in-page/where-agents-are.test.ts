import { expect, test } from 'vitest'
import { hostGroupOf } from '../../../../shared/tab-groups.ts'
import type { WindowTab } from '../../tabs/model/window-tab.ts'
import { inUse, latestTab, pagesBeside } from './where-agents-are.ts'

test('the page of an HTML file is followed like any other in its chat', () => {
  const tabs: WindowTab[] = [
    { id: 'file', kind: 'screen', href: '/files?file=/tour.html', group: 'chat' },
    { id: 'hosted', kind: 'page', group: hostGroupOf('file') },
    { id: 'site', kind: 'page', group: 'chat' },
    { id: 'other', kind: 'page', group: 'other-chat' },
  ]
  expect(pagesBeside('chat', tabs).map(({ id }) => id)).toEqual(['hosted', 'site'])
})

test('a session’s page is the one in which it last did something', () => {
  const tabs = ['a', 'b', 'c']
  expect(latestTab(tabs, [5, 9, 9])).toBe('b')
  expect(latestTab(tabs, [undefined, undefined, 0])).toBe('c')
  expect([latestTab(tabs, [undefined, undefined, undefined]), latestTab([], [])]).toEqual([undefined, undefined])
})

test('a page has the agent’s mark while one works in it, but not for earlier work', () => {
  const readings = [
    { revision: 1, inUse: true, lastAt: 100 },
    { revision: 1, inUse: true, lastAt: 200 },
    { revision: 1, inUse: false, lastAt: 300 },
    undefined,
  ]
  const ids = ['a', 'b', 'c', 'd']
  expect(inUse(ids, readings, 150)).toEqual(new Set(['b']))
  expect(inUse(ids, readings, 0)).toEqual(new Set(['a', 'b']))
  // Returns the same object for all empty results, so that nothing is drawn again.
  expect(inUse(ids, readings, 400)).toBe(inUse([], [], 0))
})
