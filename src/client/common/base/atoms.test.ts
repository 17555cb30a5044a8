/*
 * Tests the atoms for app-wide dialogs and unsent messages by writing to a new jotai store and
 * reading the result back.
 */
import { createStore } from 'jotai'
import { expect, test } from 'vitest'
import type { Draft } from '../../../shared/drafts.ts'
import { applyDraftOpsAtom, areDraftsHereAtom, draftsAtom, removeDraftAtom, updateDraftAtom } from './drafts.ts'
import { ostrelModalAtom } from '../modals/ostrel-modal.ts'

test('one app-wide dialog is open at a time, and the replaced one does not close the next', () => {
  const store = createStore()
  const settings = ostrelModalAtom<{ page: string }>()
  const signIn = ostrelModalAtom<string>()
  const open = () => [store.get(settings), store.get(signIn)]
  store.set(settings, { page: 'a' })
  store.set(settings, { page: 'b' })
  expect(open()).toEqual([{ page: 'b' }, null])
  store.set(signIn, 'account')
  // Closing `settings` here comes after `signIn` has taken its place, so it must leave `signIn`
  // open.
  store.set(settings, null)
  expect(open()).toEqual([null, 'account'])
  store.set(signIn, null)
  expect(open()).toEqual([null, null])
})

test('a draft is changed with its intended result', async () => {
  const store = createStore()
  store.sub(draftsAtom, () => {})
  const draft: Draft = { id: 'a', words: 'hi', createdAt: 1, updatedAt: 1, projectId: 'p' }
  await store.set(applyDraftOpsAtom, [{ type: 'create', draft }])
  // Leaving out `projectId` makes the update op name it in `unset`, while `words` goes in `set`.
  // The unchanged `createdAt` is in neither.
  await store.set(updateDraftAtom, { id: 'a', update: ({ projectId: _gone, ...rest }) => ({ ...rest, words: 'you' }) })
  // An unknown id gives an empty list of ops, so no draft appears.
  await store.set(updateDraftAtom, { id: 'none', update: (each) => each })
  expect([store.get(draftsAtom), store.get(areDraftsHereAtom)]).toEqual([[{ id: 'a', words: 'you', createdAt: 1, updatedAt: 1 }], true])
  await store.set(removeDraftAtom, 'a')
  expect(store.get(draftsAtom)).toEqual([])
})
