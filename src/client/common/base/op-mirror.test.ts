/*
 * Checks how a window's own ops are laid over the store's snapshots. `createOwner` stands in for
 * the main process: `answers` holds one open promise per batch, and `tell` sends a snapshot with
 * the number of the last batch that it acknowledges. The last test uses the in-memory bridge
 * instead, which answers by itself.
 */
import { createStore } from 'jotai'
import { expect, test } from 'vitest'
import { createOpMirror, memoryMirrorBridge, type MirrorBridge } from './op-mirror.ts'

type Words = { acks: Record<string, number>; words: string[] }
const show = ({ words }: Words, ops: readonly string[]) => [...words, ...ops].join(' ')

/** A main process that answers when the test says so. */
function createOwner() {
  const answers: PromiseWithResolvers<void>[] = []
  let tell: (snapshot: Words) => void = () => {}
  const bridge: MirrorBridge<Words, string> = {
    initial: { acks: {}, words: ['main'] },
    onChange(listener) {
      tell = listener
      return () => {}
    },
    apply() {
      const answer = Promise.withResolvers<void>()
      answers.push(answer)
      return answer.promise
    },
  }
  // The 9 for `other` exceeds the batch numbers used here, so batches would vanish too early if
  // the mirror read another client's count.
  return { bridge, answers, tell: (words: string[], acked = 0) => tell({ acks: { me: acked, other: 9 }, words }) }
}

test('another window’s change is placed below pending ones, and only a refused batch disappears', async () => {
  const { bridge, answers, tell } = createOwner()
  const { applyOpsAtom, shownAtom } = createOpMirror(bridge, show, 'me')
  const store = createStore()
  store.sub(shownAtom, () => {})
  const sent = ['one', 'two', 'three'].map((word) => store.set(applyOpsAtom, [word]))
  // Without ops, no batch is sent and no number is used up, so `answers` ends with three entries.
  await store.set(applyOpsAtom, [])
  tell(['main', 'other'])
  expect(store.get(shownAtom)).toBe('main other one two three')
  answers[1].reject(new Error('refused'))
  await expect(sent[1]).rejects.toThrow('refused')
  expect(store.get(shownAtom)).toBe('main other one three')
  // Number 1 drops `one` from the pending batches as the snapshot now has it, so it isn't shown
  // twice.
  tell(['main', 'other', 'one'], 1)
  expect(store.get(shownAtom)).toBe('main other one three')
  tell(['main', 'other', 'one', 'three'], 3)
  expect([store.get(shownAtom), answers.length]).toEqual(['main other one three', 3])
})

test('a mirror that was unused for a while continues with the current state', () => {
  const { bridge, tell } = createOwner()
  const { applyOpsAtom, shownAtom } = createOpMirror(bridge, show, 'me')
  const store = createStore()
  expect(store.get(shownAtom)).toBe('main')
  tell(['new'])
  void store.set(applyOpsAtom, (shown) => [`(${shown})`])
  expect(store.get(shownAtom)).toBe('new (new)')
  // Nobody is subscribed, so this snapshot only takes effect at the next line, where mounting
  // rebases the sync and drops batch 1.
  tell(['newer'], 1)
  store.sub(shownAtom, () => {})
  expect(store.get(shownAtom)).toBe('newer')
})

test('without a main process, the page handles the changes itself', async () => {
  const bridge = memoryMirrorBridge<Words, string>({ acks: {}, words: [] }, ({ acks, words }, ops) => ({ acks, words: [...words, ...ops] }))
  const { applyOpsAtom, shownAtom } = createOpMirror(bridge, show, 'me')
  const store = createStore()
  store.sub(shownAtom, () => {})
  const heard: Words[] = []
  bridge.onChange((snapshot) => heard.push(snapshot))
  const applied = store.set(applyOpsAtom, ['a'])
  // The op shows while it is still pending. The bridge tells its listeners only after a microtask.
  expect([store.get(shownAtom), heard]).toEqual(['a', []])
  await applied
  expect([store.get(shownAtom), heard]).toEqual(['a', [{ acks: { me: 1 }, words: ['a'] }]])
  bridge.reset({ words: ['b'] })
  expect(store.get(shownAtom)).toBe('b')
})
