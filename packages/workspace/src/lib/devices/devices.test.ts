import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { newDeviceId } from '../ids/device-id.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../workspace-config.ts'
import { readMachineId } from './machine-id.ts'
import { startDeviceStatus, writeDeviceStatusFile, writeDeviceStatusFileSync } from './status-file.ts'

const printing =
  (stdout: string, code = 0): RunProgram =>
  async () => ({ code, signal: null, stdout, stderr: code ? 'not allowed' : '', timedOut: false, truncated: false })

test.each<[NodeJS.Platform, string, string]>([
  ['darwin', '  "IOPlatformUUID" = "AB-12"\n', 'AB-12'],
  ['darwin', 'nothing', 'ioreg named no IOPlatformUUID'],
  ['win32', '\r\n    MachineGuid    REG_SZ    12-cd\r\n\r\n', '12-cd'],
  ['win32', 'nothing', 'the registry named no MachineGuid'],
  ['freebsd', '', 'freebsd has no machine id this reads'],
])('on %s, %j gives the machine id or says why there is none', async (platform, output, expected) => {
  const reading = await readMachineId({ platform, run: printing(output) })
  expect(reading.kind === 'read' ? reading.id : reading.why).toBe(expected)
})

test('on Linux the first file with an id counts, and every failure is named', async () => {
  const files: Record<string, string> = { '/etc/machine-id': '\n' }
  const readText = async (file: string) => files[file] ?? Promise.reject(new Error(`no ${file}`))
  const read = () => readMachineId({ platform: 'linux', run: printing(''), readText })
  expect(await read()).toEqual({ kind: 'unreadable', why: '/etc/machine-id is empty; no /var/lib/dbus/machine-id' })
  files['/var/lib/dbus/machine-id'] = 'abc\n'
  expect(await read()).toEqual({ kind: 'read', id: 'abc' })
  expect(await readMachineId({ platform: 'darwin', run: printing('', 1) })).toEqual({
    kind: 'unreadable',
    why: 'ioreg failed: not allowed',
  })
})

const device = newDeviceId()
let rootDir = ''
let devicesDir = ''
beforeEach(() => {
  rootDir = mkdtempSync(path.join(tmpdir(), 'status-'))
  devicesDir = path.join(rootDir, '.tesselwick/devices')
  mkdirSync(path.dirname(devicesDir))
  setWorkspaceConfig({ rootDir } as WorkspaceConfig)
})
afterEach(() => {
  setWorkspaceConfig(undefined)
  rmSync(rootDir, { recursive: true })
})
const status = () => JSON.parse(readFileSync(path.join(devicesDir, device, 'status.json'), 'utf8'))

test('the last status keeps what another build wrote, and a failed write leaves nothing behind', () => {
  const written = { later: 1, busyAgents: 2 }
  writeDeviceStatusFileSync({ device, devicesDir, status: { app: 'closed' }, written, writtenAt: new Date(0) })
  expect(status()).toEqual({ later: 1, app: 'closed', writtenAt: '1970-01-01T00:00:00.000Z' })

  const other = newDeviceId()
  mkdirSync(path.join(devicesDir, other, 'status.json', 'in the way'), { recursive: true })
  expect(() => writeDeviceStatusFileSync({ device: other, devicesDir, status: { app: 'closed' } })).toThrow('status.json')
  expect(readdirSync(path.join(devicesDir, other))).toEqual(['status.json'])
})

test('an ordinary write that finishes after the quit does not make the app look open', async () => {
  const writing = writeDeviceStatusFile({ device, devicesDir, status: { app: 'open', busyAgents: 1 } })
  const folder = path.join(devicesDir, device)
  await vi.waitUntil(() => existsSync(folder) && readdirSync(folder).length > 0, { interval: 0 })
  writeDeviceStatusFileSync({ device, devicesDir, status: { app: 'closed' } })
  await writing.catch(() => {})
  expect(status()).toMatchObject({ app: 'closed' })
})

test('nothing is written until a phone has used the workspace, and then working agents are counted until the end', async () => {
  const phone = Promise.withResolvers<boolean>()
  let busy = 1
  const start = () => startDeviceStatus({ countBusy: async () => busy, deviceId: device, phone: phone.promise, lookEveryMs: 5 })
  start().close()
  expect(existsSync(devicesDir)).toBe(false)

  mkdirSync(path.join(devicesDir, device), { recursive: true })
  writeFileSync(path.join(devicesDir, device, 'status.json'), '{"later":1}')
  const keeper = start()
  phone.resolve(true)
  await vi.waitFor(() => expect(status()).toMatchObject({ app: 'open', busyAgents: 1, later: 1 }))
  busy = 3
  await vi.waitFor(() => expect(status().busyAgents).toBe(3))
  keeper.close()
  expect(status()).toMatchObject({ app: 'closed', later: 1 })
  expect(status().busyAgents).toBeUndefined()
})
