/*
 * Feeds the watches made-up readings and times, so that minutes pass without waiting, and compares
 * what they report. The watches remember earlier readings, so within a test the order of the calls
 * matters and later expectations build on earlier ones. Only the test of the marker touches the
 * disk, in a new temporary folder.
 */
import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createCpuWatch, READ_MS, type CpuSample } from './cpu-watch.ts'
import { clearFreezeMarker, freezeMarkerIn, readFreezeMarker, writeFreezeMarker } from './freeze-marker.ts'
import { createFreezeWatch } from './freeze-watch.ts'
import { describeGpuStatus, summarizeGpuStatus } from './gpu-status.ts'
import { describeProcess } from './process-cpu.ts'

test('a blocked main thread is reported once, then less and less often, and again when it continues', () => {
  const watch = createFreezeWatch()
  let [at, beats] = [0, 0]
  /** Checks after some seconds, during half of which the process was computing. */
  const look = (seconds: number, beat = 0) => {
    // The processor time below is 500 microseconds for each millisecond, which is half a core.
    at += seconds * 1000
    beats += beat
    const found = watch.check({ at, beats, cpu: { system: 0, user: at * 500 }, now: 1_000_000 + at })
    return found && `${found.kind} ${found.freeze.frozenMs}`
  }
  // Drops the checks that report nothing, so only the reports remain.
  const looks = (count: number) => Array.from({ length: count }, () => look(1)).filter(Boolean)

  expect([look(1), look(1, 1), ...looks(4)]).toEqual([undefined, undefined])
  // The whole process was suspended for a minute. That isn't a freeze and doesn't add to one.
  expect(look(60)).toBeUndefined()
  // The four seconds from before the pause still count, so the first check here reaches 5000. The
  // next report needs 2000 ms more, or a fifth of the last reported duration if that is longer:
  // after 11000 it takes 2200, which the check at 14000 is the first to reach.
  expect(looks(20)).toEqual(['frozen 5000', 'still 7000', 'still 9000', 'still 11000', 'still 14000', 'still 17000', 'still 21000'])
  // The duration is 24000 and not the 21000 last reported, because checks that report nothing
  // still update the freeze.
  expect([look(1, 1), look(1, 1), look(1)]).toEqual(['recovered 24000', undefined, undefined])
  looks(3)
  // The clock is given as 0 to show that the start comes from the last heartbeat, four seconds
  // before the latest look. The load is 2,500,000 microseconds in 5000 ms, or 50%.
  expect(watch.check({ at: at + 1000, beats, cpu: { system: 0, user: (at + 1000) * 500 }, now: 0 })).toEqual({
    kind: 'frozen',
    freeze: { cpu: { system: 0, user: 50 }, frozenMs: 5000, startedAt: 1_000_000 + at - 4000 },
  })
})

test('the marker of a freeze is complete, and only its own process removes it', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'marker-'))
  const file = freezeMarkerIn(folder)
  const marker = { cpu: { system: 1, user: 98 }, frozenMs: 5000, startedAt: 1, pid: 12, version: '1.2.3', process: '12\nabc' }
  writeFreezeMarker(file, marker)
  clearFreezeMarker(file, 13)
  expect(readFreezeMarker(file)).toEqual(marker)
  clearFreezeMarker(file, 12)
  // An empty folder also shows that no temporary file was left behind.
  expect(readdirSync(folder)).toEqual([])
  // In turn: a missing field, since JSON leaves out undefined, a number stored as text, and valid
  // JSON that isn't an object.
  for (const damage of [{ ...marker, cpu: undefined }, { ...marker, pid: '12' }, null, 'frozen']) {
    writeFileSync(file, JSON.stringify(damage))
    expect(readFreezeMarker(file)).toBeUndefined()
  }
})

test('a process that is busy for minutes is logged once, with how it ended, up to a limit', () => {
  const lines: string[] = []
  // Both levels go into one list, which keeps the order of the lines.
  const log = { info: (line: unknown) => void lines.push(String(line)), warn: (line: unknown) => void lines.push(String(line)) }
  const watch = createCpuWatch({ labelOf: ({ pid }) => `process ${pid}`, log })
  let at = 0
  const read = (...samples: [pid: number, cpu: number, type?: string][]) =>
    watch.observe(
      samples.map(([pid, cpu, type = 'Tab']): CpuSample => ({ pid, cpu, type })),
      (at += READ_MS),
    )
  const busy = (pid: number, ...loads: number[]) => {
    for (const load of loads) read([pid, load], [2, 30.4, 'GPU'])
  }
  // The low reading of 10 interrupts the load, so neither pair of busy readings is enough for a
  // line.
  busy(1, 90, 99, 10, 90, 99)
  expect(lines).toEqual([])
  busy(1, 120, 91)
  read([2, 0, 'GPU'])
  // The average is (90 + 99 + 120 + 91) / 4 = 100. The process is missing from the last reading,
  // which ends its load.
  expect(lines.splice(0)).toEqual([
    'Sustained CPU: process 1 at 120% for 3 min; GPU process at 30%',
    'Sustained CPU ended: process 1 after 5 min, average 100%, peak 120%',
  ])
  for (let pid = 10; pid < 35; pid++) busy(pid, 99, 99, 99)
  // The list was emptied above, so these 19 come on top of the one already logged.
  expect(lines.filter((line) => line.startsWith('Sustained CPU: process'))).toHaveLength(19)
  expect(lines.filter((line) => line.includes('suppressed'))).toHaveLength(1)
})

test('processes are named by what they draw, and pages only by their hosts', () => {
  // Host a appears twice but is named once, and d falls beyond the limit of three.
  const pages = ['a', 'b', 'a', 'c', 'd'].map((host) => ({ host: `${host}.example`, pid: 7 }))
  const drawn = { appWindows: [5], pages: [...pages, { host: 'e.example', pid: 5 }] }
  const named = (pid: number, type: string) => describeProcess({ cpu: 0, pid, type }, drawn)
  // Types are compared exactly, so the lowercase browser gets the general wording.
  expect([named(1, 'Browser'), named(2, 'GPU'), named(3, 'browser'), named(4, 'Utility')]).toEqual([
    'main process',
    'GPU process',
    'browser process',
    'utility process (unknown)',
  ])
  // Process 5 also draws a page, but the app's window is checked first.
  expect([named(5, 'Tab'), named(6, 'Tab'), named(7, 'Tab')]).toEqual([
    'app window renderer',
    'renderer',
    'browser tab renderer (a.example, b.example, c.example)',
  ])
})

test('the log says how the windows are drawn', () => {
  const features = { gpu_compositing: 'enabled', rasterization: 'enabled_force', webgl: 'enabled' }
  const devices = [{ vendorId: 0x8086, deviceId: 0x9a49, vendor: '', device: '' }]
  // isAccelerated stays true in both cases, yet the second says software only: the features
  // decide.
  const told = (changed: object) =>
    describeGpuStatus(summarizeGpuStatus({ isAccelerated: true, devices, features, renderer: 'Mesa Xe', ...changed }))
  expect(told({})).toBe('accelerated Intel 0x9a49 renderer="Mesa Xe" gpu_compositing=enabled rasterization=enabled_force webgl=enabled')
  expect(told({ devices: [], features: { gpu_compositing: 'disabled_software' }, renderer: '' })).toBe(
    'software only no active device gpu_compositing=disabled_software rasterization=unknown webgl=unknown',
  )
})
