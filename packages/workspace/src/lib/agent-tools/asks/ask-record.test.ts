import { expect, test } from 'vitest'
import { newDeviceId } from '../../ids/device-id.ts'
import { StoreId } from '../../ids/store-id.ts'
import { AskAnswerGivenSchema, AskRecordSchema, type AskAnswerInput, type AskRecord } from './ask-record.ts'

const device = newDeviceId()
const at = new Date('2026-05-04T09:30:00.123Z')
const sessionId = StoreId.newSessionId()
const messageId = StoreId.newMessageId()
const partId = StoreId.newPartId()
const page = { title: 'Sign in', url: 'https://a.example' }
const base = { askedAt: at, askers: [{ sessionId, at, partId, reason: 'To read it', title: 'Sign in', waits: true }], device }
const signIns = [{ account: 'sam', name: 'Linear', slug: 'linear', standing: 'waiting' as const }]
const answer = { replies: [{ picked: ['A', 'my own'] }, { skipped: true as const }], note: 'Thanks' }

const asks: AskRecord[] = [
  {
    ...base,
    id: 'a1',
    kind: 'permission',
    on: 'folder',
    target: '/home/sam/Docs',
    page,
    programs: ['C:\\soffice.exe'],
    stage: { is: 'waiting', allowed: 'always', on: 'windows-blocked', answer: { at, device } },
    spent: [{ at, device }],
    failed: { at, device, kind: 'permission', decision: 'allowed', message: 'The folder is gone' },
  },
  {
    ...base,
    id: 'a2',
    kind: 'permission',
    on: 'page',
    target: 't1',
    stage: {
      is: 'closed',
      outcome: { kind: 'permission', data: { kind: 'page', target: 't1', page, answer: 'declined', through: 'macos' } },
      closedAt: at,
      answer: { at, device },
      woken: true,
      quiet: true,
    },
  },
  {
    ...base,
    id: partId,
    kind: 'question',
    questions: ['Which?', 'When?'],
    card: [{ question: 'Which?', header: 'Kind', choices: [{ label: 'A' }], multiSelect: true }],
    held: true,
    messageId,
    partId,
    set: partId,
    stage: { is: 'taken', answer: { at, device, kind: 'question', answer } },
  },
  {
    ...base,
    id: 'a3',
    kind: 'sign-in',
    apps: signIns,
    messageId,
    partId,
    notOnCard: [{ slug: 'figma', reason: 'No guide' }],
    since: messageId,
    stage: {
      is: 'closed',
      outcome: { kind: 'sign-in', events: [{ event: 'connected', name: 'Linear', slug: 'linear' }], signIns },
    },
  },
]

test.each(asks)('the ask $id is read back from its log with its times', (ask) => {
  expect(AskRecordSchema.parse(JSON.parse(JSON.stringify(ask)))).toStrictEqual(ask)
})

test.each<AskAnswerInput>([
  { kind: 'permission', decision: 'always' },
  { kind: 'question', answer },
  { kind: 'sign-in', decision: 'declined' },
  { kind: 'stopped', askers: [{ at, sessionId }] },
])('the $kind answer is read back from its log', (given) => {
  expect(AskAnswerGivenSchema.parse(JSON.parse(JSON.stringify(given)))).toStrictEqual(given)
})

test('a question card contains a question, and a stop answers none', () => {
  expect(AskRecordSchema.safeParse({ ...asks[2], questions: [] }).success).toBe(false)
  const stopped = { is: 'taken', answer: { at, device, kind: 'stopped', askers: [] } }
  expect(AskRecordSchema.safeParse({ ...asks[0], stage: stopped }).success).toBe(false)
})
