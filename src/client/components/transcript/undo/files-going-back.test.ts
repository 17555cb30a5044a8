/*
 * Checks how the file changes of several replies are merged for one Undo, and how undoing goes on
 * when a reply rejects. Replies are plain literals, the later one first, and the undo call is
 * passed in, so no disk is touched.
 */
import { expect, test } from 'vitest'
import { filesGoingBack, undoEach } from './files-going-back.ts'

test('a file that two replies under one footer changed is not said to stay', () => {
  const [plan, songs] = ['/choir/plan.txt', '/choir/songs.txt'].map((file) => ({ copy: `${file}.kept`, file }))
  const later = { back: [plan], changedSince: [] }
  const earlier = { back: [songs], changedSince: ['plan.txt', 'tour.txt'] }
  expect(filesGoingBack([later, earlier])).toEqual({ back: [plan, songs], since: ['tour.txt'] })
})

test('of several replies, one that refuses holds up none of the others, and nothing that went back is called a failure', async () => {
  const [later, earlier] = ['/choir/plan.txt', '/choir/songs.txt'].map((file) => ({
    back: [{ copy: `${file}.kept`, file }],
    changedSince: [],
  }))
  const locked = new Error('It is read-only.')
  const reasonOf = (cause: unknown) => (cause as Error).message
  const undo = async (reply: typeof later) => (reply === later ? Promise.reject(locked) : { refused: [], restored: ['songs.txt'] })
  expect(await undoEach([later, earlier], { reasonOf, undo })).toEqual({
    refused: [{ name: 'plan.txt', reason: 'It is read-only.' }],
    restored: ['songs.txt'],
  })
  // With the only reply rejecting, nothing is restored or trashed, so the first failure is thrown
  // on; `toBe` holds it to the same error object.
  await expect(undoEach([later], { reasonOf, undo })).rejects.toBe(locked)
})
