/*
 * Drives `createKeptState` through a fake bridge and a fresh jotai store. Writes made by this
 * window pile up in `sent`, while `tell` delivers a change as if another window had made it, so a
 * test can check both what is shown and what is passed on. Changes from `tell` must not show up in
 * `sent`, or windows would echo each other.
 */
import { createStore } from 'jotai'
import { RESET } from 'jotai/utils'
import { expect, test } from 'vitest'
import type { KeptFile, KeptState } from '../../../shared/kept-files.ts'
import { createKeptState } from './kept-state.ts'

/** A bridge that records what is sent. `tell` simulates another window's change. */
function createWindow(initial: KeptState = {}) {
  const sent: [KeptFile, string, unknown][] = []
  // Does nothing until the kept state subscribes, which happens at its first reading or write and
  // not at its creation.
  let tell: (file: KeptFile, key: string, value?: unknown) => void = () => {}
  const kept = createKeptState({
    atStart: initial,
    initial,
    onChange(listener) {
      tell = listener
      return () => {}
    },
    otherWindows: () => ['other'],
    set: (...change) => void sent.push(change),
  })
  // The wrapper looks up `tell` at each call. Handing out the variable itself would pass on the
  // empty function from above, since `onChange` hasn't run yet.
  return { kept, sent, store: createStore(), tell: (file: KeptFile, key: string, value?: unknown) => tell(file, key, value) }
}

test('a stored value is there at the first reading, with the right type or not at all, and follows other windows', () => {
  // `list` holds an object where the atom expects an array, so it falls back to `[]`.
  const { kept, sent, store, tell } = createWindow({ view: { zoom: 1.5, list: { not: 'a list' } } })
  const zoom = kept.keptAtom('view', 'zoom', 1)
  const list = kept.keptAtom<string[]>('view', 'list', [])
  const half = kept.keptAtom('view', 'zoom', 1, (value) => Number(value) / 2)
  expect([store.get(zoom), store.get(list), store.get(half)]).toEqual([1.5, [], 0.75])
  const stop = store.sub(zoom, () => {})
  tell('view', 'zoom', 2)
  // The key is the same but the file isn't, so `zoom` stays 2.
  tell('layout', 'zoom', 9)
  expect([store.get(zoom), sent]).toEqual([2, []])
  stop()
  // Unsubscribing doesn't end the atom's own listener, so 3 still arrives.
  tell('view', 'zoom', 3)
  expect(store.get(zoom)).toBe(3)
  store.set(zoom, (before) => before + 1)
  store.set(zoom, RESET)
  expect([store.get(zoom), sent]).toEqual([1, [['view', 'zoom', 4], ['view', 'zoom', undefined]]]) // prettier-ignore
})

test('a change that changes nothing is neither sent nor rendered, except for the first value', () => {
  const { kept, sent, store } = createWindow({ view: { old: [1] } })
  const lists = ['old', 'new'].map((key) => kept.keptAtom<number[]>('view', key, [], (value) => [...(value as number[])]))
  let renders = 0
  for (const list of lists) store.sub(list, () => renders++)
  const seen = lists.map((list) => store.get(list))
  // `new` isn't stored yet, so its first write is sent although it changes nothing. The second
  // round finds it stored and sends nothing.
  for (let time = 0; time < 2; time++) for (const list of lists) store.set(list, (before) => before)
  expect(sent).toEqual([['view', 'new', []]])
  expect(lists.map((list) => store.get(list))).toEqual([[1], []])
  expect([renders, store.get(lists[0]) === seen[0]]).toEqual([0, true])
})

test('a value that is taken is removed', () => {
  const { kept, sent } = createWindow({ window: { feedback: 'text' } })
  expect([1, 2].map(() => kept.takeKept('window', 'feedback'))).toEqual(['text', undefined])
  expect(sent).toEqual([['window', 'feedback', undefined]])
  const outside = createKeptState(undefined)
  outside.writeKept('view', 'a', 1)
  expect([outside.takeKept('view', 'a'), outside.keptInOtherWindows('a')]).toEqual([1, []])
})

const tabs = {
  fileOf: (member: string): KeptFile => (member.startsWith('host') ? 'window' : 'layout'),
  key: 'tabs',
  join: (members: ReadonlyMap<string, unknown>) => Object.fromEntries(members),
  split: (value: Record<string, unknown>) => new Map(Object.entries(value)),
}

test('a value with many members only sends those that changed, each to its own file', () => {
  // `fileOf` puts `host1` in `window`, so the entry found in `layout` is skipped.
  const { kept, sent, store } = createWindow({ layout: { 'tabs/a': [1], 'tabs/b': [2], 'tabs/host1': 'wrong file', 'tabs/': 0 } })
  const atom = kept.keptMembersAtom(tabs)
  expect(store.get(atom)).toEqual({ a: [1], b: [2] })
  store.set(atom, { a: [1], b: [2] })
  expect(sent).toEqual([])
  store.set(atom, { a: [1], host1: [3] })
  expect(sent).toEqual([['layout', 'tabs/b', undefined], ['window', 'tabs/host1', [3]]]) // prettier-ignore
})

test('a window that was inactive undoes nothing that another window did in the meantime', () => {
  const { kept, sent, store, tell } = createWindow({ layout: { 'tabs/a': [1], 'tabs/b': [1], 'tabs/c': [1] } })
  const atom = kept.keptMembersAtom(tabs)
  const seen = store.get(atom)
  tell('layout', 'tabs/new', ['theirs'])
  tell('layout', 'tabs/b', ['theirs'])
  tell('layout', 'tabs/c')
  // Compared with `seen`, only `a` differs. `b` and `c` are still `[1]` there, so the other
  // window's new value and removal stand, and `new` isn't deleted because `seen` didn't have it.
  store.set(atom, { ...seen, a: [2] })
  expect(sent).toEqual([['layout', 'tabs/a', [2]]])
  expect(store.get(atom)).toEqual({ a: [2], b: ['theirs'], new: ['theirs'] })
})
