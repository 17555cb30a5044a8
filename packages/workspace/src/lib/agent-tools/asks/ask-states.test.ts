import { expect, test } from 'vitest'
import { newDeviceId } from '../../ids/device-id.ts'
import type { QuestionAnswer } from '../../session-message/data-parts/shared.ts'
import { StoreId } from '../../ids/store-id.ts'
import type { AskAnswer, AskAnswerInput, AskRecord, PermissionAskRecord, QuestionAskRecord } from './ask-record.ts'
import type { MovedPast } from './ask-state.ts'
import { ANSWER_FRESH_MS, askStates, CLOCK_SKEW_MS, isPutAway, waitsFor } from './ask-states.ts'

const [own, other] = [newDeviceId(), newDeviceId()]
const sessionId = StoreId.newSessionId()
const now = new Date('2026-05-04T09:30:00.000Z')
const after = (ms: number) => new Date(now.getTime() + ms)
const asked = after(-60_000)
const base = { askedAt: asked, askers: [{ at: asked, sessionId }], device: own, stage: { is: 'open' } as const }
const folder: PermissionAskRecord = { ...base, id: 'a', kind: 'permission', on: 'folder', target: '/home/sam/Docs' }

const answer = (given: AskAnswerInput | 'allowed' | 'declined', at = now, device = other): AskAnswer => ({
  ask: 'a',
  at,
  device,
  given: typeof given === 'string' ? { kind: 'permission', decision: given } : given,
})
const stateOf = (ask: AskRecord, answers: AskAnswer[], movedPast?: MovedPast) =>
  askStates({ asks: [ask], answers, now, ...(movedPast && { movedPast }) })[0]

test.each<[string, number, 'pending' | 'away']>([
  ['just now', 0, 'pending'],
  ['by a clock that runs a little ahead', CLOCK_SKEW_MS, 'pending'],
  ['while its computer was off for a night', -ANSWER_FRESH_MS / 2, 'pending'],
  ['too long ago', -ANSWER_FRESH_MS, 'away'],
  ['by a clock that is plainly wrong', CLOCK_SKEW_MS + 1, 'away'],
])('an answer given %s', (_, ms, expected) => {
  const { away, live, pending } = stateOf(folder, [answer('allowed', after(ms))])
  expect({ away, live, pending }).toEqual({ live: true, [expected]: expect.objectContaining({ decision: 'allowed' }) })
})

test('once an approval is being carried out, only its own computer can cancel it', () => {
  const yes = { at: asked, device: other, kind: 'permission', decision: 'allowed' } as const
  for (const stage of [
    { is: 'taken', answer: yes },
    { is: 'waiting', allowed: 'allowed', on: 'macos-asking', answer: yes },
  ] as const) {
    const ask = { ...folder, stage }
    const answers = [answer('allowed', asked), answer('allowed', after(-2)), answer('declined', after(-1))]
    expect(stateOf(ask, answers).pending).toBeUndefined()
    expect(stateOf(ask, [...answers, answer('declined', now, own)]).pending).toMatchObject({ decision: 'declined', device: own })
  }
})

test('a stop removes the entry that it names, and no later one of the same session', () => {
  const stopped = answer({ kind: 'stopped', askers: [{ at: asked, sessionId }] })
  expect(stateOf(folder, [stopped])).toMatchObject({ askers: [], live: false })
  const again = { at: after(1), sessionId }
  expect(stateOf({ ...folder, askers: [...folder.askers, again] }, [stopped])).toMatchObject({ askers: [again], live: true })
})

test.each<[string, MovedPast, { live: boolean; replied?: true }]>([
  ['does nothing', {}, { live: true }],
  ['writes on', { typed: StoreId.newMessageId(), typedAt: now }, { live: false, replied: true }],
  ['stops the chat', { stoppedAt: now }, { live: false }],
  ['stops the chat and writes later', { stoppedAt: after(-5), typed: StoreId.newMessageId(), typedAt: now }, { live: false }],
])('a question when the person %s', (_, movedPast, expected) => {
  const messageId = 'msg_00000000000000000000000000' as QuestionAskRecord['messageId']
  const partId = StoreId.newPartId()
  const ask: QuestionAskRecord = { ...base, id: 'a', kind: 'question', messageId, partId, questions: ['Which?'] }
  const { live, replied } = stateOf(ask, [], movedPast)
  expect({ live, ...(replied && { replied }) }).toEqual(expected)
  // A permission card keeps waiting, whatever the person writes.
  expect(stateOf(folder, [], movedPast).live).toBe(true)
})

test('"Not now" counts for however long the ask’s computer was off', () => {
  const state = stateOf(folder, [answer('declined', after(-30 * ANSWER_FRESH_MS))])
  expect(state.pending).toMatchObject({ decision: 'declined' })
  expect(isPutAway(state)).toBe(true)
})

test('an answered card waits for its computer for a day and then for the person again, and "Not now" for nobody', () => {
  const waiting = (...answers: AskAnswer[]) => waitsFor(stateOf(folder, answers))
  expect([waiting(), waiting(answer('allowed')), waiting(answer('allowed', after(-ANSWER_FRESH_MS))), waiting(answer('declined'))]).toEqual(
    ['person', 'computer', 'person', undefined],
  )
  const taken = { is: 'taken', answer: { at: now, device: other, kind: 'permission', decision: 'allowed' } } as const
  expect(waitsFor(stateOf({ ...folder, stage: taken }, []))).toBe('computer')
})

test('an answer that came after a question was settled is known as overtaken, unless it says nothing new', () => {
  const messageId = StoreId.newMessageId()
  const used = { at: asked, device: own }
  const outcome = { kind: 'question' as const, answer: { replies: [{ picked: ['A'] }] } }
  const ask: QuestionAskRecord = {
    ...base,
    id: 'a',
    kind: 'question',
    messageId,
    partId: StoreId.newPartId(),
    questions: ['Which?'],
    stage: { is: 'closed', outcome, answer: used },
  }
  const says = (replies: QuestionAnswer['replies'], at = now, device = other) =>
    answer({ kind: 'question', answer: { replies } }, at, device)
  const answers = [
    says([{ picked: ['A'] }], asked, own),
    says([{ picked: ['A'] }]),
    says([{ skipped: true }]),
    says([{ picked: ['My own'] }]),
  ]
  expect(stateOf(ask, answers).overtaken).toMatchObject([{ device: other, answer: { replies: [{ picked: ['My own'] }] } }])
  // The person wrote a message instead.
  const left = { ...ask, stage: { is: 'closed', outcome: { kind: 'left' } } } as const
  expect(stateOf(left, [says([{ picked: ['A'] }])]).overtaken).toHaveLength(1)
})

test('questions of a later turn leave those of an earlier one up, and a message takes no given answer back', () => {
  const question = (id: string, ms: number): QuestionAskRecord => ({
    ...base,
    askedAt: after(ms),
    id,
    kind: 'question',
    messageId: StoreId.newMessageId(),
    partId: StoreId.newPartId(),
    questions: ['Which?'],
    set: id,
  })
  const asks = [question('2', 2), question('1', 1)]
  const standing = (more: { answers?: AskAnswer[]; movedPast?: MovedPast }) =>
    askStates({ asks, answers: [], now, ...more }).flatMap(({ ask, live }) => (live ? [ask.id] : []))
  expect(standing({})).toEqual(['1', '2'])
  const given: AskAnswer = { ...answer({ kind: 'question', answer: { replies: [{ skipped: true }] } }), ask: '1' }
  expect(standing({ answers: [given], movedPast: { typed: StoreId.newMessageId(), typedAt: after(1) } })).toEqual(['1'])
})
