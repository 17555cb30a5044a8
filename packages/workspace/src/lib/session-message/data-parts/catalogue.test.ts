import { expect, test } from 'vitest'
import { DataPartsSchema, NameSchema, parseDataPayload } from './catalogue.ts'
import { DATA_PART_SAMPLES } from './samples.fixture.ts'
import { NotOnCardSchema, SignInProgressSchema } from './shared.ts'

test.each(Object.entries(DATA_PART_SAMPLES))('a complete %s note is read back from its log as it was written', (name, payload) => {
  const stored: unknown = JSON.parse(JSON.stringify(payload))
  expect(parseDataPayload(name, stored)).toStrictEqual({ ok: true, value: payload })
})

test('the catalogue contains 41 notes, with the same names as its schemas', () => {
  expect(NameSchema.options).toHaveLength(41)
  expect(NameSchema.options).toEqual(Object.keys(DataPartsSchema.shape))
})

const event = { command: 'ls', durationMs: 1, id: 'bg_1', logFilePath: 'bg_1.log', status: 'exited' }
test.each([
  ['later', {}, 'no schema for data-later'],
  ['constructor', {}, 'no schema for data-constructor'],
  ['jobEvent', { events: [] }, '>=1 items'],
  ['jobEvent', { events: [{ ...event, durationMs: -1 }] }, 'events[0].durationMs'],
  ['jobEvent', { events: [{ ...event, status: 'asleep' }] }, 'events[0].status'],
  ['fromChat', { kind: 'message', text: '  \n ' }, 'text'],
  ['appEvent', { events: [], apps: {} }, 'An app note tells an event, or the apps on another computer'],
  ['appEvent', { events: [], apps: {}, otherComputer: true, signIns: [] }, 'signIns'],
  ['memory', null, 'expected object'],
])('a %s note of %j is refused with its reason', (name, payload, reason) => {
  expect(parseDataPayload(name, payload)).toEqual({ ok: false, reason: expect.stringContaining(reason) })
})

test('a note’s text is read without what surrounds it', () => {
  expect(parseDataPayload('fromChat', { kind: 'message', text: ' go on ', later: 1 })).toEqual({
    ok: true,
    value: { kind: 'message', text: 'go on' },
  })
  expect(parseDataPayload('appEvent', { events: [], apps: {}, otherComputer: true }).ok).toBe(true)
})

test('a card has at least one row', () => {
  expect([SignInProgressSchema, NotOnCardSchema].map((schema) => schema.safeParse([]).success)).toEqual([false, false])
})
