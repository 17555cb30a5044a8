/*
 * Runs the store for kept state, and the layer for windows above it, against real files in a new
 * temporary folder for each test. Failures are made with the file system itself: a folder in the
 * place of a file can be neither read nor replaced, and a file in the place of a folder blocks
 * everything below it. A store reads its files at the first access and then answers from memory,
 * so it matters whether a test prepares the disk before or after that access. What reached the
 * disk is read back directly, and logged lines gather in `said`.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { APP_TABS_KEY, CLOSED_SITES_KEY, memberKey, STAGED_ASKS_KEY, WINDOW_TABS_KEY } from '../../../src/shared/kept-files.ts'
import { siteGroupOf } from '../../../src/shared/tab-groups.ts'
import { createKeptState } from './kept-state.ts'
import { createKeptStateStore, WRITE_DELAY_MS } from './kept-state-store.ts'
import { rewriteAddressesIn } from './rewrite-addresses.ts'

let dir: string
const said: string[] = []
/**
 * Makes log lines comparable: the folder is cut out and a long number, such as a time in
 * milliseconds, is replaced. `/tmp/kept-x/view.json.corrupt-1700000000000` becomes
 * `/view.json.corrupt-<ms>`. Only the first argument is kept, so the error passed with a message
 * doesn't appear.
 */
const say = (line: unknown) =>
  void said.push(
    String(line)
      .replaceAll(dir, '')
      .replace(/\d{10,}/, '<ms>'),
  )
const logger = { ...silentLogger, warn: say, error: say }
const fileOf = (name: string) => path.join(dir, name)
const write = (name: string, text: string) => {
  mkdirSync(path.dirname(fileOf(name)), { recursive: true })
  writeFileSync(fileOf(name), text)
}
const read = (name: string): unknown => JSON.parse(readFileSync(fileOf(name), 'utf8'))
beforeEach(() => {
  dir = mkdtempSync(path.join(tmpdir(), 'kept-'))
  // Empties the array in place, because `say` holds on to this one.
  said.length = 0
})

test.each(['[]', 'null', '3', '{"a":1'])('a file that contains %s is set aside, and the next write creates a new one', (text) => {
  write('view.json', text)
  const store = createKeptStateStore({ dirOf: () => dir, logger })
  // This is the first access, so the file is set aside here. The missing `layout.json` simply
  // counts as empty and is not logged.
  expect(store.snapshot()).toEqual({ layout: {}, view: {} })
  store.set('view', 'a', 1)
  // Once the bad file is out of the way, the store starts from an empty object and may write
  // again.
  expect(store.flush()).toBe(true)
  const aside = readdirSync(dir).find((name) => name.startsWith('view.json.corrupt-')) ?? ''
  expect([read('view.json'), readFileSync(fileOf(aside), 'utf8')]).toEqual([{ a: 1 }, text])
  expect(said).toEqual(['Set aside kept state in /view.json, not a JSON object, as /view.json.corrupt-<ms>'])
})

test('an unreadable file is never overwritten, and changes last as long as the app runs', () => {
  // Reading a folder fails with something other than ENOENT, so the file counts as unreadable and
  // not as missing.
  mkdirSync(fileOf('view.json'))
  const store = createKeptStateStore({ dirOf: () => dir, logger })
  // Even `set` reads first, so the file is marked unreadable here. The mark outlasts the good file
  // that appears below.
  store.set('view', 'a', 1)
  rmSync(fileOf('view.json'), { recursive: true })
  write('view.json', '{"good":1}')
  expect(store.flush()).toBe(false)
  expect([store.snapshot().view, read('view.json')]).toEqual([{ a: 1 }, { good: 1 }])
  expect(said).toEqual(['Could not read kept state in /view.json', 'Not writing kept state over /view.json, which could not be read'])
})

test('what did not fit on a full disk is saved when the app ends', () => {
  const store = createKeptStateStore({ dirOf: () => dir, logger })
  store.set('view', 'a', 1)
  // Made only after `set` has read the missing file, so the folder blocks the write but doesn't
  // mark the file unreadable.
  mkdirSync(fileOf('view.json'))
  expect(store.flush()).toBe(false)
  rmSync(fileOf('view.json'), { recursive: true })
  // The failed flush left the file among the pending ones, so this one writes it without another
  // `set`. The array is filled from left to right, so the flush comes before the read.
  expect([store.flush(), read('view.json')]).toEqual([true, { a: 1 }])
})

test('comments on files that could not be saved are known, so that a quit can ask about them', () => {
  const kept = createKeptState({ dir: () => dir, logger })
  const comment = memberKey(STAGED_ASKS_KEY, 'a')
  const setInWindow = (key: string, value: unknown) => kept.setKeptState('layout', key, value)
  setInWindow('width', 1)
  mkdirSync(fileOf('layout.json'))
  // The width is unsaved in the same file, but it isn't a comment and must not count.
  expect(kept.hasUnsavedMembers(STAGED_ASKS_KEY)).toBe(false)
  setInWindow(comment, { instruction: 'Shorter' })
  expect(kept.hasUnsavedMembers(STAGED_ASKS_KEY)).toBe(true)
  setInWindow(comment, undefined)
  // The removal hasn't reached the disk either, but a comment that is gone is no loss to ask
  // about.
  expect(kept.hasUnsavedMembers(STAGED_ASKS_KEY)).toBe(false)
  setInWindow(comment, { instruction: 'Shorter' })
  rmSync(fileOf('layout.json'), { recursive: true })
  // Nothing flushes here explicitly and no timer can fire in between, so the question itself has
  // to try the write before it answers.
  expect([kept.hasUnsavedMembers(STAGED_ASKS_KEY), read('layout.json')]).toEqual([
    false,
    { width: 1, [comment]: { instruction: 'Shorter' } },
  ])
})

test('several quick changes are one write, and a key without a value is deleted', () => {
  vi.useFakeTimers()
  try {
    write('view.json', '{"old":1,"__proto__":2}')
    const store = createKeptStateStore({ dirOf: () => dir, logger })
    store.set('view', 'a', 1)
    // The delay runs from the first change. At 199 ms two more changes join without restarting it,
    // and one more millisecond writes all three.
    vi.advanceTimersByTime(WRITE_DELAY_MS - 1)
    store.set('view', 'old', undefined)
    store.set('view', '__proto__', { x: 3 })
    expect(read('view.json')).toHaveProperty('old')
    vi.advanceTimersByTime(1)
    // Compares the text, because the order of keys matters too: `__proto__` keeps its place from
    // the file, `a` comes last as a new key, and `old` is gone.
    expect(readFileSync(fileOf('view.json'), 'utf8').replace(/\s/g, '')).toBe('{"__proto__":{"x":3},"a":1}')
    // `toString` is only inherited, so it must not pass for a kept value.
    expect([store.get('view', 'toString'), store.get('view', '__proto__')]).toEqual([undefined, { x: 3 }])
  } finally {
    // Restored even after a failure, or the tests that follow would run on a clock that stands
    // still.
    vi.useRealTimers()
  }
})

test('the first window’s values are only removed from the shared file once they are in its own', () => {
  write('layout.json', JSON.stringify({ [APP_TABS_KEY]: 'tabs', other: 1 }))
  // With a file called `windows`, no folder of that name can be made, so the window's own file
  // can't be written.
  write('windows', 'a file in the folder’s place')
  const blocked = createKeptState({ dir: () => dir, logger })
  expect(blocked.getWindowKeptState('app', APP_TABS_KEY)).toBe('tabs')
  blocked.flushKeptState()
  expect(read('layout.json')).toEqual({ [APP_TABS_KEY]: 'tabs', other: 1 })
  rmSync(fileOf('windows'))
  // A second instance reads the files anew, as after a restart.
  const free = createKeptState({ dir: () => dir, logger })
  // Opening the window's store is enough to start the move, without reading or setting a value.
  free.windowStoreOf('app')
  free.flushKeptState()
  expect([read('layout.json'), read('windows/app.json')]).toEqual([{ other: 1 }, { [APP_TABS_KEY]: 'tabs' }])
})

test('closed windows count until they are forgotten, and no id leads outside their folder', () => {
  write('windows/closed.json', '{"k":"closed"}')
  write('windows/none.json', '{}')
  const kept = createKeptState({ dir: () => dir, logger })
  kept.setWindowKeptState('open', 'k', 'open')
  kept.setWindowKeptState('asking', 'k', 'asking')
  // Values come from closed windows on the disk and from open ones not yet written. The asking
  // window is left out, and so is `none`, which has no such key.
  expect(kept.otherWindowsValues('k', 'asking')).toEqual(['closed', 'open'])
  for (const id of ['closed', 'open', 'never']) kept.forgetWindowKeptState(id)
  // A change still pending for a forgotten window must not bring its file back.
  kept.flushKeptState()
  expect([kept.otherWindowsValues('k', 'asking'), existsSync(fileOf('windows/open.json')), said]).toEqual([[], false, []])
  // This id would lead to `view.json` beside the folder of the windows.
  expect(() => kept.windowStoreOf('../view')).toThrow('no window')
})

test('the main process reads the tabs that windows stored, and survives invalid ones', () => {
  const kept = createKeptState({ dir: () => dir, logger })
  const strip = { tabs: [{ id: 'a', pathname: '/apps' }], selectedId: 'a', recentlyClosed: [] }
  kept.setWindowKeptState('one', APP_TABS_KEY, strip)
  kept.setWindowKeptState('two', APP_TABS_KEY, { tabs: 5 })
  expect([kept.keptTabsOf('one'), kept.keptTabsOf('two').tabs]).toEqual([strip, []])
  // Stored before the valid group, so the search for tab `b` has to get past a value that isn't a
  // list.
  kept.setKeptState('layout', memberKey(WINDOW_TABS_KEY, 'broken'), { tabs: 'b' })
  kept.setKeptState('layout', memberKey(WINDOW_TABS_KEY, 'site:x'), { tabs: [{ id: 'b' }] })
  // Tab `a` exists, but in a window's own strip and not in a tab group.
  expect([kept.keptTabGroupOf('b'), kept.keptTabGroupOf('a')]).toEqual(['site:x', undefined])
  kept.forgetTabGroup('site:x')
  expect(kept.keptTabGroupOf('b')).toBeUndefined()
})

test('the pages of closed tabs go with the browsing history of their time, also in closed windows', () => {
  const kept = createKeptState({ dir: () => dir, logger })
  const recentlyClosed = [
    { id: 'a', pathname: '/sites/new', closedAt: 20 },
    { id: 'b', pathname: '/sites/old', closedAt: 10 },
  ]
  kept.setWindowKeptState('closed', APP_TABS_KEY, { tabs: [], selectedId: null, recentlyClosed })
  kept.setWindowKeptState('closed', CLOSED_SITES_KEY, { [siteGroupOf('new')]: [{}], [siteGroupOf('old')]: [{}] })
  // Only the page closed at 20 falls into the time since 15; the one closed at 10 stays. Without
  // `since`, everything goes.
  kept.forgetClosedSites({ since: 15 })
  expect(kept.getWindowKeptState('closed', CLOSED_SITES_KEY)).toEqual({ [siteGroupOf('old')]: [{}] })
  kept.forgetClosedSites({})
  expect(kept.getWindowKeptState('closed', CLOSED_SITES_KEY)).toEqual({})
})

test('addresses in Files follow moved folders, wherever they are stored', () => {
  const moved = '/files?root=%2Fold%2Fa+b&view=list&select=%2Fold'
  // Only `a` holds an address to change. The path in `c` lies elsewhere, `d` is a bare path and
  // not an address, and `e` has a broken percent sequence that must not stop the rest.
  write('layout.json', JSON.stringify({ a: [{ b: moved }], c: '/files?file=~/x', d: '/old', e: '/files?file=%E0%A4%A' }))
  const where = (place: string) => place.replace('/old', '/new place')
  expect(rewriteAddressesIn(fileOf('layout.json'), where, logger)).toEqual([
    `wrote 1 value(s) with the new paths in ${fileOf('layout.json')}`,
  ])
  // `root` is decoded, moved and encoded again, with spaces as plus signs, while `select` keeps
  // its old value.
  expect(read('layout.json')).toMatchObject({ a: [{ b: '/files?root=%2Fnew+place%2Fa+b&view=list&select=%2Fold' }], d: '/old' })
  // A second run finds nothing left to change and reports nothing.
  expect(rewriteAddressesIn(fileOf('layout.json'), where, logger)).toEqual([])
})
