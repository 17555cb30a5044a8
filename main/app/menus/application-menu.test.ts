/*
 * The tests build menus from a base state with a few changes and compare the labels of their rows,
 * which shows where rows go on each system and which ones vanish. The last test goes further: it
 * pops the menu up in an in-memory window, answers with a row's id and checks which action ran.
 * Actions are recorders, so nothing real happens.
 */
import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { expect, test } from 'vitest'
import type { MenuRow } from '../../../src/shared/menus.ts'
import { createApplicationMenu, type MenuActions, type MenuState } from './application-menu.ts'
import { popUpMenu } from './open-menu.ts'
import type { MenuTemplate } from './template.ts'

const STATE: MenuState = {
  os: 'linux',
  isAppWindow: true,
  isDeveloperMode: false,
  update: 'check',
  canMerge: false,
  canReopen: true,
  sendsFeedback: true,
  hasWebsite: true,
}

function menuOf(state: Partial<MenuState> = {}) {
  const did: unknown[] = []
  // Records the action's name and what it was given. An object with a `page` is taken for a window
  // and noted as the word `window`, which keeps the expected lists short.
  const note =
    (name: string) =>
    (...given: unknown[]) =>
      void did.push([name, ...given.map((one) => (typeof one === 'object' && one && 'page' in one ? 'window' : one))])
  const actions: MenuActions = {
    run: note('run'),
    command: note('command'),
    mergeAll: note('mergeAll'),
    reopenWindow: note('reopenWindow'),
    triggerUpdate: note('update'),
    openSupport: note('openSupport'),
    leaveDeveloperMode: note('leaveDeveloperMode'),
  }
  return { menu: createApplicationMenu({ ...STATE, ...state }, actions), did }
}
/**
 * A row without a label, such as a separator, shows as `-`. The result is `undefined` if the menu
 * doesn't exist.
 */
const rowsOf = (menu: MenuTemplate[], label: string) => menu.find((one) => one.label === label)?.submenu?.map((row) => row.label ?? '-')

test('the app’s own menu items are where each system has them', () => {
  const other = menuOf().menu
  expect(other.map(({ label }) => label)).toEqual(['&File', '&Edit', '&View', '&Window', '&Help'])
  expect(rowsOf(other, '&File')?.slice(-5)).toEqual(['Close Tab', '-', 'Settings…', '-', 'Quit'])
  expect(rowsOf(other, '&Help')?.slice(-4)).toEqual(['-', 'Check for Updates…', '-', 'About Tesselwick'])
  const mac = menuOf({ os: 'mac', update: 'install' }).menu
  expect(rowsOf(mac, 'Tesselwick')).toEqual(['About Tesselwick', 'Restart to Update', '-', 'Settings…', '-', 'Quit'])
  const quitOf = (menu: MenuTemplate[]) => menu.flatMap(({ submenu = [] }) => submenu).find(({ label }) => label === 'Quit')?.accelerator
  // On Windows the Quit row is still there but has no key, because its chord is marked as absent
  // on that system.
  expect([quitOf(mac), quitOf(other), quitOf(menuOf({ os: 'windows' }).menu)]).toEqual(['CmdOrCtrl+Q', 'CmdOrCtrl+Q', undefined])
})

test('a window that shows no app has none of its menu items, and developers have their menu everywhere', () => {
  const { menu } = menuOf({ isAppWindow: false, isDeveloperMode: true })
  expect(menu.map(({ label }) => label)).toEqual(['&File', '&Edit', '&View', '&Help', '&Developer'])
  expect(rowsOf(menu, '&Help')?.slice(0, 2)).toEqual(['Support', '-'])
  expect(rowsOf(menu, '&Developer')).not.toContain('Debug Pages')
  expect(rowsOf(menuOf({ isDeveloperMode: true }).menu, '&Developer')).toContain('Debug Pages')
})

test('unavailable items leave no gap', () => {
  const { menu } = menuOf({ sendsFeedback: false, hasWebsite: false })
  // Without an update row, the separators before and after it would meet; only one may remain.
  expect(rowsOf(menuOf({ update: undefined }).menu, '&Help')?.slice(-3)).toEqual(['Keyboard Shortcuts', '-', 'About Tesselwick'])
  expect(rowsOf(menu, '&Help')).toEqual(['Write a Report…', '-', 'Keyboard Shortcuts', '-', 'Check for Updates…', '-', 'About Tesselwick'])
  expect(rowsOf(menu, '&File')?.slice(-4)).toEqual(['-', 'Settings…', '-', 'Quit'])
  expect(rowsOf(menu, '&Edit')?.slice(-3)).toEqual(['Find Previous', '-', 'Edit Page'])
  expect(rowsOf(menu, '&View')?.slice(0, 5)).toEqual(['Back', 'Forward', 'Reload Page', '-', 'Search Chats'])
})

test('a window draws the menu, and carries out what the person chooses', async () => {
  const { menu, did } = menuOf()
  const window = await createMemoryDesktop().windows.open({ bootValues: {} })
  const pick = (label: string) =>
    popUpMenu(
      {
        // Plays the window's part: it looks through the rows, including those inside menus, and
        // answers with the id of the enabled row with that label, or null as if nothing was
        // chosen.
        async ask(_, command) {
          const rows = 'rows' in command ? command.rows : []
          const all = rows.flatMap((row): MenuRow[] => (row.type === 'menu' ? row.rows : [row]))
          return all.find((row) => row.type === 'row' && row.label === label && !row.isDisabled && row.id)?.['id' as never] ?? null
        },
      },
      window,
      menu,
      { fromKeyboard: true },
    )
  // Seven picks lead to only five actions: merging is disabled in the base state, and no row is
  // called `nothing`.
  for (const label of ['New Chat', 'Reopen Closed Window', 'Merge All Windows', 'Support', 'Keyboard Shortcuts', 'Search Chats', 'nothing'])
    await pick(label)
  expect(did).toEqual([
    ['run', 'newChat', 'window'],
    ['reopenWindow', 'window'],
    ['openSupport'],
    ['command', 'window', { type: 'shortcutGuide' }],
    ['command', 'window', { type: 'searchChats' }],
  ])
})
