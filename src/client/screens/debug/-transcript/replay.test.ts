/*
 * Checks how a stored chat becomes something that can be played back. A fixture session builds the
 * messages, which are split into beats and then into frames, and later tests feed those frames to
 * the functions that time them, describe them and follow the chat's tasks. Nothing is rendered
 * here: each test calls the functions directly and compares plain values. Several tests compare by
 * identity instead of content, because playback relies on unchanged objects staying the same from
 * one frame to the next.
 */
import { describe, expect, test } from 'vitest'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { drawnMessages } from '@tesselwick/workspace/lib/transcript/drawn-messages.ts'
import { call, createSession, note, text, thought } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { turnsOf } from '@tesselwick/workspace/lib/transcript/turns/turns.ts'
import { ARRIVAL_PROFILES } from './arrival-profiles.ts'
import { beatsOf, callBeats, chatFrames, lastTurns, wordBeats } from './chat-frames.ts'
import { describe as describeFrame } from './describe.ts'
import { describeRow } from './describe-row.ts'
import { frameTimes } from './frame-times.ts'
import { movedDates } from './moved-dates.ts'
import { taskFrame, taskRecordsAt, taskStartsIn } from './tasks.ts'
import { frameAt } from './use-player.ts'

const words = (count: number) => Array.from({ length: count }, (_, at) => `w${at}`).join(' ')
/**
 * Gives 'call done' for a kind with a phase and 'user' for a kind alone. A beat without a mark
 * stays undefined, so the expected lists also fix where unmarked beats occur.
 */
const marksOf = (beats: readonly { mark?: { kind: string; phase?: string } }[]) =>
  beats.map(({ mark }) => mark && [mark.kind, mark.phase].filter(Boolean).join(' '))

describe('the turns that are replayed', () => {
  // One context message comes first, then two messages for each turn, so 4 turns make 9 messages
  // and 7 turns make 15.
  const chatOf = (turns: number) => {
    const chat = createSession()
    chat.context([text('You are an agent.')])
    for (let at = 0; at < turns; at++) {
      chat.user(`Question ${at}`)
      chat.agent('Answer.')
    }
    return chat.messages
  }
  test('are all of those in a short chat', () => expect(lastTurns(chatOf(4), 5)).toHaveLength(9))
  test('are the last ones of a longer chat, without its beginning', () => {
    const chat = chatOf(7)
    // Of the 15 messages, the first 5 are the context and two whole turns. What remains is 10
    // messages, which are the last five turns starting with a question.
    expect(lastTurns(chat, 5)).toEqual(chat.slice(5))
  })
})

describe('the moments of a stored message', () => {
  const { agent, user } = createSession()
  test('of the person', () => expect(marksOf(beatsOf(user('Hello')))).toEqual(['user']))
  test('of an empty step', () => {
    const step = agent([{ type: 'step-start' }])
    expect(marksOf(beatsOf(step))).toEqual(['empty-step', 'turn settled'])
  })
  test('of calls, of which the last reply does not end the turn', () => {
    // With 'tool-calls' as the finish reason, the agent goes on after this message. The final beat
    // therefore has no mark, where a finished turn would have 'turn settled'.
    const step = agent([call('bash'), note('workSummary', { words: 'Done' })], { finishReason: 'tool-calls' })
    expect(marksOf(beatsOf(step))).toEqual(['pause', 'call streaming', 'call running', 'call done', 'notes', undefined])
  })
  test.each([
    ['stopped', { error: { kind: 'aborted' as const, message: '' } }],
    ['failed', { error: { kind: 'unknown' as const, message: '' } }],
    ['capped', { finishReason: 'max-steps' }],
  ])('of a turn that was %s', (phase, metadata) => {
    // The message has no parts, yet its last beat must still say how the turn ended.
    expect(beatsOf(agent([], metadata)).at(-1)?.mark).toEqual({ kind: 'turn', phase })
  })
  test('of a call that still runs', () => {
    const [part] = agent([call('bash', {}, { state: 'input-available' })]).parts
    // A call without an output gets a single beat at the given time, with the stored part
    // unchanged. There are no streaming or done beats.
    expect(callBeats(part as never, 5)).toMatchObject([{ at: 5, mark: { phase: 'running' }, parts: [part] }])
  })
  test.each([
    [8, 6],
    [40, 10],
  ])('of a reply of %i words', (count, chunks) => {
    const [part] = agent([text(words(count))]).parts
    const end = part.metadata.endedAt?.getTime() ?? 0
    // The reply is given one second to arrive. Its words are grouped, so 40 words take 10 chunks
    // and not 40, and one more beat at the end time carries the complete stored part.
    const beats = wordBeats(part as never, end - 1000)
    expect(beats).toHaveLength(chunks + 1)
    expect(beats.at(-1)).toMatchObject({ at: end, parts: [part] })
    // A part that ended before it began appears at once.
    expect(new Set(wordBeats(part as never, end + 5).map(({ at }) => at))).toEqual(new Set([end + 5]))
  })
})

test('neighbouring frames share unchanged messages, and the last one is idle', () => {
  const chat = createSession()
  chat.user('Hello')
  chat.agent([thought('Hm'), call('bash', { command: 'ls' })], { finishReason: 'tool-calls' })
  chat.agent([text(words(20))])
  const frames = chatFrames(chat.messages)
  // Compared by identity: a copied first message would fail here even if its content were equal.
  expect(frames.every(({ messages }, at) => at === 0 || messages[0] === frames[at - 1].messages[0])).toBe(true)
  expect(frames.slice(0, -1).every(({ isAgentRunning }) => isAgentRunning)).toBe(true)
  expect(frames.at(-1)).toMatchObject({ isAgentRunning: false, mark: { kind: 'turn', phase: 'settled' }, messages: chat.messages })
  expect(chatFrames([])).toEqual([])
})

test('a run arrives in the same way each time, and pauses where it is told to', () => {
  const chat = createSession()
  chat.user('Hello')
  chat.agent([text(words(200))])
  const frames = chatFrames(chat.messages)
  const times = frameTimes(frames, ARRIVAL_PROFILES['With stalls'], 7)
  // The last argument is the seed. The same seed must repeat the times exactly, and another one
  // must change them.
  expect(frameTimes(frames, ARRIVAL_PROFILES['With stalls'], 7)).toEqual(times)
  expect(frameTimes(frames, ARRIVAL_PROFILES['With stalls'], 8)).not.toEqual(times)
  // Subtracts each time from the one after it. The check below needs every wait to be at least 7
  // ms and exactly seven to be longer than 1600 ms.
  const waits = times.slice(1).map((time, at) => time - times[at])
  expect([times[0], Math.min(...waits) >= 7, waits.filter((wait) => wait > 1600).length]).toEqual([0, true, 7])
  // A time before the start gives frame 0, and a time after the end gives the last frame. A frame
  // counts from its exact time on, so one millisecond before the fourth frame still gives index 2.
  expect([-1, 0, times[3], times[3] - 1, 1e9].map((ms) => frameAt(times, ms))).toEqual([0, 0, 3, 2, times.length - 1])
})

test('a frame is described by what happened in it', () => {
  const chat = createSession()
  chat.user('Count the singers')
  chat.agent([call('bash', { explanation: '' }), call('read_file'), text('They are 39')])
  const listed = chatFrames(chat.messages).map((frame) => describeFrame(frame).words)
  // A set keeps the order of first appearance, so the several frames of one call, which share a
  // description, are listed once.
  expect([...new Set(listed)]).toEqual([
    'Count the singers',
    'pause',
    'bash, blank explanation',
    'read_file',
    'They',
    'They are',
    'They are 39',
    'turn',
  ])
})

test('a row says what it was drawn from', () => {
  const chat = createSession()
  chat.user('Hello')
  const reply = chat.agent([
    call('bash', { activity: 'Look', explanation: 'List' }),
    call('bash', { activity: 'Look', explanation: 'Count' }),
    text('Done'),
  ])
  const [turn] = turnsOf(drawnMessages(chat.messages), { isRunning: false })
  // A map from id to part is enough here, because the parts are only looked up by id.
  const raw = new Map(reply.parts.map((part) => [part.metadata.id as string, part]))
  const nameOf = (id: string) => describeRow(id, [turn], raw)?.name
  const ids = [`message:${turn.id}`, `worked:${turn.id}`, ...raw.keys(), 'nothing', 'worked:nothing']
  // Both calls have the activity 'Look'. The id of the first one names the whole activity, while
  // the id of the second names its own step. Unknown ids give no description, with or without a
  // known prefix.
  expect(ids.map(nameOf)).toEqual(['Message', 'Worked row', 'Activity · Look', 'Step · Count', 'Words', undefined, undefined])
  expect(describeRow(reply.parts[1].metadata.id, [turn], raw)?.data).toMatchObject({ part: reply.parts[1] })
})

test('a chat’s tasks follow its frames', () => {
  const [scripted, told, unknown] = Array.from({ length: 3 }, StoreId.newSessionId)
  const chat = createSession()
  chat.user('Compare')
  // One call starts all three tasks, so they share a start frame and get the handles t1 to t3 in
  // this order.
  chat.agent([call('bash', {}, { output: { handOffs: [scripted, told, unknown].map((sessionId) => ({ kind: 'created', sessionId })) } })])
  const event = { activeMs: 1, handle: 't2', status: 'error' as const, title: 'Hostels', tokens: 1 }
  // Only the second task has an event. Its summary is cut at the code fence, which leaves 'None is
  // free.' as the line.
  chat.user([note('taskEvent', { events: [{ ...event, sessionId: told, summary: 'None is free.\n```\nfull\n```' }] })])
  const frames = chatFrames(chat.messages)
  const starts = taskStartsIn(frames)
  const own = createSession(scripted)
  own.user('Compare the coaches')
  own.agent([call('bash', { explanation: 'Read the offers' }), text('The larger one.')])
  const task = { ended: 'The larger one.', frames: chatFrames(own.messages), title: 'Coaches' }
  const at = (index: number) =>
    taskRecordsAt({
      chatId: 'chat' as ChatId,
      index,
      lastIndex: 40,
      parts: chat.messages.flatMap(({ parts }) => parts),
      scripted: { [scripted]: task },
      starts,
    })
  const [{ at: start }] = starts.values()
  // A task isn't listed before the frame in which its call is done.
  expect(at(start - 1)).toEqual([])
  // Each task takes another path: the first follows its script, the second is known from its
  // event, and the third has neither, so it gets a placeholder title and line.
  expect(at(start + 20)).toMatchObject([
    { handle: 't1', status: { kind: 'running', line: 'Read the offers' }, title: 'Coaches', working: true },
    { handle: 't2', status: { kind: 'failed', line: 'None is free.', summary: 'None is free.' }, working: false },
    { handle: 't3', status: { kind: 'running', line: 'Working' }, title: 'Task', working: true },
  ])
  // Scripted tasks end 3 frames before the chat, so with 40 as the last index, the script's last
  // frame is reached at 37.
  expect(at(37)[0]).toMatchObject({ status: { kind: 'done', line: 'The larger one.' }, working: false })
  // The share is (0 - 2) / max(2 - 3 - 2, 1) = -2, which is clamped to the first frame.
  expect(taskFrame(task, { index: 0, lastIndex: 2, start: 2 })).toBe(0)
})

test('moved dates keep shared objects shared', () => {
  const shared = { at: new Date(5), by: new Map([[1, new Date(1)]]) }
  const moved = movedDates({ list: [shared, shared], words: 'a', none: null }, 10)
  expect(moved).toEqual({
    list: [
      { ...shared, at: new Date(15) },
      { ...shared, at: new Date(15) },
    ],
    words: 'a',
    none: null,
  })
  expect(moved.list[0]).toBe(moved.list[1])
  // Dates inside a map aren't moved: the map is passed on as the same object.
  expect(moved.list[0].by).toBe(shared.by)
})
