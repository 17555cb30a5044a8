/*
 * Checks the functions that turn messages, rows and dates into what is shown about a task: ages,
 * titles, status lines, outlines, merged news and usage. Messages come from createSession, whose
 * user and agent calls append to the list that the functions then read. Where a result depends on
 * the present, a fixed now is passed in, and the outline's clock times are matched by pattern.
 */
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { TaskEvent } from '@tesselwick/workspace/lib/session-message/data-parts/wakes.ts'
import { call, createSession, note } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { expect, test } from 'vitest'
import type { NotePart } from '../../base/turns/session-notes.ts'
import { defaultTaskName } from './add-task.ts'
import type { Task } from './child-tasks.ts'
import { nearestChild } from './find-task.ts'
import { renderSteps, outlineStepsIn } from './list/outline.ts'
import { renderTaskList, selectTasks, type TaskListRow } from './list/task-list.ts'
import { formatAge, parseListDate } from './list/times.ts'
import { needsNamedIn, withoutNeedsFences } from './reports/last-words.ts'
import { mergeTaskEvents } from './reports/chat-wake.ts'
import { trajectorySince } from './reports/task-event.ts'
import { asClause } from './status/ending.ts'
import { statusAtRest } from './status/task-status.ts'
import type { WebSearchResults } from '@tesselwick/workspace/lib/agent-tools/tools/web.ts'
import { getUsageSummaryFromMessages } from './usage-summary.ts'

const SECOND = 1000
const HOUR = 3600 * SECOND
const DAY = 24 * HOUR

test('an age has one unit', () => {
  // Rounding comes before the choice of unit: 59.5 seconds round to 60 and read 1m, and 36 hours
  // are 1.5 days and read 2d. Zero is lifted to 1s.
  const ages = [0, 59.4 * SECOND, 59.5 * SECOND, 89 * SECOND, 90 * SECOND, 36 * HOUR, 45 * DAY, 400 * DAY]
  expect(ages.map(formatAge)).toEqual(['1s', '59s', '1m', '1m', '2m', '2d', '2mo', '1y'])
})

test('a day includes all of it, a duration counts back from now, and nothing else is accepted', () => {
  const now = Date.UTC(2026, 4, 4, 12)
  const read = (value: string, endOfDay = false) => parseListDate(value, { endOfDay, now }).toISOString()
  // Spaces and a capital unit are accepted. A month counts as 30 days and not as a calendar month,
  // so two of them back from 4 May is 5 March.
  expect([read(' 2026-03-01 '), read('2026-03-01', true), read('2w'), read('1.5H'), read('2 mo')]).toEqual([
    '2026-03-01T00:00:00.000Z',
    '2026-03-01T23:59:59.999Z',
    '2026-04-20T12:00:00.000Z',
    '2026-05-04T10:30:00.000Z',
    '2026-03-05T12:00:00.000Z',
  ])
  // Date.UTC would carry this day over into March, so it has to be refused explicitly, with a
  // message of its own.
  expect(() => read('2024-02-30')).toThrow('"2024-02-30" is not a date. Use YYYY-MM-DD, or a span like 30d.')
  // The last value is shaped like a span but goes back further than a Date can hold. The expected
  // text shows that it is refused before toISOString could throw its own RangeError.
  for (const value of ['5x', '', '-3d', '9999999y'])
    expect(() => read(value)).toThrow(`"${value}" is not a date or a span. Use YYYY-MM-DD, or a span like 30d, 6mo, 1y.`)
})

test('a list shortens its matches, and says how many more there are', () => {
  const now = Date.UTC(2026, 4, 4, 12)
  const rows = Array.from({ length: 40 }, (_, index): TaskListRow => {
    const status = index ? 'done' : 'running'
    return {
      id: `t${40 - index}`,
      isRunning: !index,
      leftRunning: 0,
      line: 'Done',
      status,
      title: 'Prices',
      updatedAt: new Date(now - index * DAY),
    }
  })
  const shown = (query: Parameters<typeof selectTasks>[1]) => selectTasks(rows, query)
  // Index 0 is t40, updated now, and index 39 is t1. Both bounds are inclusive, so ages of 35 to
  // 39 days give t5 to t1.
  expect(shown({ since: new Date(now - 39 * DAY), until: new Date(now - 35 * DAY) }).shown.map(({ id }) => id)).toEqual([
    't5',
    't4',
    't3',
    't2',
    't1',
  ])
  // Indexes 10 to 39 match, which is 30 rows; 5 omitted means that 25 are shown without a limit.
  expect(shown({ until: new Date(now - 10 * DAY) })).toMatchObject({ omitted: 5, total: 30 })
  expect([shown({ all: true }).shown.length, shown({ limit: 0 }).omitted, shown({ running: true }).total]).toEqual([40, 40, 1])
  rows[1].leftRunning = 2
  rows[1].line = ''
  expect(renderTaskList(shown({ limit: 2 }), now)).toBe(
    [
      't40  running                   2026-05-04  1s ago  Prices · Done',
      't39  done     2 in background  2026-05-03  1d ago  Prices',
      '',
      '38 more match: `--all` or a larger `--limit` shows them.',
      '',
    ].join('\n'),
  )
})

test('a task without a title is named by its first words, without cutting a character in half', () => {
  // With one more letter this is 60 long and still fits. Longer text ends at the last space that
  // fits, and a single word of 61 letters, which has no space, is cut after 60.
  const word = 'a'.repeat(59)
  expect(defaultTaskName(`${word}b`)).toBe(`${word}b`)
  expect(defaultTaskName(`Look\n  up ${word}`)).toBe('Look up…')
  expect(defaultTaskName(`${word}bc`)).toBe(`${word}b…`)
})

test('a mistyped title finds the task that shares more than half of its words', () => {
  const titled = (title: string) => ({ title }) as Task
  const [half, most] = [titled('Sales report'), titled('Daily sales report')]
  // Two of the four words are shared, which is exactly half and not enough. The longer title
  // shares three, whatever their order or capitals.
  expect(nearestChild('daily report for sales', [half])).toBeUndefined()
  expect(nearestChild('daily report for sales', [half, most])).toBe(most)
  expect(nearestChild('t9', [half, most])).toBeUndefined()
})

const step = (more = {}) => call('bash', { explanation: 'Reading the report.' }, more)
const aborted = (reason: string) => ({ error: { kind: 'aborted' as const, message: 'Aborted', reason } })

// A stop by the person or a limit leaves a task done, whereas a timeout, an error or the end of
// the app makes it failed.
test.each([
  ['its words', [], 'Cheapest is **blue**.\n\nMore.', {}, 'done', 'Cheapest is blue.'],
  ['the file that it names', [], '```files\na/prices.md\n```', {}, 'done', 'Wrote prices.md'],
  ['the step in which it was stopped', [step()], '', aborted('person'), 'done', 'Stopped while reading the report'],
  ['the step that took too long', [step()], '', aborted('timeout'), 'failed', 'Timed out while reading the report'],
  ['what went wrong', [], '', { error: { kind: 'disk-full' as const, message: 'ENOSPC' } }, 'failed', 'The disk is full'],
  ['the end of the app', [step()], 'Let me', aborted('app'), 'failed', 'Interrupted when the app closed, while reading the report'],
  ['the output limit', [], '', { finishReason: 'length' }, 'done', 'Cut off at the output limit'],
  ['the step limit', [note('maxSteps', { maxStepCount: 500 })], '', { finishReason: 'max-steps' }, 'done', 'Stopped at the 500-step limit'],
] as const)('an idle task is described by %s', (_, parts, words, metadata, kind, line) => {
  const session = createSession()
  session.user([note('fromChat', { kind: 'assignment', text: 'Compare prices' })])
  session.agent([...parts, ...(words ? [{ type: 'text' as const, text: words }] : [])], metadata)
  expect(statusAtRest(session.messages, undefined)).toEqual({ kind, line })
  // An ending passed in outweighs the messages: even the rows that read as done become failed.
  expect(statusAtRest(session.messages, 'app').kind).toBe('failed')
})

test('a step is written as it would be inside a sentence', () => {
  expect(['Reading the report.', 'A look around…', 'I read the report', 'PDFs'].map(asClause)).toEqual([
    'reading the report',
    'a look around',
    'I read the report',
    'PDFs',
  ])
})

test('what a report needs from the person is recognised', () => {
  const report = 'Nearly there.\n```needs\n- the invoice\nthe key of `x`\n```\n```js\nneeds\n```'
  // The word after the opening fence decides, so the js block stays although it contains the same
  // word. A list dash is optional.
  expect(needsNamedIn(report)).toEqual(['the invoice', 'the key of `x`'])
  expect(withoutNeedsFences(report)).toBe('Nearly there.\n```js\nneeds\n```')
  // An unclosed fence runs to the end of the text, so a report that was cut off keeps its needs.
  expect(needsNamedIn('```needs\ncut off')).toEqual(['cut off'])
})

test('a task is reported once, with its latest news', () => {
  const ids = [StoreId.newSessionId(), StoreId.newSessionId()]
  const news = (...events: [SessionId, TaskEvent['status']][]): NotePart => ({
    type: 'data-taskEvent',
    data: { events: events.map(([sessionId, status]) => ({ sessionId, status, activeMs: 0, handle: 't1', title: 'Prices', tokens: 0 })) },
  })
  const waiting = news([ids[0], 'done'], [ids[1], 'overdue'])
  // Events are matched by session, since the handles here are all t1. The older event is dropped
  // and the newer one goes to the end.
  expect(mergeTaskEvents(waiting, news([ids[0], 'error']))).toEqual(news([ids[1], 'overdue'], [ids[0], 'error']))
  expect(mergeTaskEvents(waiting, news([ids[1], 'done']))).toEqual(news([ids[0], 'done'], [ids[1], 'done']))
  // A task already reported as done isn't turned back into an overdue one, so there is no merged
  // note.
  expect(mergeTaskEvents(waiting, news([ids[0], 'overdue']))).toBeUndefined()
})

test('a task’s outline lists its calls below their purpose, each with its result', () => {
  const session = createSession()
  session.user([note('fromChat', { kind: 'assignment', text: 'Compare\nprices' })])
  // Both labelled calls share this activity, and the unlabelled ones after them are listed under
  // the same heading.
  const labels = { activity: 'Comparing' }
  session.agent([
    { type: 'text', text: 'Let me see.' },
    call('bash', { ...labels, command: 'make' }, { output: { exitCode: 2 } }),
    call('bash', { ...labels, explanation: 'Serving' }, { output: { processId: 'bg_1' } }),
    call('read_file', {}, { state: 'output-error' }),
    call('web_search', { query: 'x' }, { state: 'input-available' }),
  ])
  const lines = renderSteps(outlineStepsIn(session.messages)).split('\n')
  expect(lines.every((line) => /^\d\d:\d\d:\d\d {2}/.test(line))).toBe(true)
  expect(lines.map((line) => line.slice(10))).toEqual([
    'you sent: Compare prices',
    'said: Let me see.',
    'Comparing',
    '  bash: make (exit 2)',
    '  bash: Serving (still running as bg_1)',
    '  read_file: read_file (failed)',
    '  web_search: x (queued)',
  ])
  const facts = (hosts: string[], written: string) => {
    const files = [{ path: written, change: 'created' as const, via: 'disk' as const }]
    return note('stepFacts', { step: StoreId.newPartId(), settled: true, apps: [], counts: [], files, hosts })
  }
  session.agent([facts(['a.example'], 'a.md'), facts(['b.example', 'a.example'], 'b.md')])
  // A repeated entry keeps its latest place: a.example occurs in both steps but is listed with the
  // second. Within a step, hosts come before files.
  expect(trajectorySince(session.messages, new Date(0))).toEqual(['created a.md', 'on b.example', 'on a.example', 'created b.md'])
})

test('parallel work is only counted once, and so are requests that calls made to models', () => {
  const at = (minutes: number) => new Date(Date.UTC(2026, 4, 4, 12, minutes))
  const during = (from: number, until: number, more = {}) => ({ createdAt: at(from), finishedAt: at(until), ...more })
  const [chat, task] = [createSession(), createSession()]
  const usage = { inputTokens: 10, outputTokens: 5, totalTokens: 15, inputTokenDetails: { cacheReadTokens: 4 } }
  chat.user('Hello')
  // Minutes 0 to 10 and 5 to 20 overlap, so they make 20 active minutes and not 25. The task's NaN
  // has to count as nothing, or it would spoil the sum.
  chat.agent([{ type: 'text', text: 'Hi', metadata: { createdAt: at(0), endedAt: at(10) } }], during(0, 10, { msToFinish: 600, usage }))
  task.agent(
    [{ type: 'text', text: 'Hi', metadata: { createdAt: at(5), endedAt: at(20) } }],
    during(5, 20, { usage: { inputTokens: NaN } }),
  )
  const summary = {
    kind: 'summary',
    modelId: 'm',
    provider: { id: 'p', type: 'openai' },
    sources: [],
    text: 'Two coaches',
    usage: { inputTokens: 1, outputTokens: 2, totalTokens: 3 },
  } satisfies WebSearchResults
  const metadata = { createdAt: at(30), startedAt: at(30), endedAt: at(31) }
  // The message has no length of its own, so the 21st minute comes from the call's metadata. That
  // minute also adds 60,000 to the 600 of msToFinish, and the summary's tokens join the chat's: 10
  // + 1 in, 5 + 2 out.
  task.agent([call('web_search', {}, { output: { state: 'success', results: summary }, metadata: metadata as never })], during(30, 30))
  expect(getUsageSummaryFromMessages([...chat.messages, ...task.messages])).toMatchObject({
    activeMs: 21 * 60 * SECOND,
    inputTokenDetails: { cacheReadTokens: 4 },
    inputTokens: 11,
    messageCount: 4,
    msToFinish: 60_600,
    outputTokens: 7,
    totalTokens: 18,
  })
})
