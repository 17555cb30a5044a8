/*
 * Plays short scripts and compares the frames that come out: their marks, the parts in their
 * messages, and whether the agent is running. Whole scripts go through `playScript`, while the
 * case about broken rules drives a `Playback` directly, because it needs acts that don't open a
 * step of their own. The sample calls and the detail of a call's input are checked here too, since
 * the marks and scripts are built from them. Finally the scenarios of the menu are played from
 * start to end.
 */
import { describe, expect, test } from 'vitest'
import type { ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { note, type Act, type CallAct } from './acts.ts'
import { callDetail, splitDetail } from './call-detail.ts'
import type { Frame } from './frame.ts'
import { Playback, playScript, toolPart } from './playback.ts'
import { playScenario, SCENARIOS } from './scenarios.ts'
import { generated, platformFailure, read, searched } from './tool-fixtures.ts'

const ask: Act = { kind: 'user', text: 'Hello' }
const readIt = read({ explanation: 'Read it', filePath: 'a.csv' })
/**
 * Flattens each mark to a string such as `call running`, or plain `user` if it has no phase, so
 * that a whole run can be compared as one list.
 */
const marksOf = (frames: readonly Frame[]) => frames.map(({ mark: { kind, phase } }) => (phase ? `${kind} ${phase}` : kind))
const lastParts = (frames: readonly Frame[]) => frames.at(-1)?.messages.at(-1)?.parts ?? []

test('a call is one part that changes its state, and earlier frames do not change', () => {
  // The activity creates no frame of its own. It shows up later, merged into the input of the
  // call.
  const frames = playScript([ask, { kind: 'activity', title: 'Read' }, readIt])
  expect(marksOf(frames)).toEqual(['user', 'call streaming', 'call running', 'call done'])
  const calls = frames.slice(1).map(({ messages }) => messages[1].parts[0] as ToolPart)
  expect(calls.map(({ state }) => state)).toEqual(['input-streaming', 'input-available', 'output-available'])
  expect(calls[0].input).toBeUndefined()
  expect(calls[2].input).toEqual({ activity: 'Read', explanation: 'Read it', filePath: 'a.csv' })
  expect(new Set(calls.map(({ metadata }) => metadata.id)).size).toBe(1)
  // The finished state takes both times from a single reading of the clock.
  expect(calls[2].metadata.startedAt).toEqual(calls[2].metadata.endedAt)
  // Identity is checked, not equality: untouched messages have to be the same object in
  // neighbouring frames.
  expect(frames[0].messages[0]).toBe(frames[3].messages[0])
  expect(frames[3].mark).toMatchObject({ detail: 'explanation: Read it', toolType: 'tool-read_file' })
})

test('calls made together wait for each other', () => {
  const failing: CallAct = { kind: 'call', type: 'tool-bash', input: {}, error: 'no' }
  expect(marksOf(playScript([{ kind: 'batch', calls: [readIt, failing] }]))).toEqual([
    'call queued',
    'call queued',
    'call running',
    'call done',
    'call running',
    'call failed',
  ])
})

// The batch doesn't become the last call, so the facts still point at the first `readIt`. The
// given `settled: false` is overridden, and facts without an earlier call add no frame.
test('observations of a call belong to the last one that was made separately', () => {
  const facts: Act = { kind: 'facts', facts: { hosts: ['a.example'], settled: false } }
  expect(playScript([ask, facts])).toHaveLength(1)
  const frames = playScript([readIt, { kind: 'batch', calls: [readIt] }, facts])
  expect(lastParts(frames).at(-1)).toMatchObject({
    data: { apps: [], hosts: ['a.example'], settled: true, step: frames[0].messages[0].parts[0].metadata.id },
  })
})

test('text grows at the player’s own speed', () => {
  const prose: Act = { kind: 'prose', text: 'one two three four five six seven eight nine ten eleven twelve', chunkCount: 12 }
  // Twelve pieces and the finished state make 13 frames. With 5 words at once, 12 words need 3
  // pieces, whatever `chunkCount` asks for.
  expect(playScript([prose])).toHaveLength(13)
  const frames = playScript([prose], { chunkWords: 5 })
  expect(marksOf(frames)).toEqual([...Array.from({ length: 3 }, () => 'prose streaming'), 'prose done'])
  expect(lastParts(frames)).toMatchObject([{ state: 'done', text: prose.text }])
})

test('acts of one step share a message', () => {
  // Played separately, the call and the prose would each open a step, which would make three
  // messages.
  const frames = playScript([ask, { kind: 'same-step', acts: [readIt, { kind: 'prose', text: 'Read.' }] }])
  expect(frames.at(-1)?.messages).toHaveLength(2)
  expect(lastParts(frames).map(({ type }) => type)).toEqual(['tool-read_file', 'text'])
})

describe('a turn', () => {
  const error = platformFailure({ code: 'busy', details: { after: 2 }, message: 'Busy', name: 'Refused', statusCode: 429 })
  test.each<[string, Act, object]>([
    ['fails', { kind: 'fail', error }, { kind: 'turn', phase: 'failed', detail: 'api-call' }],
    ['is stopped', { kind: 'stop' }, { kind: 'turn', phase: 'stopped' }],
    ['comes to the limit', { kind: 'max-steps', maxStepCount: 3 }, { kind: 'turn', phase: 'capped' }],
  ])('%s', (_, act, mark) => {
    const frames = playScript([ask, readIt, act])
    // The question gives one frame, the call three and the last act one. The agent stops running
    // only in that last frame.
    expect(frames.map(({ isAgentRunning }) => isAgentRunning)).toEqual([true, true, true, true, false])
    expect(frames.at(-1)?.mark).toEqual(mark)
  })
  test('explains what went wrong like the platform does', () => {
    // The comparison is with an exact string, so the order of the keys matters: the details follow
    // the fixed fields.
    expect(error.responseBody).toBe('{"error":{"code":"busy","message":"Busy","retryable":false,"after":2}}')
  })
})

test('a message without text only contains its notes', () => {
  const [{ mark, messages }] = playScript([{ kind: 'user', text: '', parts: [note('messageGap', { minutes: 3 })] }])
  expect(messages[0].parts.map(({ type }) => type)).toEqual(['data-messageGap'])
  expect(mark.detail).toBe('messageGap')
})

test('an invalid script says which rule it breaks', () => {
  const play = (act: Act) => () => {
    const playback = new Playback()
    // This call has to come first, because facts without any call return before they reach the
    // rule. The user message after it then leaves no assistant step open.
    playback.act(readIt, true)
    playback.act(ask, true)
    playback.act(act, false)
  }
  expect(play({ kind: 'facts', facts: {} })).toThrow('a part needs an open assistant step to land in')
  expect(play({ kind: 'fail', error: { kind: 'unknown', message: '' } })).toThrow('an error needs an open assistant step to land on')
})

test('a queued call differs from a running one only by its missing start', () => {
  const metadata = playScript([readIt])[0].messages[0].parts[0].metadata
  // Without a `time`, the start falls back to the creation time of the part.
  const [queued, running] = (['queued', 'running'] as const).map((phase) => toolPart(readIt, { metadata, toolCallId: 'c' }, phase))
  expect(running).toEqual({ ...queued, metadata: { ...metadata, startedAt: metadata.createdAt } })
})

test('samples have the given values', () => {
  expect(searched({ explanation: '', query: '', results: [{ title: 'Trams', url: 'https://a.example' }] }).output).toMatchObject({
    results: { sources: [{ text: 'What Trams says.' }] },
  })
  const picture = { explanation: '', filePath: 'a', prompt: '' }
  expect(generated(picture)).toMatchObject({ input: { sourceImages: [] }, output: { images: [{ filePath: 'a.png' }], sourceImages: [] } })
  // The path is checked while the sample is built, so a bad one throws before anything is played.
  expect(() => generated({ ...picture, filePath: '/tmp/a' })).toThrow('/tmp/a')
})

test.each([
  [
    { command: 'ls', explanation: ' ' },
    { field: 'command', words: 'ls' },
  ],
  [{ explanation: '' }, { field: 'explanation', words: '' }],
  [{ count: 3 }, undefined],
])('the detail of %j', (input, told) => {
  // A blank explanation gives way to the command, but is kept when nothing else can be told. An
  // input with just a number has no detail.
  const detail = callDetail(input)
  expect(detail === undefined ? undefined : splitDetail(detail)).toEqual(told)
})

test.each(SCENARIOS)('“$name” can be played', (scenario) => {
  const { frames } = playScenario(scenario)
  expect(frames.length).toBeGreaterThan(10)
  // A scenario has to end with an act that ends the turn, such as `stop`, or this fails.
  expect(frames.at(-1)?.isAgentRunning).toBe(false)
})
