/*
 * Checks how the screen in front is described for the log, and when it counts as settled. The
 * first two tests call `screenActionOf` and `placeOfError` as plain functions with stubbed
 * lookups. The others drive `createScreenSettler` through a sequence of screens on fake timers,
 * which must be in place before a settler starts waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { placeOfError, screenActionOf } from './screen-action-of.ts'
import { createScreenSettler } from './screen-settler.ts'

const CHAT = '2026-10-14-plans-x1'
const named = {
  appName: (slug: string) => (slug === 'mail' ? 'Mail' : undefined),
  chatTitle: (id: string) => (id === CHAT ? 'Plans' : undefined),
}

// Several rows set two sources at once to pin down which wins: settings beat a file view, and a
// file view gives null even though the address is that of the apps screen.
test.each<[Partial<Parameters<typeof screenActionOf>[0]>, unknown]>([
  [
    { settingsTab: 'Memory', view: { kind: 'file' } },
    { kind: 'screen', name: 'Settings › Memory' },
  ],
  [{ view: { kind: 'file' }, href: '/apps' }, null],
  [
    { view: { kind: 'folder', display: '~/a', selected: [] }, folderPath: '/home/ann/a' },
    { kind: 'folder', path: '/home/ann/a' },
  ],
  [{ view: { kind: 'folder', display: '~/a', selected: ['/home/ann/a/b'] } }, { kind: 'folder', path: '~/a', selected: ['b'] }],
  [{ view: { kind: 'screen', screen: 'apps', app: { name: 'Post' } } }, { kind: 'screen', name: 'Apps › Post' }],
  [{ view: { kind: 'screen', screen: 'task', task: { title: 'Compare' } } }, { kind: 'screen', name: 'Tasks › Compare' }],
  [{ href: '/apps/mail' }, { kind: 'screen', name: 'Apps › Mail' }],
  [{ href: '/apps/other' }, { kind: 'screen', name: 'Apps › other' }],
  [{ href: `/chats/${CHAT}` }, { kind: 'chat', id: CHAT, title: 'Plans' }],
  [{ href: '/chats/2026-10-14-others-x2' }, null],
  [{ href: '/tasks/ses_01JAAAAAAAAAAAAAAAAAAAAAAA' }, { kind: 'screen', name: 'Tasks' }],
  [{ href: '/activity' }, null],
  [{}, null],
])('the log stores %j as %j', (inFront, action) => {
  expect(screenActionOf({ ...named, ...inFront })).toEqual(action)
})

test('the place of an error is recorded without titles', () => {
  const shown = [
    { href: `/chats/${CHAT}` },
    { view: { kind: 'screen', screen: 'task', task: { title: 'Compare' } } },
    { settingsTab: 'Memory' },
    {},
  ] as const
  // "Tasks › Compare" is cut to "Tasks" because a task's title follows the separator, while the
  // settings tab is kept.
  expect(shown.map((inFront) => placeOfError(screenActionOf({ ...named, ...inFront })))).toEqual([
    'a chat',
    'Tasks',
    'Settings › Memory',
    undefined,
  ])
})

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

// In the second row A settles at 100 ms, B leaves after 50, and A's return cancels B's timer
// without starting one, as A was the last to settle. In the third, null settles in between, so A
// counts as new.
test.each<[string, [string | null, ms: number][], string[]]>([
  ['one that goes before its time is not told', [['A', 99]], []],
  ['nothing in between brings it back', [['A', 100], ['B', 50], ['A', 200]], ['A']], // prettier-ignore
  ['after a file it is told again', [['A', 100], [null, 100], ['A', 100]], ['A', 'A']], // prettier-ignore
  ['each that stays is told', [['A', 100], ['B', 100], ['A', 100]], ['A', 'B', 'A']], // prettier-ignore
  ['seen again, it waits no longer', [['A', 60], ['A', 40]], ['A']], // prettier-ignore
])('the screen in front: %s', (_, seen, told) => {
  const settled: string[] = []
  const settler = createScreenSettler<string>({ delayMs: 100, onSettled: (value) => settled.push(value) })
  for (const [value, ms] of seen) {
    settler.see(value)
    vi.advanceTimersByTime(ms)
  }
  // C replaces the last screen and cancels its timer if that is still running, as with A after 99
  // ms. Stopping at once must then keep C itself from being told, however far the clock moves on.
  settler.see('C')
  settler.stop()
  vi.advanceTimersByTime(1000)
  expect(settled).toEqual(told)
})

test('a chat that gets its title while it is in front is recorded once, with the newest title', () => {
  const settled: string[] = []
  const settler = createScreenSettler<{ id: string; title: string }>({
    delayMs: 100,
    identityOf: ({ id }) => id,
    onSettled: ({ title }) => settled.push(title),
  })
  // The titles arrive at 0, 60 and 120 ms. The shared id keeps the first timer running, so it
  // fires at 100 ms with "Tour", and the third title starts no new wait.
  for (const title of ['Plan our tour to Ghent', 'Tour', 'Tour to Ghent']) {
    settler.see({ id: 'a', title })
    vi.advanceTimersByTime(60)
  }
  expect(settled).toEqual(['Tour'])
})
