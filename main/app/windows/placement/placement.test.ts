import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import type { Screen } from '@tesselwick/desktop/types/system.ts'
import type { Bounds } from '@tesselwick/desktop/types/windows.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, test } from 'vitest'
import { createPlacement, type PlacementOptions } from './placement.ts'
import { cascadedFrom, getDefaultState, keepBoundsOnScreen } from './screen-places.ts'
import { MAX_CLOSED_WINDOWS } from './window-state-store.ts'

const bounds = (left: number, top: number, width: number, height: number): Bounds => ({ left, top, width, height })
const screen = (id: string, whole: Bounds, isPrimary = false): Screen => {
  return { id, bounds: whole, workArea: { ...whole, top: whole.top + 30, height: whole.height - 30 }, scale: 1, isPrimary }
}
const LEFT = screen('left', bounds(0, 0, 1000, 830), true)
const RIGHT = screen('right', bounds(1000, 0, 2000, 1030))
const SIZE = { width: 1280, height: 600 }

function start(options: Partial<PlacementOptions> = {}) {
  const desktop = createMemoryDesktop()
  const { system } = desktop.capabilities
  system.answers.screens = [LEFT, RIGHT]
  const folder = mkdtempSync(path.join(tmpdir(), 'placement-'))
  const make = (more: Partial<PlacementOptions> = {}) =>
    createPlacement({ folder, system: () => system, logger: silentLogger, platform: 'darwin', environment: {}, ...options, ...more })
  const stored = (): unknown => JSON.parse(readFileSync(path.join(folder, 'window-state.json'), 'utf8'))
  return { desktop, answers: system.answers, folder, placement: make(), make, stored }
}

test.each([
  ['the screen under the pointer', { x: 1500, y: 10 }, bounds(1360, 230, 1280, 600)],
  ['a screen that is smaller', { x: 10, y: 10 }, bounds(0, 130, 1000, 600)],
  ['the main screen when nobody knows the pointer', undefined, bounds(0, 130, 1000, 600)],
])('a window that was never open is in the middle of %s', (_where, pointer, expected) => {
  expect(getDefaultState(SIZE, [LEFT, RIGHT], pointer)).toEqual(expected)
})

test.each([
  ['beyond the right edge', bounds(2900, 100, 400, 300), bounds(2600, 100, 400, 300)],
  ['larger than its screen', bounds(-50, -50, 5000, 5000), bounds(1000, 30, 2000, 1000)],
  ['on a screen that is gone', bounds(-3000, 0, 400, 300), bounds(0, 30, 400, 300)],
])('the position %s is moved onto a screen', (_where, given, expected) => {
  expect(keepBoundsOnScreen(given, [LEFT, RIGHT])).toEqual(expected)
})

test('a new window is offset from the one in front, and starts at the top again if there is no space', () => {
  expect(cascadedFrom(bounds(100, 100, 400, 300), [LEFT])).toEqual(bounds(128, 128, 400, 300))
  expect(cascadedFrom(bounds(590, 500, 400, 320), [LEFT])).toEqual(bounds(0, 30, 400, 320))
})

test.each<[string, NodeJS.Platform, Bounds, object]>([
  ['where it was', 'darwin', bounds(1100, 50, 1900, 950), bounds(1100, 50, 1900, 950)],
  ['below the size that the desktop maximises', 'linux', bounds(1000, 30, 2000, 1000), bounds(1000, 30, 1777, 888)],
  ['where it was, at an edge with unseen borders', 'win32', bounds(-7, 30, 514, 807), bounds(-7, 30, 514, 807)],
  ['where it was, on two screens', 'darwin', bounds(900, 100, 800, 600), bounds(900, 100, 800, 600)],
  ['on the screen, after most of it was beyond the right edge', 'darwin', bounds(2900, 100, 1200, 800), bounds(1800, 100, 1200, 800)],
  ['on the screen, after its title bar was above', 'darwin', bounds(100, -60, 800, 600), bounds(100, 30, 800, 600)],
  ['smaller, after a larger screen', 'linux', bounds(1100, 200, 2400, 1300), bounds(1000, 30, 1777, 888)],
  ['at its first place when its screen is gone', 'darwin', bounds(4000, 50, 800, 600), bounds(0, 130, 1000, 600)],
])('a window is restored %s', async (_how, platform, remembered, expected) => {
  const { placement } = start({ platform })
  placement.setWindowState('app', { bounds: remembered, isMaximized: true })
  expect(await placement.getWindowState('app', SIZE)).toEqual({ bounds: expected, isMaximized: true, isCertain: true })
})

test('the stored position is the last normal one on an existing screen', async () => {
  const { desktop, placement, stored } = start()
  const window = await desktop.windows.open({ bootValues: {}, bounds: bounds(10, 40, 500, 400) })
  let isHeld = false
  const at = { bounds: bounds(10, 40, 500, 400), state: 'normal' } as const
  const tracked = placement.trackWindowBounds(window, 'app', { at, isHeld: () => isHeld })
  const kept = (isMaximized: boolean, left: number) => ({
    windows: { app: { isMaximized, bounds: { x: left, y: 40, width: 500, height: 400 } } },
  })
  await tracked.refresh()
  window.move({ bounds: { left: 20 } })
  tracked.saveNow()
  expect(stored()).toMatchObject(kept(false, 20))
  window.move({ bounds: LEFT.workArea, state: 'maximized' })
  tracked.saveNow()
  expect(stored()).toMatchObject(kept(true, 20))
  window.move({ state: 'minimized', bounds: bounds(-32000, -32000, 100, 30) })
  tracked.saveNow()
  expect(stored()).toMatchObject(kept(true, 20))
  window.move({ bounds: bounds(9000, 40, 500, 400), state: 'normal' })
  tracked.saveNow()
  expect([tracked.lastVisibleBounds.left, stored()]).toMatchObject([20, kept(false, 20)])
  isHeld = true
  window.move({ bounds: bounds(30, 40, 500, 400) })
  await window.close()
  expect(stored()).toMatchObject(kept(false, 20))
})

test('invalid window ids from a damaged file open no window', () => {
  const { make, placement, stored, folder } = start()
  placement.rememberWindowInFront('w1')
  writeFileSync(path.join(folder, 'window-state.json'), JSON.stringify({ ...(stored() as object), openIds: ['../w0', '', 'w1'] }))
  expect(make().rememberedWindowIds().open).toEqual(['w1'])
})

test('only a limited number of closed windows can be reopened, the latest first', () => {
  let time = 0
  const { placement, stored } = start({ now: () => ++time })
  const ids = Array.from({ length: MAX_CLOSED_WINDOWS }, (_, index) => `w${index}`)
  for (const id of [...ids, 'w0']) {
    placement.setWindowState(id, { bounds: bounds(0, 0, 1, 1), isMaximized: false })
    expect(placement.rememberWindowClosed(id)).toEqual([])
  }
  expect(placement.rememberWindowClosed('last')).toEqual(['w1'])
  expect(placement.rememberedWindowIds().closed.slice(0, 3)).toEqual(['last', 'w0', `w${MAX_CLOSED_WINDOWS - 1}`])
  expect(Object.keys((stored() as { windows: object }).windows)).not.toContain('w1')
  expect([placement.closedAt('w1'), placement.closedAt('w0')]).toEqual([undefined, MAX_CLOSED_WINDOWS + 1])
})

test.each([
  [
    'front',
    [
      { state: 'maximized', focus: false, isHeld: false },
      { focus: true, isHeld: false },
    ],
  ],
  [
    'minimized',
    [
      { state: 'minimized', focus: false, isHeld: false },
      { focus: true, isHeld: false },
    ],
  ],
  [
    'hidden',
    [
      { state: 'minimized', focus: false, isHeld: true },
      { focus: true, isHeld: false },
    ],
  ],
] as const)('after a restart by the app, the view "%s" applies to the windows that were open', (relaunchView, [own, later]) => {
  const { placement } = start({ relaunchView })
  placement.expectWindows(2)
  expect([placement.putOnScreen(true), placement.putOnScreen(true), placement.putOnScreen()]).toEqual([own, own, later])
})
