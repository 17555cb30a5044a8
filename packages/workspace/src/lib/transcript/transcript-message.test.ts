/*
 * Checks how stored messages become what readers of a conversation get. Most tests have a fresh
 * session write one agent message, pass it through `transcriptMessage` and look at the parts that
 * come out. The tables of shell commands skip that path and give their text straight to
 * `commandShows` or `taskCallOf`. The last test feeds long hostile text through both paths and
 * measures how the time grows with its length.
 */
import { growthOf, LINEAR_GROWTH } from '@tesselwick/shared/growth.fixture.ts'
import { describe, expect, test } from 'vitest'
import { DATA_PART_SAMPLES } from '../session-message/data-parts/samples.fixture.ts'
import type { DataPartName } from '../session-message/data-parts/catalogue.ts'
import type { ToolPart } from '../session-message/part.ts'
import { commandShows, taskCallOf } from './command-shows.ts'
import type { StepPart } from './step-part.ts'
import { call, createSession, note, text, thought } from './transcript.fixture.ts'
import { transcriptMessage, type TranscriptPart } from './transcript-message.ts'

/**
 * The `!` holds because `agent` writes with the role `assistant`, for which `transcriptMessage`
 * returns a message even if no part is left.
 */
const partsOf = (parts: Parameters<ReturnType<typeof createSession>['agent']>[0]): TranscriptPart[] =>
  transcriptMessage(createSession().agent(parts))!.parts
/**
 * The cast isn't checked: a call that stays a card, such as an answerable `choose`, would come
 * back as a tool part without the fields of a step.
 */
const stepOf = (part: ReturnType<typeof call>) => partsOf([part])[0] as StepPart

test('readers only get the notes that are shown or used', () => {
  const names = Object.keys(DATA_PART_SAMPLES) as DataPartName[]
  const kept = partsOf(names.map((name) => note(name, DATA_PART_SAMPLES[name]))).map(({ type }) => type.slice('data-'.length))
  // The expected names must be in the order of `toSorted`, which compares character codes:
  // `workSummary` comes before `workspaceInstructions` because a capital S sorts before a small
  // one. A new kind of note that readers get must be added here.
  expect(kept.toSorted()).toEqual(
    `appEvent asks attachments branchedFrom chatChanges fileChanges fileVersions folderChanges fromChat modelChange pageTakeover
     permissionAnswer project questionAnswer ratingCard setupChanges signedIn stepFacts taskEvent viewContext workSummary
     workspaceInstructions`.split(/\s+/),
  )
})

test('the beginning of a session is not part of the conversation, and neither are thoughts without text', () => {
  expect(transcriptMessage(createSession().context([text('You are an agent')]))).toBeUndefined()
  // `toMatchObject` also compares the length of arrays, so a step for the blank thought would fail
  // here.
  expect(partsOf([thought('  \n'), thought('Hm', 'streaming')])).toMatchObject([
    { tool: 'reasoning', status: 'running', explanation: 'Hm' },
  ])
})

const failed = { results: [{ state: 'failure', slug: 'a', message: 'No guide' }] }
// A call that the person can answer keeps its own type, and any other becomes a step. A question
// is answerable while its call is still open, but the other two cards depend on their output: a
// sign-in needs at least one result that isn't a failure, and an offer needs `offered: true`.
test.each<[string, ReturnType<typeof call>, string]>([
  ['questions being written', call('choose', {}, { state: 'input-streaming' }), 'step'],
  ['questions', call('choose', {}, { state: 'input-available' }), 'tool-choose'],
  ['questions that failed', call('choose', {}, { state: 'output-error' }), 'step'],
  ['a sign-in that no app took', call('connect_app', {}, { output: failed }), 'step'],
  ['a sign-in', call('connect_app', {}, { output: { results: [{ state: 'connected', slug: 'a', name: 'A' }] } }), 'tool-connect_app'],
  ['an offer', call('offer_feedback', {}, { output: { offered: true } }), 'tool-offer_feedback'],
  ['an offer that was not made', call('offer_feedback', {}, { output: { offered: false, reason: 'off' } }), 'step'],
])('%s: %#', (_, part, type) => expect(partsOf([part])[0].type).toBe(type))

test('the first unfinished call is running, and the others wait', () => {
  const waiting = call('bash', {}, { state: 'input-available' })
  const steps = partsOf([
    call('bash'),
    waiting,
    waiting,
    call('bash', {}, { preliminary: true }),
    call('bash', {}, { output: { state: 'failure' } }),
  ])
  // `waiting` can be given twice because the session copies each part and gives it its own id. A
  // preliminary output reads as running even behind a queued call, and the last call failed by its
  // output alone, as its state is `output-available`.
  expect(steps.map((step) => step.type === 'step' && step.status)).toEqual(['done', 'running', 'queued', 'running', 'failed'])
})

describe('a file being written', () => {
  const writing = (filePath: string, content: string, state: ToolPart['state'] = 'input-streaming') =>
    stepOf(call('write_file', { filePath, content }, { state })).shows
  // 3000 characters of words, a line break and 1000 times x, so that the beginning and the end
  // can't be confused.
  const long = `${'first '.repeat(500)}\n${'x'.repeat(1000)}`

  test('shows what its kind draws from', () => {
    // While the file is being written, the newest text is shown. Once it is finished, the first
    // 2000 characters are.
    expect(writing('a.md', long)).toEqual({ kind: 'file', path: 'a.md', words: 'x'.repeat(1000) })
    expect(writing('a.md', long, 'output-available')).toEqual({ kind: 'file', path: 'a.md', words: long.slice(0, 2000) })
    expect(writing('a.html', '<p>')).toEqual({ kind: 'file', path: 'a.html', words: '<p>', source: '<p>' })
    expect(writing('a.ts', 'a\nb\nc')).toMatchObject({ lines: 3 })
    // A line break at the end doesn't start another line, so this counts 2 and not 3.
    expect(writing('a.csv', 'a\nb\n')).toMatchObject({ lines: 2 })
    expect(writing('a.ts', 'a', 'output-available')).not.toHaveProperty('lines')
  })
})

test('a step says what it was denied, and which sites it read', () => {
  const ask = (kind: string, target: string) =>
    stepOf(
      call(
        'ask_permission',
        { kind, target },
        { output: { state: 'refused', message: 'm', why: 'Your settings say so', inSettings: true } },
      ),
    )
  expect(ask('app', 'Mail')).toMatchObject({ couldnt: 'Couldn’t use Mail', status: 'failed', blocked: { inSettings: true } })
  // Only the last folder of the path is named, and the backslash at the end doesn't turn that into
  // an empty name.
  expect(ask('folder', 'C:\\Users\\sam\\Docs\\').couldnt).toBe('Couldn’t open Docs')
  // The input is empty, so the name `b` can only come from the path in the output.
  const read = (state: string) => stepOf(call('read_file', {}, { output: { state, filePath: '/a/b' } }))
  expect([read('does-not-exist').couldnt, read('not-shown').couldnt, read('text').couldnt]).toEqual([
    'Couldn’t find b',
    'Couldn’t read b',
    undefined,
  ])
  expect([read('folder').listsFolder, read('text').listsFolder]).toEqual([true, undefined])
  const sources = ['https://www.a.example/1', 'https://a.example/2', 'about:blank', 'https://b.example'].map((url) => ({ url }))
  expect(stepOf(call('web_search', {}, { output: { state: 'success', results: { sources } } })).sites).toEqual(['a.example', 'b.example'])
  expect(stepOf(call('web_search', {}, { output: { state: 'failure', results: { sources } } }))).not.toHaveProperty('sites')
})

// Only a real call of `agent-browser` counts, not its name in quotes, comments, arguments or
// here-documents. With `<<-`, the closing word may follow tabs, so the fifth command reports the
// later `get url` and not the `open x` in the text. A command that starts a task shows no page at
// all.
test.each([
  ['agent-browser open https://a.example/x', { changesPage: true, url: 'https://a.example/x' }],
  ['cd /tmp && URL=1 agent-browser --session a snapshot -i', { changesPage: false }],
  ['agent-browser find role button click', { changesPage: true }],
  ["cat > a.md <<'EOF'\nagent-browser open https://a.example\nEOF\nls", undefined],
  ['cat <<-END | wc\n\tagent-browser open x\n\tEND\nagent-browser get url', { changesPage: false }],
  ['echo "agent-browser open x"; grep agent-browser a.md # agent-browser', undefined],
  ["tesselwick task new --name 'Prices' <<'EOF'\nopen it\nEOF\nagent-browser open x", undefined],
])('the command %j shows %j', (command, shown) => expect(commandShows(command)).toEqual(shown && { kind: 'page', ...shown }))

// An empty name stands for a task whose name isn't given or depends on a variable such as `$town`.
// The loop counts as one task, however often it would run.
test.each([
  ["tesselwick task new --name 'Compare prices' <<'EOF'\nx\nEOF\ntesselwick task new --name=Hotels go", ['Compare prices', 'Hotels']],
  ['tesselwick task new go', ['']],
  ['for town in Ghent Bruges; do tesselwick task new --name "Halls in $town" find; done', ['']],
  ["cat <<'EOF'\ntesselwick task new\nEOF", undefined],
])('the command %j starts the tasks %j', (command, names) => expect(taskCallOf(command)).toEqual(names && { names }))

test.each([
  ['one long line', 'x'],
  ['quotes that never close', `'"`],
  ['here-documents that never end', 'cat <<A <<B\n'],
  ['commands without end', 'a&'],
  ['broken halves of characters', '\ud83d'],
])('%s takes time in proportion to its length', async (_, piece) => {
  const growth = await growthOf((size) => {
    // `repeat` rounds down, so the text may be a few characters shorter than `size`.
    const hostile = piece.repeat(size / piece.length)
    commandShows(hostile)
    // Each run builds new parts. Reused ones would be found among the calls already converted, and
    // nothing would be measured.
    partsOf([thought(hostile), call('write_file', { filePath: 'a.html', content: hostile }), call('bash', { command: hostile })])
  })
  expect(growth).toBeLessThan(LINEAR_GROWTH)
})
