/*
 * Tests how reply boxes of one chat share drafts through a common store, with each box standing
 * for a window. `keep` records what is written and the timers save it; `follow` returns new
 * content for the box, or undefined if it should leave its text alone. Sending takes two steps:
 * `beginReplySend` claims the draft, and `settleReplySend` reports the outcome once the claim has
 * settled. The later tests make these steps collide or fail, and check that no text is lost.
 */
import { createStore } from 'jotai'
import { beforeEach, expect, test, vi } from 'vitest'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { DraftOp } from '../../../../../shared/drafts.ts'
import { applyDraftOpsAtom, draftsAtom } from '../../../../common/base/drafts.ts'
import { createReplyDraft } from './reply-draft.ts'

const chatId = '2026-05-04 Choir' as ChatId
const words = (prompt: string) => ({ prompt, items: [] })

/** Two reply boxes of the same chat, like in two windows. */
function twoBoxes() {
  // The empty subscription keeps `draftsAtom` mounted during the test, as a component that reads
  // it would.
  const store = createStore()
  store.sub(draftsAtom, () => {})
  // Removes any drafts the atom already holds, so the boxes open without them.
  const left = store.get(draftsAtom).map(({ id }) => ({ type: 'remove', id }) as const)
  void store.set(applyDraftOpsAtom, left)
  const boxes = [createReplyDraft({ chatId, store }), createReplyDraft({ chatId, store })]
  for (const box of boxes) box.open()
  // The text of each stored draft, marked if it is being sent. Stored `words` are a plain string,
  // unlike the object that the boxes take.
  const kept = () => store.get(draftsAtom).map(({ sendingTo, words: prompt }) => (sendingTo ? `sending ${prompt}` : prompt))
  return { boxes, kept, store }
}

// Vitest runs the returned function after each test, which restores the real timers.
beforeEach(() => {
  vi.useFakeTimers()
  return () => vi.useRealTimers()
})

test('another window shows what is written here until somebody writes there, and is cleared when it is sent', async () => {
  const { boxes, kept } = twoBoxes()
  const [here, there] = boxes
  here.keep(words('Hello'))
  // Saving waits for timers, so the other box has nothing to follow until they have run.
  await vi.runAllTimersAsync()
  expect(there.follow()).toMatchObject(words('Hello'))
  expect(here.follow()).toBeUndefined()

  const { claimed, draftId } = here.beginReplySend(words('Hello'))
  expect(kept()).toEqual(['sending Hello'])
  await claimed
  // The claim alone empties the other box, before the outcome of sending is known.
  expect(there.follow()).toMatchObject(words(''))
  await here.settleReplySend({ draftId, ok: true })
  expect(kept()).toEqual([])

  // Neither box follows the other before writing, so each text gets a draft of its own.
  there.keep(words('Mine'))
  here.keep(words('Yours'))
  await vi.runAllTimersAsync()
  expect([here.follow(), there.follow()]).toEqual([undefined, undefined])
  expect(kept().toSorted()).toEqual(['Mine', 'Yours'])
})

test('many unfinished replies can each be restored, one after the other', async () => {
  const { boxes, store } = twoBoxes()
  for (const [box, prompt] of [
    [boxes[0], 'One'],
    [boxes[1], 'Two'],
    [createReplyDraft({ chatId, store }), 'Three'],
  ] as const) {
    box.keep(words(prompt))
    await vi.runAllTimersAsync()
  }
  const [box] = boxes
  // Each swap takes the first of the other drafts. The box begins with `One`, so seeing three
  // different texts in three swaps means that `One` was put away and came back, and none was
  // repeated ahead of another.
  const seen = [1, 2, 3].map(() => box.swapInReplyDraft(box.others()[0].id)?.prompt)
  expect(new Set(seen)).toEqual(new Set(['One', 'Two', 'Three']))
})

test('a reply in another computer’s box comes into this one only when the person moves it, and both versions stay if both write', async () => {
  const { boxes, kept, store } = twoBoxes()
  const [here] = boxes
  const elsewhere = { computer: 'Laptop', device: 'dev_1' }
  const theirs = { id: 'theirs', chatId, words: 'Dear all', createdAt: 1, updatedAt: Date.now() + 1, elsewhere }
  await store.set(applyDraftOpsAtom, [{ type: 'create', draft: theirs }])
  // The draft is the newest there is, yet the box opens empty and follows nothing, because
  // `elsewhere` marks it as being in another computer's box.
  expect([here.open(), here.follow()]).toMatchObject([words(''), undefined])
  expect(here.others()).toMatchObject([{ words: 'Dear all', elsewhere }])

  expect(here.swapInReplyDraft('theirs')).toMatchObject(words('Dear all'))
  // Swapping the draft in clears its mark, so it now belongs to this box.
  expect(store.get(draftsAtom).find(({ id }) => id === 'theirs')?.elsewhere).toBeUndefined()
  here.keep(words('Dear all, thanks'))
  // The other computer takes the draft back while the added words are still unsaved. The box keeps
  // its text, which is then saved as a separate draft.
  await store.set(applyDraftOpsAtom, [{ type: 'update', id: 'theirs', set: { elsewhere } }])
  expect(here.follow()).toBeUndefined()
  await vi.runAllTimersAsync()
  expect(here.follow()).toBeUndefined()
  expect(kept()).toEqual(['Dear all', 'Dear all, thanks'])

  // The main process knew of it first, and kept what was written here apart.
  const [mine] = store.get(draftsAtom).filter((draft) => !draft.elsewhere)
  // A copy of this box's draft under a new id, while the old id goes to the other computer with
  // the older text. The box has to move on to the copy without changing what it shows.
  const apart = { ...mine, id: 'apart' }
  await store.set(applyDraftOpsAtom, [
    { type: 'update', id: mine.id, set: { elsewhere, words: 'Dear all' } },
    { type: 'create', draft: apart },
  ])
  expect([here.follow(), here.held()?.id]).toEqual([undefined, 'apart'])
  // Now the box has no unsaved changes when its draft goes elsewhere, so it is emptied.
  await store.set(applyDraftOpsAtom, [{ type: 'update', id: 'apart', set: { elsewhere } }])
  expect(here.follow()).toMatchObject(words(''))
})

test('an emptied box shows again what is written elsewhere, but not what was put away before', async () => {
  const { boxes, kept } = twoBoxes()
  const [here, there] = boxes
  there.keep(words('Mine'))
  here.keep(words('Yours'))
  await vi.runAllTimersAsync()
  const { claimed, draftId } = here.beginReplySend(words('Yours'))
  await claimed
  await here.settleReplySend({ draftId, ok: true })
  // `Mine` was already there while `Yours` was being written, so it doesn't jump into the emptied
  // box and is only offered among the others.
  expect(here.follow()).toBeUndefined()
  expect(here.others()).toMatchObject([{ words: 'Mine' }])

  // A new change makes that draft current again: it leaves the others and appears in this box.
  there.keep(words('Mine, too'))
  await vi.runAllTimersAsync()
  expect(here.others()).toEqual([])
  expect(here.follow()).toMatchObject(words('Mine, too'))
  there.keep(words(''))
  await vi.runAllTimersAsync()
  expect(here.follow()).toMatchObject(words(''))
  expect(kept()).toEqual([])
})

test('text that could not be sent becomes a draft again, together with what was written since', async () => {
  const { boxes, kept } = twoBoxes()
  const [box] = boxes
  const { claimed, draftId } = box.beginReplySend(words('First'))
  await claimed
  box.keep(words('Second'))
  await vi.runAllTimersAsync()
  expect(kept()).toEqual(['sending First', 'Second'])
  // The failed text is put back in front of the newer text before the outcome is reported.
  // Settling must then leave one draft with both, not a second copy of `First`.
  box.keep(words('First\nSecond'))
  await box.settleReplySend({ draftId, ok: false })
  expect(kept()).toEqual(['First\nSecond'])
})

test('if two windows write to the same draft at the same moment, everything is kept', async () => {
  const { boxes, kept } = twoBoxes()
  const [here, there] = boxes
  here.keep(words('Hello'))
  await vi.runAllTimersAsync()
  expect(there.follow()).toMatchObject(words('Hello'))
  // Both boxes now hold the same draft, and both change it before either save has run.
  here.keep(words('Hello, you'))
  there.keep(words('Hello, all'))
  await vi.runAllTimersAsync()
  expect([here.follow(), there.follow()]).toEqual([undefined, undefined])
  expect(kept()).toEqual(['Hello, you', 'Hello, all'])
})

test('text that cannot be saved stays in its box, and is saved with the next change', async () => {
  const store = createStore()
  let isDown = true
  // Only writing fails. Reads still go to the real store, and setting `isDown` to false lets
  // writes through again.
  const set = ((...args: Parameters<typeof store.set>) =>
    isDown ? Promise.reject(new Error('No connection')) : store.set(...args)) as typeof store.set
  const box = createReplyDraft({ chatId, store: { get: store.get, set } })
  box.open()
  box.keep(words('Hello'))
  await vi.runAllTimersAsync()
  expect(box.follow()).toBeUndefined()
  isDown = false
  box.keep(words('Hello, you'))
  await vi.runAllTimersAsync()
  expect(store.get(draftsAtom)).toContainEqual(expect.objectContaining({ words: 'Hello, you' }))
})

/** The main process with a full disk: it has the drafts' text, reserves none of them, and reports that they aren't saved. */
function fillDisk(store: ReturnType<typeof createStore>) {
  // Taken before `store.set` is replaced, since `refuse` would otherwise call itself.
  const { set } = store
  const refuse = async (_target: unknown, ops: readonly DraftOp[]) => {
    // A claim becomes a plain update of the words, so the draft has its text but is never marked
    // as being sent.
    const asHeld = ops.flatMap((op) => (op.type === 'claim' ? { type: 'update' as const, id: op.id, set: { words: op.words } } : op))
    await set(applyDraftOpsAtom, asHeld)
    // Thrown after the changes were applied, so the store shows them although the caller is told
    // that they failed. Batches that only remove drafts or mark them as sent succeed.
    if (ops.some(({ type }) => type !== 'remove' && type !== 'sent')) throw new Error('ENOSPC: no space left on device, write')
  }
  store.set = refuse as typeof set
  return { makeRoom: () => void (store.set = set) }
}

test('on a full disk, unsent text stays in the box, and is sent unchanged once there is space', async () => {
  // Runs once with nothing written after the failed attempt, and once with `Second` written in
  // between.
  for (const since of ['', 'Second']) {
    const { boxes, kept, store } = twoBoxes()
    const [box] = boxes
    const disk = fillDisk(store)
    box.keep(words('First'))
    await vi.runAllTimersAsync()
    const { claimed, draftId } = box.beginReplySend(words('First'))
    await expect(claimed).rejects.toThrow('ENOSPC')
    // The refused draft is still this box's own, so it must not be offered as another one.
    expect(box.others()).toEqual([])
    if (since) {
      box.keep(words(since))
      await vi.runAllTimersAsync()
    }
    const back = since ? `First\n${since}` : 'First'
    box.keep(words(back))
    await box.settleReplySend({ draftId, ok: false })
    expect(box.others()).toEqual([])
    expect(box.held()?.words).toBe(back)
    expect(box.follow()).toBeUndefined()

    disk.makeRoom()
    const again = box.beginReplySend(words(back))
    await again.claimed
    expect(kept()).toContain(`sending ${back}`)
    await box.settleReplySend({ draftId: again.draftId, ok: true })
    // Nothing may remain from the refused attempt either, or the sent text would turn up again as
    // a draft.
    expect([box.others(), kept()]).toEqual([[], []])
  }
})

test('what another window writes to a draft while it is being sent from here is kept', async () => {
  const { boxes, kept } = twoBoxes()
  const [here, there] = boxes
  here.keep(words('Hello'))
  await vi.runAllTimersAsync()
  // Following first makes both boxes share one draft, so the next change is written to the draft
  // that is about to be sent.
  there.follow()
  there.keep(words('Hello, all'))
  await vi.runAllTimersAsync()
  const { claimed, draftId } = here.beginReplySend(words('Hello'))
  await claimed
  await here.settleReplySend({ draftId, ok: true })
  expect(kept()).toEqual(['Hello, all'])
  // The other box has its own words now, so sending from here doesn't empty it as it would a box
  // that only follows.
  expect(there.follow()).toBeUndefined()
})
