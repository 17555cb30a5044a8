/*
 * Tests that a record of moves outlives a killed launch. Each `createNotedMoves` on the same
 * machine folder stands for one launch: it reads what the previous one recorded and hands it, with
 * its own moves, to its callback. Spreading it last over `given` makes the draft upgrade use it.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { moveTopLevelDrafts } from './drafts/top-level-drafts.ts'
import { createNotedMoves } from './noted-moves.ts'
import { oldFiles } from './old-files.fixture.ts'
import { follow, type Move } from './stored-paths.ts'

test('if a launch is killed after moving files, the next one updates the stored paths', () => {
  const draft = '---\nid: one\ncreated: 2025-03-03T09:30:00.000Z\n---\n\nWords\n'
  const { at, given } = oldFiles({ 'Drafts/2025-03-03/DRAFT.md': draft })
  const killed = createNotedMoves(given.machineDir, () => {
    throw new Error('killed')
  })
  expect(() => moveTopLevelDrafts({ ...given, ...killed })).toThrow('killed')

  const told: (readonly Move[])[] = []
  const next = createNotedMoves(given.machineDir, (moves) => {
    told.push(moves)
    return []
  })
  expect(moveTopLevelDrafts({ ...given, ...next }).done).toEqual([])
  next.rewriteStoredPaths([])
  // The call before this one, at the latest, hands over the recorded move and clears it, so this
  // one has nothing to tell.
  next.rewriteStoredPaths([])
  expect(told).toEqual([[{ from: at('Drafts/2025-03-03'), to: at('.tesselwick/drafts/2025-03-03') }]])
  expect(readdirSync(given.machineDir)).toEqual([])
})

test('if the new place is taken before the draft is moved, no stored path leads to what is there', () => {
  const draft = '---\nid: one\ncreated: 2025-03-03T09:30:00.000Z\n---\n\nWords\n'
  const { at, given } = oldFiles({ 'Drafts/Trip/DRAFT.md': draft, 'Drafts/Trip/photo.png': 'its own' })
  createNotedMoves(given.machineDir, () => []).noteMoves([{ from: at('Drafts/Trip'), to: at('.tesselwick/drafts/Trip') }])
  mkdirSync(at('.tesselwick/drafts/Trip'), { recursive: true })
  // The same file name in both folders makes the order matter: followed first, the older record
  // would lead to this other photo instead of the one in `Trip 2`.
  writeFileSync(at('.tesselwick/drafts/Trip/photo.png'), 'another')

  let place = ''
  const next = createNotedMoves(given.machineDir, (moves) => {
    place = follow(at('Drafts/Trip/photo.png'), moves, moves.length).place
    return []
  })
  moveTopLevelDrafts({ ...given, ...next })
  expect(place).toBe(at('.tesselwick/drafts/Trip 2/photo.png'))
})
