/*
 * Checks the decisions behind a step without starting any process: whether a request goes to the
 * live process, resumes a record, forks from a parent or starts cold, and with which reason. The
 * planning tests describe what a process or record has seen through fingerprints of plain
 * messages, and pass that with a request through `planStep` and `withResumeFrames`. The later
 * tests use real folders, in which a record names a transcript by its session id and both have to
 * agree before a conversation can be resumed. They also cover when these two files are deleted,
 * and what must survive.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import type { PromptMessage } from '../session/prompt.ts'
import { replyPrintOf } from './continuation-of.ts'
import { coldStartReason, planStep, withResumeFrames } from './plan-step.ts'
import { fingerprintOf, requestView, TRANSIENT } from './request-view.ts'
import { readResumeRecord, recordName, writeResumeRecord, type ReadRecord, type ResumeRecord } from './resume-record.ts'
import { removeSessionRecords, sweepOnce, sweepResumeRecords } from './sweep.ts'
import { dropTranscript, noteTranscriptWriter, transcriptFile } from './transcripts.ts'

const user = (text: string): PromptMessage => ({ role: 'user', content: [{ type: 'text', text }] })
/**
 * The marker makes `requestView` list the message as transient, apart from the kept messages whose
 * fingerprints are compared. A note can therefore come and go without changing the history.
 */
const note = (text: string): PromptMessage => ({ ...user(text), providerOptions: TRANSIENT })
const reply = (text: string, ...calls: string[]): PromptMessage => ({
  role: 'assistant',
  content: [
    { type: 'text', text },
    ...calls.map((toolCallId) => ({ type: 'tool-call' as const, toolCallId, toolName: 'look', input: {} })),
  ],
})
const results = (...ids: string[]): PromptMessage => ({
  role: 'tool',
  content: ids.map((toolCallId) => ({
    type: 'tool-result',
    toolCallId,
    toolName: 'look',
    output: { type: 'text', value: `seen by ${toolCallId}` },
  })),
})

const ID = '2f1c2bd0-6d64-4d1c-9f57-3d2f6f6c5a01'
const NO_RECORD: ReadRecord = { missing: 'no resume record' }
/**
 * `messages` are those before the reply, not including it. Without `text` there is no reply
 * fingerprint, so any reply matches as long as it contains the awaited calls.
 */
const heldAfter = (messages: PromptMessage[], { awaiting = [], text }: { awaiting?: string[]; text?: string } = {}) => ({
  seen: messages.map(fingerprintOf),
  awaitingToolCallIds: awaiting,
  ...(text !== undefined && { replyPrint: replyPrintOf([text]) }),
})
const recordAfter = (...of: Parameters<typeof heldAfter>): ResumeRecord => ({ claudeSessionId: ID, leaf: 'leaf', ...heldAfter(...of) })

type Sources = { live?: ReturnType<typeof heldAfter> & { notes?: PromptMessage[] }; record?: ReadRecord; parent?: ReadRecord }
/**
 * Sources that a test leaves out count as absent: no live process, no record of its own, and no
 * parent.
 */
const plan = ({ live, parent, record = NO_RECORD }: Sources, ...messages: PromptMessage[]) => {
  const process = live && { ...live, notesGiven: new Set(live.notes?.map(fingerprintOf)), close() {} }
  const from = { live: process, readRecord: () => Promise.resolve(record), readParentRecord: () => Promise.resolve(parent) }
  return planStep(from, requestView(messages)).then(withResumeFrames)
}

test('a running process only gets what is new, and each note once in a turn', async () => {
  // The reply is held as “b” but comes back as “ b\n”. It still matches because whitespace is left
  // out of the fingerprint.
  const live = heldAfter([user('a')], { text: 'b' })
  expect(await plan({ live }, user('a'), reply(' b\n'), user('c'), note('n'))).toMatchObject({
    type: 'live',
    continuation: { type: 'turn', messages: [user('c'), note('n')] },
  })
  // Both results are passed on. Of what follows them, “c” is kept as a said message, “given” is
  // dropped because its fingerprint is already in `notesGiven`, and “new” remains.
  const awaiting = { ...heldAfter([user('a')], { awaiting: ['1', '2'] }), notes: [note('given')] }
  const now = [user('a'), reply('b', '1', '2'), results('1', '2'), user('c'), note('given'), note('new')]
  expect(await plan({ live: awaiting }, ...now)).toMatchObject({
    type: 'live',
    continuation: { type: 'tool-results', results: [{ toolCallId: '1' }, { toolCallId: '2' }], followedBy: [user('c'), note('new')] },
  })
})

// Each row has a name, the sources, the request, and the expected tag and detail. A live process
// that doesn't fit gives `restart`, a record alone that doesn't fit gives `transcript`, and a
// parent that can't be used gives `fork`. For example, if calls 1, 2 and 3 are awaited and results
// come for 1 and 2, the detail says that 2 calls are answered and 1 of 3 is not. If a process was
// tried first, the detail goes on with what was wrong with its transcript.
test.each<[string, Sources, PromptMessage[], string, string]>([
  [
    'an early message was edited',
    { live: heldAfter([user('a'), reply('b'), user('c')]) },
    [user('A'), reply('b'), user('c'), reply('d'), user('e')],
    'restart',
    'message 0 of 3 (user) changed since the process saw it; its transcript has no resume record',
  ],
  [
    'messages were taken away',
    { live: heldAfter([user('a'), reply('b'), user('c')]) },
    [user('a')],
    'restart',
    'the request has 1 messages, the process saw 3; its transcript has no resume record',
  ],
  [
    'another provider replied in its place',
    { live: heldAfter([user('a')], { text: 'b' }) },
    [user('a'), reply('other'), user('c')],
    'restart',
    'the reply to what the process saw is another one; its transcript has no resume record',
  ],
  [
    'results are missing',
    { live: heldAfter([user('a')], { awaiting: ['1', '2', '3'] }) },
    [user('a'), reply('b', '1', '2', '3'), results('1', '2')],
    'restart',
    'results answer 2 calls and leave 1 of 3 unanswered; its transcript has no resume record',
  ],
  [
    'nothing was said',
    { live: heldAfter([user('a')]) },
    [user('a'), reply('b')],
    'restart',
    'no tool results awaited, the reply is followed by nothing; its transcript has no resume record',
  ],
  [
    'its record is of another course',
    { record: { record: recordAfter([user('a')]) } },
    [user('A'), reply('b'), user('c')],
    'transcript',
    'message 0 of 1 (user) changed since its record saw it',
  ],
  [
    'neither process nor record fit',
    { live: heldAfter([user('x')]), record: { record: recordAfter([user('a')]) } },
    [user('a'), reply('b'), reply('c'), user('d')],
    'restart',
    'message 0 of 1 (user) changed since the process saw it; its transcript: the reply its record ends on is followed by another assistant message',
  ],
  [
    'results of others follow its record',
    { record: { record: recordAfter([user('a')], { awaiting: ['1'] }) } },
    [user('a'), reply('b', '1', '9'), results('1', '9')],
    'transcript',
    'the reply its record ends on is followed by results of calls it did not make',
  ],
  [
    'what follows has a call without a result',
    { record: { record: recordAfter([user('a')]) } },
    [user('a'), reply('b'), user('c'), reply('d', '1'), user('e')],
    'transcript',
    'what follows its transcript cannot be replayed: no result follows the calls 1',
  ],
  ['there is nothing to go on with', {}, [user('a')], 'no-record', 'no live process and no resume record'],
  ['its parent has none either', { parent: { missing: 'no transcript x' } }, [user('a')], 'fork', 'the parent has no transcript x'],
  [
    'its parent was never branched',
    { parent: { record: recordAfter([user('a')]) } },
    [user('a')],
    'fork',
    "the parent's record has no fork point",
  ],
  [
    'its parent went another way',
    { parent: { record: { ...recordAfter([user('a')]), forkPoint: 'f' } } },
    [user('A')],
    'fork',
    'message 0 of 1 (user) changed since the parent saw it (no resume record of its own)',
  ],
])('a step starts over and says why if %s', async (_name, sources, messages, tag, detail) => {
  // Compares the whole plan, so the exact wording matters. The reason can also come from turning
  // the messages into frames: a record may fit, yet be followed by a call that has no result.
  expect(await plan(sources, ...messages)).toEqual({ type: 'cold', why: { tag, detail } })
})

test('a recorded conversation is resumed with what came after it, whoever wrote it', async () => {
  // The record ends on a reply that awaits call 1, so a result for 1 may come directly after it.
  const record = { record: recordAfter([user('a')], { awaiting: ['1'] }) }
  // The second reply isn't in the record, as if another provider had written it. It has to be
  // replayed as an assistant frame, and its call id contains characters that are replaced on the
  // way.
  const later = [results('1'), reply('c', 'functions.look:0'), results('functions.look:0'), user('d')]
  const live = heldAfter([user('z')])
  // The live process saw “z” and is ruled out first, which `restart` keeps as the reason although
  // the record then fits. In the frames, `functions.look:0` becomes `functions_look_0` in both the
  // call and its result, so that they still belong together. The result and the text “d” after it
  // share one user frame.
  expect(await plan({ live, record }, user('a'), reply('b', '1'), ...later)).toMatchObject({
    type: 'resume',
    claudeSessionId: ID,
    at: 'leaf',
    restart: 'message 0 of 1 (user) changed since the process saw it',
    frames: [
      { role: 'user', content: [{ type: 'tool_result', tool_use_id: '1' }] },
      { role: 'assistant', content: [{ text: 'c' }, { type: 'tool_use', id: 'functions_look_0', name: 'mcp__tesselwick__look' }] },
      { role: 'user', content: [{ type: 'tool_result', tool_use_id: 'functions_look_0' }, { text: 'd' }] },
    ],
  })
})

test('a task branches off where its parent’s step started', async () => {
  const seenAtFork = [user('a'), reply('b'), user('c')].map(fingerprintOf)
  // `seen` and `seenAtFork` differ on purpose. The request is compared with the three messages
  // seen at the fork. Compared with `seen`, “b” and “c” would count as new and be told to the task
  // again.
  const parent = { record: { ...recordAfter([user('a')]), forkPoint: 'fork', seenAtFork } }
  const shared = [user('a'), reply('b'), user('c')]
  // Only a user message is new, so it can be sent as an ordinary turn and no frames are needed.
  expect(await plan({ parent }, ...shared, user('do it'))).toEqual({ type: 'fork', from: ID, at: 'fork', messages: [user('do it')] })
  // Here an assistant message with a call comes after the fork point. A turn can't contain that,
  // so the plan has frames, with the result and the task's text in one of them.
  expect(await plan({ parent }, ...shared, reply('Starting', '1'), results('1'), user('do it'))).toMatchObject({
    type: 'fork',
    frames: [{ role: 'assistant' }, { role: 'user', content: [{ type: 'tool_result' }, { text: 'do it' }] }],
  })
})

test('only a lost conversation needs a reason', () => {
  const why = { tag: 'no-record' as const, detail: 'no live process and no resume record' }
  // The base case has a reply in its history and so something to lose. Each check below changes
  // one input of it.
  const lost = { isBusy: false, changedShape: undefined, kept: [user('a'), reply('b'), user('c')], isOneOff: false, why }
  expect(coldStartReason(lost)).toBe(why)
  expect(coldStartReason({ ...lost, isOneOff: true })).toBeUndefined()
  // With a single user message there is no earlier reply, so a cold start loses nothing and needs
  // no explanation.
  expect(coldStartReason({ ...lost, kept: [user('a')] })).toBeUndefined()
  // Being busy takes precedence over the reason that was passed in.
  expect(coldStartReason({ ...lost, isBusy: true })?.tag).toBe('busy')
  expect(coldStartReason({ ...lost, changedShape: 'system prompt and tools' })?.detail).toMatch(
    /^the session's system prompt and tools changed/,
  )
})

/**
 * Writes a record for “slot” and, if there are `lines`, the transcript it names. The lines are
 * joined without a final line break, so a test that wants the last line to be complete ends its
 * list with an empty string. A string as `record` is written as it is, which allows broken JSON.
 */
function folderWith(lines: string[] | undefined, record: object | string = recordAfter([user('a')])) {
  const configDir = mkdtempSync(path.join(tmpdir(), 'claude-'))
  const transcript = transcriptFile(configDir, ID) ?? ''
  mkdirSync(path.dirname(transcript), { recursive: true })
  if (lines) writeFileSync(transcript, lines.join('\n'))
  mkdirSync(path.join(configDir, 'tesselwick-sessions'))
  const file = path.join(configDir, 'tesselwick-sessions', recordName('slot'))
  writeFileSync(file, typeof record === 'string' ? record : JSON.stringify(record))
  return { configDir, file, transcript }
}
const entry = (uuid: string, type = 'assistant') => JSON.stringify({ type, uuid, message: { role: type, content: [] } })

// The columns are the name, the transcript's lines, the record, and the reason for refusal, where
// undefined means that the conversation is resumed. An undefined record stands for the default
// one, whose leaf is “leaf”. A last line without a line break counts as unfinished: it is ignored
// if the leaf comes before it, but if it holds the leaf itself, the entry counts as absent even
// though its JSON is whole. The same damage before the last line makes the transcript unreadable.
test.each<[string, string[] | undefined, object | string | undefined, string | undefined]>([
  ['is whole', [entry('x', 'user'), '{"type":"summary"}', '', entry('leaf'), ''], undefined, undefined],
  ['ends in half a line', [entry('leaf'), '{"type":"ass'], undefined, undefined],
  ['is gone', undefined, undefined, `no transcript ${ID}`],
  [
    'has one damaged line',
    [entry('leaf'), '{"type":"ass', entry('x'), ''],
    undefined,
    `transcript ${ID}, which is not a conversation this build reads`,
  ],
  [
    'has an entry of another shape',
    [entry('leaf'), '{"type":"user","uuid":"x"}', ''],
    undefined,
    `transcript ${ID}, which is not a conversation this build reads`,
  ],
  ['lacks the entry', [entry('x'), ''], undefined, `transcript ${ID}, without the entry its record names`],
  ['has its entry in half a line', [entry('x'), entry('leaf')], undefined, `transcript ${ID}, without the entry its record names`],
  ['has a damaged record', [entry('leaf'), ''], '{"claude', 'a resume record that is not JSON'],
  [
    'has a record that leads elsewhere',
    [entry('leaf'), ''],
    { ...recordAfter([]), claudeSessionId: '../../secret' },
    'a resume record in a shape this build does not read',
  ],
])('a conversation whose transcript %s is resumed or refused accordingly', async (_name, lines, record, missing) => {
  const { configDir } = folderWith(lines, record)
  // No process writes to this transcript, so there is nothing to wait for before reading it.
  const read = await readResumeRecord({ configDir, slot: 'slot', readFor: 'resume', settled: () => Promise.resolve() })
  expect(read.missing).toBe(missing)
  // A refused record isn't returned at all, so a caller can't resume from it by mistake.
  expect(read.record?.leaf).toBe(missing === undefined ? 'leaf' : undefined)
})

test('records unused for a month are deleted with their transcripts, except those of a starting step', async () => {
  const month = 31 * 24 * 60 * 60_000
  const old = folderWith([entry('leaf'), ''])
  // Only the record is made older. The transcript keeps its recent time and is deleted all the
  // same, so age is judged by the record.
  utimesSync(old.file, new Date(Date.now() - month), new Date(Date.now() - month))
  // This record needs a session id of its own, or it would still refer to the transcript that is
  // expected to disappear.
  await writeResumeRecord(old.configDir, 'fresh', { ...recordAfter([]), claudeSessionId: crypto.randomUUID() })
  // The record is old enough to go, but its slot is in `keep`, so nothing is deleted. The next
  // sweep doesn't name that slot and removes both files.
  expect(await sweepResumeRecords({ configDir: old.configDir, keep: new Set(['slot']), now: Date.now() })).toBe(0)
  await sweepOnce(old.configDir, ['fresh'])
  expect(readdirSync(path.dirname(old.file))).toEqual([recordName('fresh')])
  expect(readdirSync(path.dirname(old.transcript))).toEqual([])
})

test('what Claude Code keeps of a deleted chat’s sessions is deleted at once, and nothing of other chats', async () => {
  const { configDir, file, transcript } = folderWith([entry('leaf'), ''])
  const other = crypto.randomUUID()
  // Removes the record that `folderWith` made for “slot”, so that just the two chats' records are
  // left. The transcript stays and now belongs to `ses_1/shape`.
  rmSync(file)
  await writeResumeRecord(configDir, 'ses_1/shape', recordAfter([]))
  // “ses_12” begins with “ses_1”, so comparing bare prefixes would delete this chat's record and
  // transcript too. The id has to match up to the slash.
  await writeResumeRecord(configDir, 'ses_12/shape', { ...recordAfter([]), claudeSessionId: other })
  writeFileSync(path.join(path.dirname(transcript), `${other}.jsonl`), '')
  await removeSessionRecords(configDir, ['ses_1'])
  expect(readdirSync(path.dirname(file))).toEqual([recordName('ses_12/shape')])
  expect(readdirSync(path.dirname(transcript))).toEqual([`${other}.jsonl`])
})

test('a transcript is only deleted after its process has ended', async () => {
  const { configDir, transcript } = folderWith([entry('leaf'), ''])
  const { promise: exited, resolve } = Promise.withResolvers<void>()
  // The writer is already closed but hasn't exited. Closing alone isn't enough, because the
  // process may still write until it ends.
  noteTranscriptWriter(ID, { closed: true, exited })
  const dropped = dropTranscript(configDir, ID)
  // Gives a deletion that doesn't wait the time to happen, so that the next check would notice it.
  await new Promise((later) => setTimeout(later, 50))
  expect(readdirSync(path.dirname(transcript))).toHaveLength(1)
  resolve()
  await dropped
  expect(readdirSync(path.dirname(transcript))).toEqual([])
})
