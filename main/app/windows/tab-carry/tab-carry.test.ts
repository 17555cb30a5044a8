/*
 * Drops tabs on strips, on open desktop and on windows in a simulated desktop, then compares the
 * drag's result and the tab strips in the kept state. `start` builds the windows and plays the
 * part of the window pages; `drag` then runs a carry from `beginCarry` through `updateCarry` to
 * `endTabCarry`. Strips are read from the kept state, which the code under test and the simulated
 * services both write. The last tests call the drawing and geometry helpers directly.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { runInNewContext } from 'node:vm'
import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import type { Bounds } from '@tesselwick/desktop/types/windows.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test } from 'vitest'
import type { AtStake } from '../../../../src/shared/at-stake-words.ts'
import type { AppTab } from '../../../../src/shared/kept-tabs.ts'
import { siteHref } from '../../../../src/shared/screen-routes.ts'
import type { WindowCommand } from '../../../../src/shared/window-commands.ts'
import { holders, type Holds } from '../../../base/at-stake.ts'
import { heldRecordings, holdRecording } from '../../../platform/dictation/held-recordings.ts'
import { createKeptState } from '../../kept-state/kept-state.ts'
import type { OpenAppWindow } from '../open-app-windows.ts'
import { createTabCarry, type CarryServices, type CarryStart } from './carry.ts'
import { drawnWithTab } from './drawn.ts'
import { boundsAtRelease, phaseAt } from './geometry.ts'

const SCREEN: Bounds = { left: 0, top: 0, width: 2000, height: 1000 }
/**
 * The windows leave a gap from x = 800 to x = 1000 and end at y = 600, so a point can be chosen
 * that is outside both.
 */
const PLACES: Record<string, Bounds> = {
  a: { left: 0, top: 0, width: 800, height: 600 },
  b: { left: 1000, top: 0, width: 800, height: 600 },
}

/** The pages that are being edited, by tab. */
const EDITED = { page: ['one'], y: ['two'] }

/** Opens two windows next to each other with these tabs. The first tab of each is selected. */
async function start(strips: { a: string[]; b?: string[] }, { canPlaceWindows = true, mayOpen = true } = {}) {
  const desktop = createMemoryDesktop()
  // The folder is passed as a function because `dir` is declared on the next line. Calling it
  // while the state is being created would throw.
  const keptState = createKeptState({ dir: () => dir, logger: silentLogger })
  // A folder for each call, because one test can start several apps whose windows have the same
  // ids.
  const dir = mkdtempSync(path.join(tmpdir(), 'tab-carry-'))
  // The key is the id that the desktop gives a window, not the short id, such as `a`, under which
  // its state is kept.
  const told: Record<string, WindowCommand[]> = {}
  let open: OpenAppWindow[] = []

  async function openWindow(id: string, kept: Record<string, unknown>, bounds: Bounds | undefined) {
    // The values are stored before the window opens, so its strip can be read from the kept state
    // as soon as it is listed.
    for (const [key, value] of Object.entries(kept)) keptState.setWindowKeptState(id, key, value)
    const window = await desktop.windows.open({ bootValues: {}, ...(bounds && { bounds }) })
    // Has just the id and the window. The other fields of `OpenAppWindow` are undefined here, so
    // code that starts to read one needs it added.
    const held: Partial<OpenAppWindow> = { id, window }
    open = [...open, held as OpenAppWindow]
    told[window.id] = []
    return window
  }
  // The name decides the kind of tab: one that begins with `page` gets a site's path, which `land`
  // counts as a page when it looks at the target's strip. Others are apps.
  const tabOf = (name: string): AppTab => ({ id: name, pathname: name.startsWith('page') ? siteHref(name) : `/apps/${name}` })
  for (const [id, names] of Object.entries(strips)) {
    const tabs = names.map(tabOf)
    // The two extra values name their window, so a test can tell whose state survived after
    // windows are merged.
    await openWindow(
      id,
      { 'app-tabs.v2': { tabs, selectedId: names[0], recentlyClosed: [] }, 'compose.v2': [id], 'inbox-open.v1': id },
      PLACES[id],
    )
  }
  const services: CarryServices = {
    windows: () => open,
    keptState,
    // At zoom 1 the strip's band is 40 pixels high, on which the coordinates below depend.
    zoom: () => 1,
    placement: { canPlaceWindows, cascadedBounds: async () => ({ ...SCREEN, width: 500 }), workAreaAt: async () => SCREEN },
    // The id is fixed, so a scenario can open one such window. A second would overwrite the kept
    // state of the first.
    openWindow: async (kept, bounds) => (mayOpen ? openWindow('new', kept, bounds) : undefined),
    // Leaves a visible mark, so a test fails if the state is read before the window has finished.
    finish: async ({ id }) => keptState.setWindowKeptState(id, 'compose.v2', [`${id}, finished`]),
    async closeEmptied(emptied) {
      // Replaces the list instead of changing it. `windows` and `strips` read the variable anew,
      // so the closed window is gone from both.
      open = open.filter((one) => one !== emptied)
      await emptied.window.close()
    },
    pages: {
      send: ({ id }, command) => told[id].push(command) > 0,
      // Answers as a window's page would. `takeTab` inserts the tab at the index, or at the end
      // without one, and selects it. The answer to `tellEdits` is the same for both windows, but
      // affects just a tab called `z`.
      async ask({ id }, command) {
        const into = open.find(({ window }) => window.id === id)!
        if (command.type === 'tellEdits') return { z: ['three'] }
        if (command.type !== 'takeTab') return undefined
        const model = keptState.keptTabsOf(into.id)
        const tabs = model.tabs.toSpliced(command.index ?? model.tabs.length, 0, command.tab)
        keptState.setWindowKeptState(into.id, 'app-tabs.v2', { ...model, tabs, selectedId: command.tab.id })
        return true
      },
    },
  }
  const carry = createTabCarry(services)
  const windowOf = (id: string) => open.find((one) => one.id === id)!.window
  const from = windowOf('a').id
  // Writes a strip as text with a star after the selected tab: `z x*` means that `x` is second and
  // selected.
  const stripIn = (id: string) => {
    const { selectedId, tabs } = keptState.keptTabsOf(id)
    return tabs.map((tab) => (tab.id === selectedId ? `${tab.id}*` : tab.id)).join(' ')
  }
  // `isOnlyTab` comes from the strips given at the start, not from the current ones. A `page` tab
  // has one live page with the same id as the tab; other tabs have none, so by themselves they
  // give no reason to keep the window.
  const moving = (tab: string): Pick<CarryStart, 'isOnlyTab' | 'moving'> => ({
    isOnlyTab: strips.a.length === 1,
    moving: { tab: tabOf(tab), pages: tab.startsWith('page') ? [tab] : [], neighborPages: [], hostedPages: [], editedPages: EDITED },
  })
  return {
    carry,
    from,
    moving,
    windowOf,
    keptState,
    strips: () => Object.fromEntries(open.map(({ id }) => [id, stripIn(id)])),
    views: (id: string) => told[windowOf(id).id].map((command) => command.type === 'carryTab' && command.view.kind),
    /** Drags a tab of the first window along these points, and drops it at the last one. */
    drag: async (tab: string, ...points: [x: number, y: number][]) => {
      // The first point begins the carry and the others update it. The drop has no point of its
      // own, so it happens at the last one reported.
      const [first, ...others] = points.map(([x, y]) => ({ isOffRow: true, point: { x, y } }))
      const held = { grab: { x: 100, y: 20 }, pointInTab: 10 }
      if (!(await carry.beginCarry(from, { ...first, ...held, ...moving(tab) }))) return 'nothing'
      for (const report of others) await carry.updateCarry(report)
      return carry.endTabCarry({ canceled: false })
    },
  }
}

/**
 * Right of the first window, left of the second and below both.
 */
const OPEN: [number, number] = [900, 700]
const OTHER_STRIP: [number, number] = [1200, 20]
type Case = [
  what: string,
  strips: { a: string[]; b?: string[] },
  tab: string,
  to: [number, number],
  end: string,
  after: Record<string, string>,
]

// After `losesTab`, the first window still lists the dragged tab: the result tells its page to
// remove it, and no page does so here. With `keepsTab` and `takesStrip`, the main process rewrites
// that strip itself, so the expected strips are final.
test.each<Case>([
  ['in the open gets a window', { a: ['x', 'y'] }, 'x', OPEN, 'losesTab', { a: 'x* y', new: 'x*' }],
  ['over its own row stays', { a: ['x', 'y'] }, 'x', [100, 20], 'none', { a: 'x* y' }],
  ['that is alone moves its window', { a: ['x'] }, 'x', OPEN, 'none', { a: 'x*' }],
  ['over another strip joins it', { a: ['x', 'y'], b: ['z'] }, 'x', OTHER_STRIP, 'losesTab', { a: 'x* y', b: 'z x*' }],
  ['that is alone closes its window there', { a: ['x'], b: ['z'] }, 'x', OTHER_STRIP, 'closes', { b: 'z x*' }],
  // A live page can't be loaded again without losing its state.
  ['with a live page keeps its window', { a: ['page', 'y'] }, 'page', OPEN, 'keepsTab', { a: 'page*', new: 'y*' }],
  ['with one takes the other strip', { a: ['page', 'y'], b: ['z'] }, 'page', OTHER_STRIP, 'takesStrip', { a: 'z page*', new: 'y*' }],
  ['with one joins others', { a: ['page', 'y'], b: ['page2'] }, 'page', OTHER_STRIP, 'losesTab', { a: 'page* y', b: 'page2 page*' }],
])('dropping a tab %s', async (_, strips, tab, to, end, after) => {
  const app = await start(strips)
  expect(await app.drag(tab, [300, 100], to)).toBe(end)
  expect(app.strips()).toEqual(after)
})

/**
 * Entries in a page are reported for the page and again for its window. The equal kind and name
 * let `keptPages` subtract the tab's share, so that just the other tabs' entries remain.
 */
const entriesIn = (...names: string[]) => names.map((name): AtStake => ({ kind: 'entries', name, fate: 'lost' }))
/** What holds the person's entries: a window, or a page that is named after its tab. */
type Held = { a?: string[]; b?: string[] }

// When both would go, window `a` reports `page` and `page2`, and the tab reports `page`.
// Subtracting leaves `page2` for the others, so both sides would lose something and the tab stays.
// With `page2` alone, the tab has nothing to lose and is loaded anew, although its page is live.
test.each<
  [what: string, held: Held, strips: { a: string[]; b?: string[] }, to: [number, number], end: string, after: Record<string, string>]
>([
  ['another tab leaves', { a: ['page2'] }, { a: ['page', 'page2'] }, OPEN, 'losesTab', { a: 'page* page2', new: 'page*' }],
  ['their tab leaves', { a: ['page'] }, { a: ['page', 'page2'] }, OPEN, 'keepsTab', { a: 'page*', new: 'page2*' }],
  ['both would go', { a: ['page', 'page2'] }, { a: ['page', 'page2'] }, OPEN, 'none', { a: 'page* page2' }],
  ['both windows have pages', { a: ['page'] }, { a: ['page'], b: ['page2'] }, OTHER_STRIP, 'takesStrip', { a: 'page2 page*' }],
  ['the other window holds some', { b: ['page2'] }, { a: ['page'], b: ['z'] }, OTHER_STRIP, 'closes', { b: 'z page*' }],
  [
    'both windows hold some',
    { a: ['page'], b: ['page2'] },
    { a: ['page'], b: ['page2'] },
    OTHER_STRIP,
    'none',
    { a: 'page*', b: 'page2*' },
  ],
])('pages with entries are not loaded anew when %s', async (_, held, strips, to, end, after) => {
  const app = await start(strips)
  // Keyed by the desktop's ids, which are known once the app has started, because `keptPages` asks
  // about a window by that id.
  const windows = { [app.windowOf('a').id]: held.a, ...(strips.b && { [app.windowOf('b').id]: held.b }) }
  const holds: Holds = (scope) => {
    if (scope.kind === 'window') return entriesIn(...(windows[scope.id] ?? []))
    return scope.kind === 'page' && held.a?.includes(scope.id) ? entriesIn(scope.id) : []
  }
  // `holders` is shared by the tests here, so what `give` returns is run at the end to keep these
  // entries out of later tests.
  onTestFinished(holders.from([holds]).give())
  expect(await app.drag('page', [300, 100], to)).toBe(end)
  expect(app.strips()).toEqual(after)
})

// `x` has no live page, so without the recording this drop would give `losesTab`, as in the first
// table. The recording counts for both the tab and its window, which leaves nothing at stake for
// `y`.
test('a tab in which the person is dictating keeps its window', async () => {
  const app = await start({ a: ['x', 'y'] })
  const recording = holdRecording({ tabId: 'x', windowId: app.windowOf('a').id })
  await recording.next()
  onTestFinished(() => void recording.return())
  onTestFinished(holders.from([heldRecordings]).give())
  expect(await app.drag('x', [300, 100], OPEN)).toBe('keepsTab')
  expect(app.strips()).toEqual({ a: 'x*', new: 'y*' })
})

test('pages stay in edit mode wherever their tab moves', async () => {
  const joined = await start({ a: ['page', 'z'], b: ['page2'] })
  const left = await start({ a: ['page', 'y'] })
  const taken = await start({ a: ['page'], b: ['z'] })
  for (const app of [joined, left, taken]) await app.drag('page', [300, 100], app === left ? OPEN : OTHER_STRIP)
  const editedIn = ({ keptState }: typeof left, id: string) => keptState.keptTabsOf(id).tabs.map(({ editedPages }) => editedPages)
  // Undefined means that nothing was stored for the tab. That is right for `page` in `left`, whose
  // window went along, so its page was never redrawn. `y` was redrawn in the new window and needs
  // its edits.
  expect([editedIn(joined, 'b'), editedIn(left, 'a'), editedIn(left, 'new')]).toEqual([[undefined, ['one']], [undefined], [['two']]])
  // The same for the other window's pages if its strip is taken.
  expect(editedIn(taken, 'a')).toEqual([['three'], undefined])
})

test('a window that takes over another’s tabs also takes its position and stored state', async () => {
  const { drag, keptState, windowOf } = await start({ a: ['page'], b: ['z'] })
  expect(await drag('page', [300, 100], OTHER_STRIP)).toBe('takesStrip')
  expect(await windowOf('a').bounds()).toEqual(PLACES.b)
  // The window that stays lists its own value first. Just the other window is finished, because it
  // is the one about to close.
  expect(keptState.getWindowKeptState('a', 'compose.v2')).toEqual(['a', 'b, finished'])
  expect(keptState.getWindowKeptState('a', 'inbox-open.v1')).toBe('b')
})

test('a window that closes because its only tab was moved has finished what it postponed', async () => {
  const { drag, keptState } = await start({ a: ['x'], b: ['z'] })
  expect(await drag('x', [300, 100], OTHER_STRIP)).toBe('closes')
  expect(keptState.getWindowKeptState('b', 'compose.v2')).toEqual(['b', 'a, finished'])
})

test('the window under the pointer shows the tab until it leaves, and reports where it is dropped', async () => {
  const { carry, drag, from, moving, strips, views, windowOf } = await start({ a: ['x', 'y'], b: ['z', 'q'] })
  // The point at y = 45 is below the 40 pixel band but within the extra reach of 12, so the tab
  // stays docked. Leaving for the open sends `row`, and the end over its own row changes no strip,
  // so the next carry starts from the same tabs.
  await drag('x', [300, 100], OTHER_STRIP, [1300, 45], OPEN, [100, 20])
  expect(views('b')).toEqual(['incoming', 'incoming', 'row'])
  await carry.beginCarry(from, { ...moving('x'), grab: { x: 0, y: 0 }, pointInTab: 0, isOffRow: true, point: { x: 1200, y: 20 } })
  // Must come before the end of the carry. Without a position, the tab would be added after `q`.
  carry.placeTabCarry(windowOf('b').id, 1)
  await carry.endTabCarry({ canceled: false })
  expect(strips().b).toBe('z x* q')
})

test('a window with one tab follows the pointer, and returns if the drag is canceled', async () => {
  const { carry, from, moving, windowOf } = await start({ a: ['x'], b: ['z'] })
  await carry.beginCarry(from, { ...moving('x'), grab: { x: 100, y: 60 }, pointInTab: 0, isOffRow: true, point: { x: 500, y: 400 } })
  // The window's corner is the pointer minus the grab: 500 - 100 = 400 and 400 - 60 = 340.
  expect(await windowOf('a').bounds()).toEqual({ ...PLACES.a, left: 400, top: 340 })
  await carry.endTabCarry({ canceled: true })
  expect(await windowOf('a').bounds()).toEqual(PLACES.a)
  await windowOf('a').setState('fullscreen')
  expect(await carry.beginCarry(from, { ...moving('x'), grab: { x: 0, y: 0 }, pointInTab: 0, isOffRow: true, point: { x: 0, y: 0 } })).toBe(
    false,
  )
})

test('if windows cannot be positioned, a tab can only be dropped outside of them', async () => {
  const { drag, strips } = await start({ a: ['page', 'y'], b: ['z'] }, { canPlaceWindows: false })
  // The point is over the other strip, yet a new window opens. Its position can't be set, so the
  // live page gives no preference for moving the old window, and the tab is loaded anew.
  expect(await drag('page', [300, 100], OTHER_STRIP)).toBe('losesTab')
  expect(strips()).toMatchObject({ b: 'z*', new: 'page*' })
})

test('a tab’s menu moves it like a drag does, and without another window it stays', async () => {
  const app = await start({ a: ['x', 'y'], b: ['z'] })
  expect(await app.carry.moveTabNow(app.from, { ...app.moving('x'), to: { id: 'gone' } })).toBe('none')
  expect(await app.carry.moveTabNow(app.from, { ...app.moving('x'), to: { id: 'b' } })).toBe('losesTab')
  expect(await app.carry.moveTabNow(app.from, { ...app.moving('y'), to: { kind: 'new' } })).toBe('losesTab')
  // The width of 500 shows that the bounds came from `cascadedBounds`, since no other bounds here
  // have it.
  expect((await app.windowOf('new').bounds()).width).toBe(500)
  const closed = await start({ a: ['x', 'y'] }, { mayOpen: false })
  expect(await closed.drag('x', [300, 100], OPEN)).toBe('none')
})

test('moving a tab to a minimised window does not wait until it is drawn', async () => {
  // `requestAnimationFrame` never calls back, as nothing is drawn. If the condition or the end of
  // the wait needed a frame, just the limit of 3000 ms would end it, which is longer than this
  // test's 1000 ms.
  const page = { document: { hidden: true, querySelector: () => ({}) }, performance, requestAnimationFrame() {} }
  const window = { run: async (expression: string) => runInNewContext(expression, page) as Promise<unknown> }
  await expect(drawnWithTab(window, { id: 'x' })).resolves.toBeUndefined()
}, 1000)

test('a window in front covers the tabs behind it, and a new one is completely on the screen', () => {
  const at = (window: string, bounds: Partial<Bounds>, reach = 0) => ({ window, reach, bounds: { ...PLACES.a, ...bounds } })
  const [front, behind] = [at('front', { top: -100 }), at('behind', {})]
  // The front window spans y = -100 to 500, so y = 10 is in its body and hides the strip behind.
  // In the opposite order, that strip is found first.
  expect(phaseAt({ x: 10, y: 10 }, [front, behind], 40)).toEqual({ kind: 'free' })
  expect(phaseAt({ x: 10, y: 10 }, [behind, front], 40)).toEqual({ kind: 'docked', window: 'behind' })
  expect(phaseAt({ x: 10, y: 48 }, [behind], 40)).toEqual({ kind: 'free' })
  expect(phaseAt({ x: 10, y: 48 }, [at('behind', {}, 12)], 40)).toEqual({ kind: 'docked', window: 'behind' })
  // The width is cut to 2000, which leaves 0 as the only possible left edge. The top would be 999
  // - 20 = 979, but is held at 1000 - 600 = 400.
  expect(boundsAtRelease({ x: 1999, y: 999 }, { width: 3000, height: 600 }, SCREEN)).toEqual({
    left: 0,
    top: 400,
    width: 2000,
    height: 600,
  })
})
