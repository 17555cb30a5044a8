import { setTimeout as wait } from 'node:timers/promises'
import { ORPCError } from '@orpc/client'
import { expect, test } from 'vitest'
import { eachInOneAct } from './one-act.ts'

const refused = (code: string) => new ORPCError(code, { defined: true })

test('many files are handled a few at a time as one action, and a failure only ends it if all would fail', async () => {
  for (const [error, isEnd] of [
    [refused('FILE_SYSTEM_ERROR'), false],
    [refused('STORAGE_ERROR'), true],
    [new Error('The app is gone'), true],
  ] as const) {
    const [begun, ended, acts] = [new Set<number>(), new Set<number>(), new Set<string>()]
    let most = 0
    const failures = await eachInOneAct(
      Array.from({ length: 200 }, (_, each) => each),
      async (each, act) => {
        begun.add(each)
        acts.add(act)
        most = Math.max(most, begun.size - ended.size)
        await wait(each % 3)
        ended.add(each)
        if (each === 40) throw error
      },
    )
    expect([failures, most, acts.size]).toEqual([[error], 8, 1])
    expect(begun.size < 60).toBe(isEnd)
    expect(ended).toEqual(begun)
  }
})
