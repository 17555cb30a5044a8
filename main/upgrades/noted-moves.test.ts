import { readdirSync } from 'node:fs'
import { expect, test } from 'vitest'
import { moveTopLevelDrafts } from './drafts/top-level-drafts.ts'
import { createNotedMoves } from './noted-moves.ts'
import { oldFiles } from './old-files.fixture.ts'
import type { Move } from './stored-paths.ts'

test('a launch that is killed once things have moved leaves the stored paths to the next one', () => {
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
  next.rewriteStoredPaths([])
  expect(told).toEqual([[{ from: at('Drafts/2025-03-03'), to: at('.tesselwick/drafts/2025-03-03') }]])
  expect(readdirSync(given.machineDir)).toEqual([])
})
