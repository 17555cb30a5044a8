/*
 * Checks that `toLogLines` keeps only the tail of a long log and gives each line one level.
 */
import { expect, test } from 'vitest'
import { toLogLines } from './to-log-lines.ts'

test('the last lines of a log show how serious they are', () => {
  expect(toLogLines(Array.from({ length: 5000 }, (_, line) => `${line}`).join('\n'))).toMatchObject({ length: 4000, 0: { text: '1000' } })
  const lines = [
    '[2026] [ERROR] (rpc) x',
    '{"level" : "error"}',
    '[warn] after [error]',
    '[Warn] x',
    '{"level":"warn"}',
    'an error',
    '[info] x',
  ]
  expect(toLogLines(lines.join('\n')).map(({ level }) => level)).toEqual(['error', 'error', 'error', 'warn', 'warn', 'plain', 'plain'])
})
