/*
 * Drives the tab operations against kept state written to a temporary folder, with no routers
 * drawn. Each window gets a store of its own, so a change made in one reaches another only through
 * the kept state that the launched app holds. The tests seed `layout.json` before launching, act
 * through the windows, then quit before they read the file or launch again from the same folder.
 */
import { atom, createStore } from 'jotai'
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { launchWindows } from '../../../../../tests/windows/kept-windows.ts'
import { settled } from '../../../../../tests/windows/open-window.ts'
import type { TestWindow } from '../../../../../tests/windows/open-window.ts'
import { tabsIn } from '../model/group-model.ts'
import { createWindowTabsAtom } from './window-tabs-atom.ts'
import { createWindowTabs } from './window-tabs.ts'

const [ONE, TWO] = ['2026-10-14-plans-x1', '2026-10-15-trip-x2']

/** A window that shows a chat. */
function tabsOf({ kept }: TestWindow, chat: string) {
  const store = createStore()
  const tabs = createWindowTabsAtom(kept.keptMembersAtom)
  // Jotai mounts an atom only while something subscribes, so this empty listener keeps the tabs
  // atom live for the whole test.
  store.sub(tabs, () => {})
  // With no router for any tab, visits and steps take the branch that changes the tab's stored
  // trail.
  const windowTabs = createWindowTabs({ store, tabs, groupOnScreen: atom(chat), routerOf: () => undefined })
  const hrefs = (group: string) => tabsIn(windowTabs.state(), group).map((tab) => (tab.kind === 'screen' ? tab.href : tab.url))
  return { ...windowTabs, hrefs, up: (group: string) => windowTabs.selectedTabIn(group)?.id }
}

test('two windows that change two chats’ tabs in the same second never undo each other’s changes, even after a restart', async () => {
  const dir = mkdtempSync(path.join(tmpdir(), 'tabs-'))
  // The tabs of one chat are still in the format of an earlier build.
  const earlier = {
    tabs: [{ id: 'screen-1', kind: 'screen', group: ONE, href: '/files?file=/old', trail: ['/files', '/files?file=/old'], at: 1 }],
  }
  mkdirSync(dir, { recursive: true })
  writeFileSync(path.join(dir, 'layout.json'), JSON.stringify({ [`window-tabs.v1/${ONE}`]: earlier }))

  const first = launchWindows(dir)
  const [one, two] = [tabsOf(await first.open('one'), ONE), tabsOf(await first.open('two'), TWO)]
  for (const round of [1, 2, 3]) {
    one.openScreen(`/files?file=/one-${round}`)
    two.openScreen(`/files?file=/two-${round}`)
  }
  one.close(one.up(ONE)!)
  // This moves the selected tab from `/two-3` on instead of opening a fourth, hence three
  // addresses for the second chat below.
  two.navigate('/files?file=/two-4')
  await first.quit()

  const expected = [
    ['/files?file=/old', '/files?file=/one-1', '/files?file=/one-2'],
    ['/files?file=/two-1', '/files?file=/two-2', '/files?file=/two-4'],
  ]
  // Both windows must show both chats, including the one that they never changed themselves.
  expect([one, two].map(({ hrefs }) => [hrefs(ONE), hrefs(TWO)])).toEqual([expected, expected])

  const next = launchWindows(dir)
  const again = tabsOf(await next.open('two'), TWO)
  expect([again.hrefs(ONE), again.hrefs(TWO)]).toEqual(expected)
  expect([again.up(ONE), again.up(TWO)]).toEqual([one.up(ONE), two.up(TWO)])
  // `/two-3` is no longer any tab's address, so getting it back shows that the trail was kept too.
  expect(again.stepTab(again.up(TWO)!, -1)).toBe('/files?file=/two-3')
})

test('a window only writes the groups that it changes, and drops those of an obsolete kind', async () => {
  const dir = mkdtempSync(path.join(tmpdir(), 'tabs-'))
  const kept = {
    [`window-tabs.v1/${ONE}`]: { tabs: [{ id: 'screen-1', kind: 'screen', group: ONE, href: '/files' }], active: 'screen-1' },
    'window-tabs.v1/of-a-later-build': { tabs: [{ id: 'x', kind: 'hologram', group: 'of-a-later-build' }] },
  }
  const ofEarlierKind = { 'window-tabs.v1/shelf:1': { tabs: [{ id: 'y', kind: 'screen', group: 'shelf:1', href: '/files' }] } }
  writeFileSync(path.join(dir, 'layout.json'), JSON.stringify({ ...kept, ...ofEarlierKind }))
  const app = launchWindows(dir)
  const window = tabsOf(await app.open('one'), TWO)
  window.openScreen('/files')
  await app.quit()
  const left = JSON.parse(readFileSync(path.join(dir, 'layout.json'), 'utf8'))
  expect(left).toMatchObject(kept)
  // The key goes in as an array because a plain string would be split at the dot in `v1`.
  expect(left).not.toHaveProperty(Object.keys(ofEarlierKind))
  window.dropGroup(ONE)
  await settled()
  expect(app.keptState.getKeptState('layout', `window-tabs.v1/${ONE}`)).toBeUndefined()
})
