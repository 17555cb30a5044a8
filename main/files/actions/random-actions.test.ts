/*
 * Checks that undoing everything restores a randomly grown tree after random actions. The tree is
 * grown once, and every round starts from what the previous round's undos left, with its own
 * actions and its own journal. Both seeds derive from `SEED`, and a failure prints the seed, the
 * round and the steps taken.
 */
import { existsSync, mkdirSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createTestActions, temporaryFolder, treeOf } from './file-actions.fixture.ts'
import { actAtRandom, growTree, randomFrom } from './random-actions.fixture.ts'

/** To run more: `FILE_ROUNDS=50 vitest run main/files/actions/random-actions.test.ts`. */
const ROUNDS = Number(process.env.FILE_ROUNDS ?? 2)
const SEED = Number(process.env.FILE_SEED ?? 1)

test('after the last undo, a folder is byte for byte the same, whatever was done to it', { timeout: ROUNDS * 60_000 }, async () => {
  // Shared memory is normally a file system of its own, so with this second root moves can also
  // cross from one disk to another.
  const other = existsSync('/dev/shm') ? [temporaryFolder('/dev/shm')] : []
  const roots = [path.join(temporaryFolder(), 'tree'), ...other]
  mkdirSync(roots[0])
  growTree(roots, 2000, randomFrom(SEED))
  const trees = () => roots.map((root) => treeOf(root))
  const before = trees()
  for (let round = 0; round < ROUNDS; round++) {
    // Seed 1 gives 1000 for round 0 and 1001 for round 1.
    const random = randomFrom(SEED * 1000 + round)
    const own = createTestActions()
    const done: string[] = []
    for (let count = 1 + random.below(100); count > 0; count--) {
      // Sometimes undoes a few actions in between.
      if (random.below(5) === 0 && own.services.journal.latest()) done.push(`undo ${(await own.undo()).kind}`)
      else done.push(await actAtRandom(roots, own, random))
    }
    while (own.services.journal.latest()) done.push(`undo ${(await own.undo()).kind}`)
    expect(trees(), `seed ${SEED}, round ${round}:\n${done.join('\n')}`).toEqual(before)
    expect(own.services.leftovers.all()).toEqual([])
    if (process.env.FILE_ROUNDS) console.log(done.join('\n'))
  }
})
