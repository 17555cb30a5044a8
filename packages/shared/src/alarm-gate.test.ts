import { expect, test } from 'vitest'
import { createAlarmGate } from './alarm-gate.ts'

function gateWithLog(options: Parameters<typeof createAlarmGate>[0]) {
  const clock = { now: 0 }
  const lines: string[] = []
  const gate = createAlarmGate({ ...options, now: () => clock.now })
  const raise = (key: string) =>
    gate.raise(
      key,
      () => key,
      (line) => lines.push(line),
    )
  return { clock, lines, raise, gate }
}

test('a key warns once an hour, and a refused warning does not change that', () => {
  const { clock, lines, raise } = gateWithLog({ everyMs: 100 })
  expect([raise('a'), raise('a'), raise('b')]).toEqual([true, false, true])
  clock.now = 99
  expect(raise('a')).toBe(false)
  clock.now = 100
  expect(raise('a')).toBe(true)
  expect(lines).toEqual(['a', 'b', 'a'])
})

test('a launch logs a limited number of warnings, says so once, and then nothing more', () => {
  const { lines, raise } = gateWithLog({ perLaunch: 2 })
  expect(['a', 'a', 'b', 'c', 'd'].map(raise)).toEqual([true, false, true, false, false])
  expect(lines).toEqual(['a', 'b', 'Alarms: 2 logged this launch; the rest are held back until the next one'])
})

test('new keys are refused while the gate remembers its maximum, and a failing warning breaks nothing', () => {
  const { raise, gate } = gateWithLog({ maxKeys: 1 })
  expect([raise('a'), raise('b')]).toEqual([true, false])
  const broken = () => {
    throw new Error('no line')
  }
  expect(createAlarmGate().raise('a', broken, broken)).toBe(false)
  expect(gate.raise('b', broken, broken)).toBe(false)
})
