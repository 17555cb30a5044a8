/*
 * Checks which of a tab's navigations reach the history, by driving the real recorder against an
 * in-memory database. The simulated tab keeps a back and forward list and a clock that moves only
 * when told to. It changes the list first and then reports the commit, because the recorder
 * compares the new list with the one before. Most tests read the store back as lines of address
 * and title, newest first, while the last one classifies plain lists directly.
 */
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { classifyCommit } from './classify-commit.ts'
import { createHistoryStore } from './history-store.ts'
import { createHistoryRecording, type HistoryRecordingServices } from './record-history.ts'
import type { TabRecorder } from './tab-recorder.ts'

const SHOP = 'https://shop.test'
const DAY = { since: 0, until: Number.MAX_SAFE_INTEGER }

/** Opens a tab with a back and forward list, whose page goes where the test says. */
function openTab(services: Partial<HistoryRecordingServices> = {}) {
  const store = createHistoryStore(new DatabaseSync(':memory:'))
  // Must start well above 3000. At 0, an agent that never acted (also 0) would count as recent,
  // and visits would be recorded as the agent's.
  const clock = { at: 1_000_000 }
  let agentAt = 0
  const recording = createHistoryRecording({ store: () => store, now: () => clock.at, agentActivityAt: () => agentAt, ...services })
  let personAt = 0
  const recorder = recording.recordHistory({ targetId: 'tab', personInputAt: () => personAt })
  let list: string[] = []
  let index = -1
  const after = () => ({ index, length: list.length, urls: list })

  function go(to: string, how: 'push' | 'replace' = 'push') {
    // A push cuts off what lay ahead: from index 0 of [a, b], pushing c gives [a, c] at index 1.
    if (how === 'push') list = [...list.slice(0, ++index), to]
    else list = list.with(index, to)
  }
  const tab = {
    clock,
    recording,
    store,
    recorder: recorder as TabRecorder,
    list: after,
    shown: () => store.recent().map(({ title, url }) => (title ? `${url} ${title}` : url)),
    agentActs: () => void (agentAt = clock.at),
    personActs: () => void (personAt = clock.at),
    type(...urls: string[]) {
      // The note goes under the first address, since the recorder looks it up when the load
      // starts, before any redirect.
      recording.noteTypedPage(urls[0]!)
      tab.load(urls)
    },
    load(urls: string[], { how, status = 200, title }: { how?: 'push' | 'replace'; status?: number; title?: string } = {}) {
      clock.at += 10
      const [first, ...hops] = urls
      recorder.start(first!)
      for (const hop of hops) recorder.redirect(hop)
      go(urls.at(-1)!, how)
      recorder.commit({ after: after(), status, url: urls.at(-1)! })
      // Has to follow the commit, which forgets the previous title.
      if (title) recorder.title(title, true)
    },
    rest() {
      clock.at += 10
      // Loading ends before the minute passes, so the next navigation comes more than 1000 ms
      // later and this page isn't taken for a stop on the way.
      recorder.stoppedLoading()
      clock.at += 60_000
    },
    step(by: number) {
      recorder.start(list[index + by]!)
      index += by
      recorder.commit({ after: after(), status: 200, url: list[index]! })
    },
    move(url: string, how?: 'push' | 'replace') {
      clock.at += 10
      go(url, how)
      recorder.commitSameDocument({ after: after(), url })
    },
    // Nothing commits here. Settling ties the failure to its list entry, so a later step(0) counts
    // as a first visit, not a reload.
    fail(url: string) {
      recorder.start(url)
      recorder.failed(url)
      go(url)
      recorder.settle(after())
    },
  }
  return tab
}

test('however a tab got there, the history has the page that the person typed once', () => {
  const tab = openTab()
  tab.recorder.commit({ after: tab.list(), url: 'about:blank' })
  tab.type('http://shop.test', `${SHOP}/`, `${SHOP}/home`)
  tab.load([`${SHOP}/en`], { how: 'replace', title: 'Shop' })
  tab.rest()
  // The list has one entry, so the index goes from 0 to -1, back to 0, and then reloads.
  tab.step(-1)
  tab.step(1)
  tab.step(0)
  tab.fail('https://gone.test/')
  tab.rest()
  tab.agentActs()
  tab.load([`${SHOP}/agent`])
  expect(tab.shown()).toEqual([`${SHOP}/en Shop`])
  expect(tab.store.significant(undefined, tab.clock.at + 9e9)).toHaveLength(1)
  expect(['http://shop.test', `${SHOP}/home/`, `${SHOP}/agent`, 'https://gone.test/'].map((url) => tab.store.titleOf(url))).toEqual(
    Array.from({ length: 4 }),
  )
})

// In the row with the agent's tab, the agent acts at 1,000,000, the person at 1,000,005, and the
// load starts at 1,000,015. The agent is within its 3000 ms, but the person acted last, so the
// visit is theirs. The endless address has 9018 characters, over the limit of 8192.
test.each<[string, (tab: ReturnType<typeof openTab>) => void, string[]]>([
  ['links', (tab) => ['/a', '/b'].forEach((page) => tab.load([SHOP + page])), [`${SHOP}/b`, `${SHOP}/a`]],
  ['a page that was not there, had once it is', (tab) => (tab.fail(`${SHOP}/a`), tab.step(0)), [`${SHOP}/a`]],
  ['a page that the site does not have', (tab) => tab.load([`${SHOP}/a`], { status: 404 }), []],
  ['what a tab had before a relaunch', (tab) => (tab.recording.noteRestored('tab', `${SHOP}/a`), tab.load([`${SHOP}/a`])), []],
  [
    'pages within one document, with the title that it keeps',
    (tab) => (
      tab.load([`${SHOP}/a`], { title: 'Shop' }),
      tab.rest(),
      tab.move(`${SHOP}/a#terms`),
      tab.move(`${SHOP}/b`),
      tab.move(`${SHOP}/b#/c`)
    ),
    [`${SHOP}/b#/c Shop`, `${SHOP}/b Shop`, `${SHOP}/a Shop`],
  ],
  [
    'a search as its words were last',
    (tab) => (
      tab.type(`${SHOP}/?q=a`),
      tab.rest(),
      tab.move(`${SHOP}/?q=ab`, 'replace'),
      tab.rest(),
      tab.move(`${SHOP}/?q=abc`, 'replace')
    ),
    [`${SHOP}/?q=abc`],
  ],
  [
    'more pages than a tab can step back through',
    (tab) => {
      const page = (at: number) => `${SHOP}/${at}`
      for (const at of [0, 1, 2]) tab.load([page(at)])
      const urls = [1, 2, 3].map(page)
      tab.recorder.start(page(3))
      // Index and length are the same as before, so only the addresses reveal that page 0 dropped
      // out and page 2 wasn't replaced.
      tab.recorder.commit({ after: { index: 2, length: 3, urls }, status: 200, url: page(3) })
      tab.recorder.title('Last', true)
    },
    [`${SHOP}/3 Last`, `${SHOP}/2`, `${SHOP}/1`, `${SHOP}/0`],
  ],
  [
    'where the person leads an agent’s tab',
    (tab) => (tab.agentActs(), (tab.clock.at += 5), tab.personActs(), tab.load([`${SHOP}/a`])),
    [`${SHOP}/a`],
  ],
  ['no endless addresses', (tab) => (tab.load([`${SHOP}/a`]), tab.rest(), tab.move(`${SHOP}/${'b'.repeat(9000)}`)), [`${SHOP}/a`]],
])('the history shows %s', (_what, act, shown) => {
  const tab = openTab()
  act(tab)
  expect(tab.shown()).toEqual(shown)
})

test('the app’s own sign-in leaves no trace in the history, however many pages it needs', () => {
  let isPending = true
  const tab = openTab({ signInAt: (url) => url.includes('/authorize'), signInPending: () => isPending })
  tab.load(['https://id.test/authorize'])
  // This address doesn't match signInAt. It stays hidden because the sign-in began on the page
  // before and is still pending.
  tab.load(['https://id.test/password'])
  isPending = false
  tab.load([`${SHOP}/a`])
  expect(tab.shown()).toEqual([`${SHOP}/a`])
})

test('deleting history does not affect an open page, and neither does a history that cannot be saved', () => {
  const tab = openTab()
  tab.load([`${SHOP}/a`])
  tab.store.clear()
  // The open page still holds the ids of deleted visits, and a title for them must not bring the
  // page back.
  tab.recorder.title('Late', true)
  tab.load([`${SHOP}/b`], { title: 'B' })
  expect(tab.shown()).toEqual([`${SHOP}/b B`])
  expect(tab.store.personHistory(DAY)).toHaveLength(1)

  let isFull = true
  const { store } = openTab()
  const addVisit: typeof store.addVisit = (visit) => {
    if (isFull) throw new Error('disk full')
    return store.addVisit(visit)
  }
  const full = openTab({ store: () => ({ addVisit, setFavicon() {}, setTitle() {} }) })
  full.load([`${SHOP}/a`])
  isFull = false
  full.load([`${SHOP}/b`])
  // Going back to /a doesn't make up for its lost visit, since steps through the list aren't
  // visits.
  full.step(-1)
  full.load([`${SHOP}/c`])
  expect(store.recent().map(({ url }) => url)).toEqual([`${SHOP}/c`, `${SHOP}/b`])
})

test('a navigation is recognised from the back and forward list', () => {
  const before = { index: 1, length: 3, urls: ['a', 'b', 'c'] }
  expect(classifyCommit(undefined, before, 'b')).toBe('new')
  expect(classifyCommit(before, { index: 0, length: 3 }, 'a')).toBe('history-step')
  expect(classifyCommit(before, { index: 1, length: 3 }, 'b')).toBe('reload')
  expect(classifyCommit(before, { index: 1, length: 3 }, 'd')).toBe('replace')
  // The length stays 3 because d takes the place of c, so only the address tells this from a step
  // forward.
  expect(classifyCommit(before, { index: 2, length: 3 }, 'd')).toBe('new')
})
