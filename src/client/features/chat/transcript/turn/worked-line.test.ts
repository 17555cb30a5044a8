import { call, createSession, text } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { turnsOf } from '@tesselwick/workspace/lib/transcript/turns/turns.ts'
import { expect, test } from 'vitest'
import { workedLine } from './worked-line.ts'

const bash = (exitCode: number, ...commands: string[]) => call('bash', { command: '' }, { output: { exitCode, commands } })
const lost = call('read_file', {}, { output: { state: 'does-not-exist', filePath: '/a/plan.md' } })

test.each([
  ['all commands failed', [bash(2, 'ls'), bash(1, 'python')], '2 commands failed', true],
  ['everything failed', [bash(2, 'ls'), lost, lost], '1 command failed · couldn’t read a file', true],
  ['some commands failed', [bash(2, 'ls'), bash(0, 'ls'), lost], 'ran 1 command', false],
  ['a search found nothing', [bash(1, 'cat', 'grep')], 'ran 1 command', false],
])('if %s, the line over the work says so', (_, calls, says, hasFailed) => {
  const session = createSession()
  session.user('Go')
  session.agent([...calls, text('Done')])
  const [turn] = turnsOf(session.transcript(), { isRunning: false })
  expect(workedLine(turn)).toMatchObject({ hasFailed, label: expect.stringMatching(new RegExp(`seconds · ${says}$`)) })
  expect(workedLine({ ...turn, summary: 'Looked' }).label.endsWith('Looked')).toBe(!hasFailed)
})
