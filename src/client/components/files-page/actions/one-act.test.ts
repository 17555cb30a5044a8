/*
 * Runs a thousand short tasks through `eachInOneAct` and records which began, which ended and
 * under which act.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { eachInOneAct } from './one-act.ts'

test('many things are done a few at a time, as one act, until one fails', async () => {
  const [begun, ended, acts] = [new Set<number>(), new Set<number>(), new Set<string>()]
  let most = 0
  const doing = eachInOneAct(
    Array.from({ length: 1000 }, (_, each) => each),
    async (each, act) => {
      begun.add(each)
      acts.add(act)
      // A task enters `begun` before this line and `ended` after its wait, so the difference is
      // what is under way.
      most = Math.max(most, begun.size - ended.size)
      await wait(each % 3)
      // Comes before the throw, so that task 40 counts as ended too.
      ended.add(each)
      if (each === 40) throw new Error('The disk is gone')
    },
  )
  await expect(doing).rejects.toThrow('The disk is gone')
  expect([most, acts.size]).toEqual([8, 1])
  expect(begun.size).toBeLessThan(60)
  expect(ended).toEqual(begun)
})
