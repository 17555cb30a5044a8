/*
 * Tests the rules that decide which rows of a turn may be drawn. One test steps the settling state
 * through successive versions of a turn, with the clock passed in as a number. The others check
 * how far texts that are still appearing hold back later rows, and when a streaming text counts as
 * finished.
 */
import { expect, test } from 'vitest'
import { call, createSession, text } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { turnsOf } from '@tesselwick/workspace/lib/transcript/turns/turns.ts'
import { countedTexts, heldFrom, settle, settledText, settlingOf } from './held-rows.ts'

/**
 * Builds the first turn of a small chat. A running turn gets an agent message without a finish
 * time.
 */
function turnOf(parts: Parameters<ReturnType<typeof createSession>['agent']>[0], isRunning = true) {
  const session = createSession()
  session.user('Hello')
  session.agent(parts, isRunning ? { finishedAt: undefined } : {})
  return turnsOf(session.transcript(), { isRunning })[0]
}
const work = { kind: 'activity' as const, id: 'work', steps: [], apps: [], sites: [], counts: [] }
const words = turnOf([text('One two three')]).rows[0]
const turn = (rows: (typeof words | typeof work)[], activityId?: string) => ({
  foldedRowIds: new Set<string>(),
  phase: 'working' as const,
  rows,
  live: activityId === undefined ? undefined : { kind: 'activity' as const, activityId },
})

test('what follows a row that has just ended waits until it has closed, but not what comes later', () => {
  const began = settlingOf(turn([work], 'work'))
  // The live row ended at 1000 and another row is already there, so that row waits the full 300
  // ms.
  const atOnce = settle(began, turn([work, words]), 1000, 300)
  expect(atOnce).toMatchObject({ after: 0, holdMs: 300 })
  // Nothing follows yet, so there is nothing to hold. The state remembers that row 0 ended at
  // 1000, and a row that comes at 1100 waits only until 1300, which is 200 ms.
  const ended = settle(began, turn([work]), 1000, 300)!
  expect(ended.holdMs).toBe(0)
  expect(settle(ended, turn([work, words]), 1100, 300)).toMatchObject({ after: 0, holdMs: 200 })
  expect(settle(ended, turn([work, words]), 2000, 300)).toMatchObject({ holdMs: 0 })
  expect(settle(began, turn([work, words]), 1000, 0)).toMatchObject({ holdMs: 0 })
  // With two rows counted before, the live row at index 0 wasn't the last one, so its end holds
  // nothing back.
  expect(settle({ ...began, count: 2 }, turn([work, words]), 1000, 300)).toMatchObject({ holdMs: 0 })
})

test('rows wait for text that is still appearing, except for those behind the fold', () => {
  const given = turn([words, work])
  const stage = { cutOf: () => 3 }
  // Three characters of the text are showing, so the text may be drawn and the row after it waits.
  // With none showing, the text itself waits too.
  expect(heldFrom(countedTexts(given, false), Infinity, stage)).toBe(1)
  expect(heldFrom(countedTexts(given, false), Infinity, { cutOf: () => 0 })).toBe(0)
  expect(heldFrom(countedTexts({ ...given, foldedRowIds: new Set([words.id]) }, true), Infinity, stage)).toBe(Infinity)
  expect(heldFrom(countedTexts(given, false), Infinity, { cutOf: () => undefined })).toBe(Infinity)
})

test('nothing waits for interrupted text', () => {
  const parts = [text('I will loo', 'streaming')]
  // The same streaming text, first as the last row of a working turn, then with a call after it.
  const [live, over] = [turnOf(parts), turnOf([...parts, call('bash', { command: 'ls' })])]
  const stateIn = (given: typeof live) => {
    const row = given.rows[0]
    return row.kind === 'text' ? settledText(row.part, given).state : undefined
  }
  expect([stateIn(live), stateIn(over), stateIn(turnOf(parts, false))]).toEqual(['streaming', 'done', 'done'])
})
