/*
 * Checks the label and the failure flag that `workedLine` gives for a finished turn. Sessions are
 * built from fake tool calls and turned into turns by `turnsOf`, so the calls pass through the
 * real grouping first.
 */
import { call, createSession, text } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { turnsOf } from '@tesselwick/workspace/lib/transcript/turns/turns.ts'
import { expect, test } from 'vitest'
import { workedLine } from './worked-line.ts'

const bash = (exitCode: number, ...commands: string[]) => call('bash', { command: '' }, { output: { exitCode, commands } })
/**
 * Fails unless told otherwise.
 */
const edit = (filePath: string, state: 'output-available' | 'output-error' = 'output-error') =>
  call('edit_file', { filePath }, { state, ...(state === 'output-error' ? { errorText: 'No' } : { output: {} }) })
/**
 * The missing file is reported in the call's output, not as an error text.
 */
const lost = call('read_file', {}, { output: { state: 'does-not-exist', filePath: '/a/plan.md' } })

// Order and target matter. A failed `python` is made good by a later `python3`, but not by `cat`,
// which only reads. `plan.csv` and `/a/plan.csv` count as one file, so the second edit makes up
// for the first. Exit code 1 from `grep` means that nothing was found, not that it failed.
test.each([
  ['all commands failed', [bash(2, 'ls'), bash(1, 'python')], '2 commands failed', true],
  ['everything failed', [bash(2, 'ls'), lost, lost], '1 command failed · couldn’t read a file', true],
  ['some commands failed', [bash(2, 'ls'), bash(0, 'ls'), lost], 'ran 1 command', false],
  ['a file was read but not changed', [bash(0, 'cat'), edit('/a/plan.csv')], 'ran 1 command · couldn’t change plan.csv', true],
  ['a file was changed after all', [edit('plan.csv'), edit('/a/plan.csv', 'output-available')], 'changed 1 file', false],
  ['another file was changed', [edit('/a/b.csv'), edit('/a/c.csv', 'output-available')], 'changed 1 file · couldn’t change b.csv', true],
  ['the last command that may change something failed', [bash(1, 'python'), bash(0, 'cat')], 'ran 1 command · 1 command failed', true],
  ['a command was made good', [bash(1, 'python'), bash(0, 'python3')], 'ran 1 command', false],
  ['a search found nothing', [bash(1, 'cat', 'grep')], 'ran 1 command', false],
])('if %s, the line over the work says so', (_, calls, says, hasFailed) => {
  const session = createSession()
  session.user('Go')
  session.agent([...calls, text('Done')])
  const [turn] = turnsOf(session.transcript(), { isRunning: false })
  expect(workedLine(turn)).toMatchObject({ hasFailed, label: expect.stringMatching(new RegExp(`seconds · ${says}$`)) })
  // A summary ends the label only when nothing failed, so that it can't hide a failure.
  expect(workedLine({ ...turn, summary: 'Looked' }).label.endsWith('Looked')).toBe(!hasFailed)
})

test('the line over the work counts the files that were changed, by whatever means', () => {
  const session = createSession()
  session.user('Go')
  session.agent([bash(0, 'mv'), edit('plan.csv', 'output-available'), text('Done')])
  const [turn] = turnsOf(session.transcript(), { isRunning: false })
  // The given count wins over the single edit among the calls, because `mv` changes files too.
  expect(workedLine(turn, '4 files').label).toMatch(/ · changed 4 files · ran 1 command$/)
})
