/*
 * Checks that placing a transcript step by step gives the same turns as placing it from nothing,
 * and that a small change leaves distant turns untouched. Random transcripts and edits come from a
 * seed, so a failing case can be repeated by its number. The remaining tests use short written
 * conversations for moves between computers and for the footer above a branch.
 */
import { seededRandom } from '@tesselwick/shared/seeded-random.ts'
import { expect, test } from 'vitest'
import { call, createSession, note, text } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { createTranscriptPlacing } from './transcript-placing.ts'

const computer = (device: string, name: string, here = false) => ({ device: device as DeviceId, here, name })
/** For one message, the computer may be unknown. */
const COMPUTERS = [computer('a', 'Studio'), computer('b', 'Laptop', true), undefined]

/** Questions, replies that work, fail or continue, news that continues a turn, and cards that wait. */
function writtenBy(random: () => number, count: number) {
  const session = createSession()
  for (let at = 0; at < count; at++) {
    // Seven equally likely kinds: 0 and 1 are plain questions, 5 and 6 are finished answers, and 2
    // to 4 are the special cases once each.
    const kind = Math.floor(random() * 7)
    if (kind < 2) session.user(`Question ${at}`)
    else if (kind === 2) session.user([note('modelChange', { from: 'a', to: 'b' } as never)])
    else if (kind === 3) session.agent([call('choose', {}, { state: 'input-available' } as never)], { finishedAt: undefined })
    else if (kind === 4) session.agent([text('I tried.')], { error: { kind: 'unknown', message: 'No.' } as never })
    else session.agent([call('read_file', { path: 'a.txt' }), text(`Answer ${at}`)])
  }
  return session
}

test.each(Array.from({ length: 12 }, (_, seed) => seed))('repositioned turns look the same as if all were new (%i)', (seed) => {
  const random = seededRandom(seed)
  const pick = (below: number) => Math.floor(random() * below)
  const { sessionId, transcript } = writtenBy(random, 60)
  // One message in three of the person's has no known computer, because `pick(3)` can also choose
  // the `undefined` entry.
  const all = transcript().map((message) => (message.role === 'user' ? { ...message, writtenOn: COMPUTERS[pick(3)] } : message))
  const place = createTranscriptPlacing()
  // Only the messages from `first` up to, but not including, `last` are given, like a page of a
  // longer transcript. Both ends move outwards during the steps.
  let [first, last] = [20, 40]
  let isRunning = false
  let removed = new Set<TranscriptMessage>()
  for (let step = 0; step < 40; step++) {
    const act = pick(6)
    // Older messages arrive, 0 to 7 at a time. At 0, `hasOlder` becomes false too.
    if (act === 0) first = Math.max(0, first - pick(8))
    else if (act === 1) isRunning = !isRunning
    else if (act === 2) removed = new Set([...removed, all[first + pick(last - first)]])
    else if (act === 3) {
      // Usually near the end, where pieces of a reply arrive.
      const at = Math.max(first, last - 1 - pick(random() < 0.7 ? 3 : 20))
      // The copy is a new object, which is how a change is noticed. It also brings back a message
      // that was removed before, since `removed` holds the old object. Hours above 23 roll over:
      // step 30 gives 6 May, 06:00 UTC.
      all[at] = { ...all[at], metadata: { ...all[at].metadata, endedAt: new Date(Date.UTC(2026, 4, 5, step)) } }
    } else last = Math.min(all.length, last + 1)
    const messages = all.slice(first, last).filter((message) => !removed.has(message))
    const given = { hasOlder: first > 0, isRunning, messages, sessionId }
    // `place` remembers the earlier steps, while the new function has no memory. `toEqual`
    // compares contents, so reused objects pass.
    expect(place(given)).toEqual(createTranscriptPlacing()(given))
  }
})

test('the first message at another computer says so, even after news that nobody wrote', () => {
  const { agent, sessionId, transcript, user } = createSession()
  user('One')
  agent('1')
  user([note('permissionAnswer', { answer: 'always', kind: 'folder', target: '/a' })])
  agent('Go on')
  for (const words of ['Two', 'Three', 'Four']) user(words)
  const [studio, laptop] = COMPUTERS
  const wrote = new Map([
    ['One', studio],
    ['Two', laptop],
    ['Three', laptop],
    ['Four', computer('c', 'Laptop')],
  ])
  const wordsOf = ({ parts }: TranscriptMessage) => parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('')
  // The permission answer has no text and so gets no computer. The move at `Two` is still counted
  // from `One`. `Four` has another device with the same name, which is no move.
  const messages = transcript().map((message) => ({ ...message, writtenOn: wrote.get(wordsOf(message)) }))
  const placed = createTranscriptPlacing()({ hasOlder: false, isRunning: false, messages, sessionId })
  const moves = placed.flatMap(({ separator, turn }) => (separator?.computer ? [[wordsOf(turn.opener!.message), separator.computer]] : []))
  expect(moves).toEqual([['Two', { from: studio, to: laptop }]])
})

test('the reply from which a branch continues keeps its footer', () => {
  const { agent, sessionId, transcript, user } = createSession()
  user('One')
  agent('1')
  user([note('branchedFrom', { chat: '2026-05-04-plan-x7', records: '/r', title: 'Plan', work: '/w' })])
  const placed = createTranscriptPlacing()({ hasOlder: false, isRunning: false, messages: transcript(), sessionId })
  // The branch line starts a reply of its own, so the answer above it ends there and keeps its
  // footer.
  expect(placed.map(({ replyEnd }) => replyEnd?.hasFooter)).toEqual([true, false])
})

test('a piece of a reply only recreates the turns near it', () => {
  const { agent, sessionId, transcript, user } = createSession()
  for (let turn = 0; turn < 50; turn++) {
    user(`Question ${turn}`)
    agent(`Answer ${turn}`)
  }
  const messages = transcript()
  const place = createTranscriptPlacing()
  const given = { hasOlder: false, isRunning: true, messages, sessionId }
  const before = place(given)
  // An equal copy of the last of 100 messages counts as changed, because messages are compared by
  // identity.
  const now = place({ ...given, messages: messages.with(-1, { ...messages[99] }) })
  // Going up three questions from message 99 ends at message 94, which opens turn 47. If nothing
  // had been recreated, `findIndex` would return -1 and fail as well.
  expect(now.findIndex((turn, at) => turn !== before[at])).toBeGreaterThan(45)
})
