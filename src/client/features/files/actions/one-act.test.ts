import { expect, test, vi } from 'vitest'

const leaving = vi.hoisted(() => new Set<() => unknown>())
vi.mock('../../../common/base/bridge-api.ts', () => ({
  api: {
    onLeaving(finish: () => unknown) {
      leaving.add(finish)
      return () => leaving.delete(finish)
    },
  },
}))
vi.mock('../../../common/base/rpc/client.ts', () => ({ rpcClient: { files: { undoProgress: { call: async () => null } } } }))
const { areActsDone, eachInOneAct } = await import('./one-act.ts')

test('all files of an action are handed over before any is done, so that none depends on the window, and the app waits for them', async () => {
  const answers = Array.from({ length: 1000 }, () => Promise.withResolvers<void>())
  const acts = new Set<string>()
  const begun: number[] = []
  const acting = eachInOneAct(Array.from(answers.keys()), async (each, act) => {
    begun.push(each)
    acts.add(act)
    await answers[each].promise
  })
  await vi.waitFor(() => expect([begun, acts.size]).toEqual([Array.from(answers.keys()), 1]))

  let hasLeft = false
  const left = Promise.all(Array.from(leaving, async (finish) => finish())).then(() => (hasLeft = true))
  const error = new Error('It is locked')
  answers[719].reject(error)
  for (const { resolve } of answers.slice(1)) resolve()
  await new Promise((resolve) => setTimeout(resolve))
  expect(hasLeft).toBe(false)
  answers[0].resolve()
  expect(await acting).toEqual([{ each: 719, error }])
  await left
  expect([leaving.size, await areActsDone()]).toEqual([0, true])
})
