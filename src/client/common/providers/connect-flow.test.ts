/*
 * Checks that an attempt of the connect flow ends exactly once, whatever ends it. `scripted`
 * builds a flow whose `run` hands its promise, phase setter and signal to the test, which can then
 * move each attempt along by hand. One test ends attempts early and sends them late news, and the
 * other follows a normal answer, an error and what subscribers hear.
 */
import type { ConnectResult } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { expect, test } from 'vitest'
import { createConnectFlow, type ConnectPhase } from './connect-flow.ts'

const READY: ConnectResult = { outcome: { kind: 'ready' } }

/** A flow whose attempts the test controls. */
function scripted() {
  // One entry for each start, in order. `start` calls `run` synchronously, so the entry exists as
  // soon as it returns.
  const attempts: { answer: PromiseWithResolvers<ConnectResult>; setPhase: (phase: ConnectPhase) => void; signal: AbortSignal }[] = []
  let givenUp = 0
  const flow = createConnectFlow<string>({
    async onCancel() {
      givenUp += 1
    },
    run({ setPhase, signal }) {
      const answer = Promise.withResolvers<ConnectResult>()
      attempts.push({ answer, setPhase, signal })
      return answer.promise
    },
  })
  return { attempts, flow, givenUp: () => givenUp }
}

const CANCELED: ConnectResult = { outcome: { kind: 'canceled' } }

// `end` names the flow's method that ends the attempt, `phase` says when, and `signInsEnded`
// counts the calls of `onCancel`. An undefined `result` means that nobody is waiting to hear how
// it ended.
test.for([
  { name: 'the person while they sign in', phase: 'signing-in', end: 'cancel', result: CANCELED, signInsEnded: 1 },
  // The sign-in is over, so canceling "the waiting one" would end one that another surface has started.
  { name: 'the person during the check', phase: 'checking', end: 'cancel', result: CANCELED, signInsEnded: 0 },
  { name: 'its surface', phase: 'signing-in', end: 'drop', result: undefined, signInsEnded: 1 },
  { name: 'its surface during the check', phase: 'checking', end: 'drop', result: undefined, signInsEnded: 0 },
  { name: 'the next start', phase: 'signing-in', end: 'start', result: undefined, signInsEnded: 1 },
] as const)('an attempt that is ended by $name ends once, and later results are ignored', async ({ end, phase, result, signInsEnded }) => {
  const { attempts, flow, givenUp } = scripted()
  const ended = flow.start()
  attempts[0].setPhase(phase)
  expect(flow.phase()).toBe(phase)
  // Not awaited, because with `start` this is a second attempt, which stays pending.
  void flow[end]()
  expect(await ended).toEqual(result)
  expect([attempts[0].signal.aborted, givenUp()]).toEqual([true, signInsEnded])
  const after = flow.phase()
  expect(after).toBe(end === 'start' ? 'signing-in' : undefined)
  // An answer and a phase that arrive late.
  attempts[0].setPhase('checking')
  attempts[0].answer.resolve(READY)
  await attempts[0].answer.promise
  // The late phase only changes the ended attempt's own record, and the late answer finds that its
  // attempt is no longer the current one.
  expect(flow.phase()).toBe(after)
})

test('an attempt ends with its answer, and one that throws ends as failed', async () => {
  const { attempts, flow } = scripted()
  const [first, heard] = [flow.start(), [] as (ConnectPhase | undefined)[]]
  flow.subscribe(() => heard.push(flow.phase()))
  attempts[0].setPhase('checking')
  attempts[0].answer.resolve(READY)
  expect(await first).toEqual(READY)
  const second = flow.start()
  attempts[1].answer.reject(new Error('Gone'))
  expect(await second).toEqual({ outcome: { kind: 'failed', message: 'Gone' } })
  // The first `signing-in` is missing because the listener was added after that start. The rest
  // are the phase change, the first end, the second start and its failure.
  expect(heard).toEqual(['checking', undefined, 'signing-in', undefined])
})
