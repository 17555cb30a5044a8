/*
 * Checks how pages keep their place, wake, fall silent after their tab has left, and recover their
 * size after full screen. An in-memory desktop stands in for the browser: tests set a page's
 * answers with `onCommand` and read the commands it received from `done`. Time is real in some
 * tests, while others use fake timers or keep the delayed callback and run it by hand.
 */
import type { AlarmGate } from '@tesselwick/shared/alarm-gate.ts'
import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Bounds, WindowEvents } from '@tesselwick/desktop/types/windows.ts'
import { createEntry } from '../guest-entry.ts'
import { createPutAwaySound } from './put-away-sound.ts'
import { resyncPagesAfterFullScreen } from './full-screen-resync.ts'
import { pagePlaceOf, settlePage } from './page-place.ts'
import { wakeGuest } from './sleep.ts'

async function openPage() {
  const { capabilities, windows } = createMemoryDesktop()
  const window = await windows.open({ bootValues: {} })
  await capabilities.guests.claim(window, 'tab')
  return capabilities.guests.of('tab')!
}

test('a page’s place is its history and scroll position, if it reports them in time', async () => {
  const page = await openPage()
  await page.load('http://site.test/')
  const history = { entries: [{ address: 'http://site.test/', title: 'http://site.test/' }], index: 0 }
  page.onCommand(() => ({ result: { value: [0, 1200] } }))
  expect(await pagePlaceOf(page)).toEqual({ history, scroll: { x: 0, y: 1200 } })
  // A value that isn't a pair of numbers fails the schema, so only the scroll position is dropped
  // and the history remains.
  page.onCommand(() => ({ result: { value: 'nonsense' } }))
  expect(await pagePlaceOf(page)).toEqual({ history })
  // This command never answers, so the next line really waits until `PAGE_SCROLL_WAIT_MS`, 2
  // seconds, has passed.
  page.onCommand(() => new Promise(() => {}))
  expect(await pagePlaceOf(page)).toEqual({ history })

  // Empties the record of commands, so that the checks below see only what `settlePage` sends. For
  // a position of 0, 0 it sends nothing.
  page.done.splice(0)
  page.onCommand(() => ({}))
  await settlePage(page, { scroll: { x: 0, y: 0 } })
  expect(page.done).toEqual([])
  await settlePage(page, { scroll: { x: 0, y: 1200 } })
  expect(page.done).toMatchObject([{ with: { params: { expression: expect.stringContaining('top: 1200') } } }])
})

test('a page that never draws again delays its callers once, and no longer than the limit', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const page = await openPage()
  page.onCommand(() => new Promise(() => {}))
  const entry = { ...createEntry('tab'), guestContents: page, asleep: true }
  const tell = vi.fn<() => void>()
  const woken = Array.from({ length: 20 }, () => wakeGuest(entry, tell, silentLogger))
  await vi.advanceTimersByTimeAsync(3000)
  // The last call comes after the limit has passed. Nobody advances the fake clock any more, so a
  // further wait would hang the test.
  await Promise.all([...woken, wakeGuest(entry, tell, silentLogger)])
  expect([tell.mock.calls.length, page.done.length]).toEqual([1, 1])
})

test('a page that plays after its tab has left is closed once, and reported if it continues', () => {
  const later: (() => void)[] = []
  const lines: string[] = []
  const closed: string[] = []
  let isAudible = true
  let isPutAway = false
  // This gate lets every alarm through at once, so its text lands in `lines`.
  const alarms: AlarmGate = { raise: (key, line, warn) => (warn(`${key} ${line()}`), true) }
  const closeStray = createPutAwaySound({
    alarms,
    close: (targetId) => closed.push(targetId),
    describe: () => 'site.test',
    info: (line) => lines.push(line),
    isAudible: () => isAudible,
    isPutAway: () => isPutAway,
    later: (run) => later.push(run),
    warn: (line) => lines.push(line),
  })
  closeStray('a')
  isPutAway = true
  closeStray('a')
  // Runs the same delayed check twice: while the page still plays, which raises the alarm, and
  // once it is silent, which adds nothing.
  later[0]!()
  isAudible = false
  later[0]!()
  closeStray('a')
  expect([closed, lines]).toEqual([
    ['a'],
    [
      'Closed a page a tab stepped away from, as it was playing sound (site.test)',
      'browser:stray-sound Stray sound: a page a tab stepped away from still plays 5s after it was closed (site.test)',
    ],
  ])
})

test('on macOS, pages notice that a page has left full screen', async () => {
  const { windows } = createMemoryDesktop()
  const window = await windows.open({ bootValues: {} })
  const { height } = await window.bounds()
  const heights: number[] = []
  const tell: ((moved: WindowEvents['moved']) => void)[] = []
  const watched = {
    ...window,
    on: ((_name: string, listener: (typeof tell)[number]) => void tell.push(listener)) as unknown as typeof window.on,
    // Only records the height. The window keeps its size.
    setBounds: async ({ height: next = 0 }: Partial<Bounds>) => void heights.push(next),
  }
  // Returns before it listens to the window, so `tell` holds just the listener of the macOS call
  // below.
  expect(resyncPagesAfterFullScreen(watched, { logger: silentLogger, platform: 'linux' })).toBeUndefined()
  const pages = resyncPagesAfterFullScreen(watched, { logger: silentLogger, platform: 'darwin' })!
  const bounds = await window.bounds()
  const go = (state: 'fullscreen' | 'normal') => tell.forEach((listener) => listener({ bounds, state }))
  // The person's own full screen, in which a page then fills the window too.
  go('fullscreen')
  // The window is already full here, so the page doesn't count as the cause and leaving changes no
  // size. The second time, the page enters first, and leaving gives the two heights expected
  // below.
  pages.entered()
  go('normal')
  pages.entered()
  go('fullscreen')
  go('normal')
  await vi.waitFor(() => expect(heights).toEqual([height + 1, height]))
})
