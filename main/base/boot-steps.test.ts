/*
 * Runs a synchronous step, an asynchronous one and one that rejects, then compares the recorded
 * steps with the logged lines.
 */
import { expect, test } from 'vitest'
import { bootSteps, timeBootStep, timeBootStepSync } from './boot-steps.ts'
import { addLogTransport, type LogLine } from './logger.ts'

test('each step of the start is logged with its duration, and its result or error is passed on', async () => {
  const lines: LogLine[] = []
  const stop = addLogTransport({ name: 'test', level: 'info', write: (line) => lines.push(line) })
  const failure = new Error('no folder')
  // The list is shared and only grows, so the test looks just at what was added after this point.
  const earlier = bootSteps.length
  expect(timeBootStepSync('first', () => 1)).toBe(1)
  expect(await timeBootStep('second', async () => 2)).toBe(2)
  await expect(timeBootStep('third', () => Promise.reject(failure))).rejects.toBe(failure)
  stop()
  expect(bootSteps.slice(earlier).map(({ name, failed }) => [name, failed])).toEqual([
    ['first', false],
    ['second', false],
    ['third', true],
  ])
  // Durations differ from run to run, so the number becomes "n".
  expect(lines.map(({ scope, data }) => `${scope} ${String(data[0]).replace(/\d+/, 'n')}`)).toEqual([
    'boot first took n ms',
    'boot second took n ms',
    'boot third failed after n ms',
  ])
})
