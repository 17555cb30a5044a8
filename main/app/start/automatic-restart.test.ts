/*
 * Plays automatic restarts against a real machine state in a new temporary folder. `restart`
 * records an install made by version 1.0.0, and `launch` then takes the marker as whichever
 * version it is given. A launch as '1.1.0' therefore means that the update landed, and one as
 * '1.0.0' that it didn't.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { automaticAttempts, forgetRelaunch, recordAutomaticInstall, takeRelaunchMarker } from './automatic-restart.ts'
import { openMachineState } from './machine-state.ts'

const NOW = 1_800_000_000_000
const install = { inView: false, now: NOW, to: '1.1.0', view: 'minimized' as const }

function createComputer() {
  const state = openMachineState(mkdtempSync(path.join(tmpdir(), 'restart-')))
  const failed: object[] = []
  return {
    state,
    failed,
    restart: (to = '1.1.0') => recordAutomaticInstall({ ...install, to }, { state, version: '1.0.0' }),
    launch: (version: string, now = NOW + 5000) => takeRelaunchMarker({ state, version, now, noteFailed: (one) => void failed.push(one) }),
  }
}

test('after an automatic restart, the next launch shows the windows as the person left them, once', () => {
  const { launch, restart, state } = createComputer()
  restart()
  expect(launch('1.1.0')).toEqual({ at: NOW, inView: false, view: 'minimized' })
  expect([launch('1.1.0'), state.get('automaticRestart')]).toEqual([undefined, { lastAt: NOW }])
})

test('an update that keeps coming back is reported after the last try, not before', () => {
  const { failed, launch, restart, state } = createComputer()
  // Each launch as '1.0.0' removes the marker but keeps the attempts, so the count goes 1, 2, 3
  // and only the third launch reports.
  for (const told of [0, 0, 1]) {
    restart()
    launch('1.0.0')
    expect(failed).toHaveLength(told)
  }
  expect(failed).toEqual([{ from: '1.0.0', to: '1.1.0' }])
  // Without a new restart there is no marker, so this launch reports nothing again although the
  // count is still 3.
  expect([launch('1.0.0'), failed.length, automaticAttempts('1.1.0', { state, version: '1.0.0' })]).toEqual([undefined, 1, 3])
  // Attempts with another version are counted separately.
  restart('1.2.0')
  expect(automaticAttempts('1.2.0', { state, version: '1.0.0' })).toBe(1)
})

test('starting the app much later, or after a failed restart, shows it', () => {
  const { launch, restart, state } = createComputer()
  restart()
  expect(launch('1.0.0', NOW + 24 * 3600_000)).toBeUndefined()
  restart()
  forgetRelaunch(state)
  // Five seconds later is well within the limit, so only the forgotten marker explains this
  // result.
  expect(launch('1.0.0')).toBeUndefined()
})
