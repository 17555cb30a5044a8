/*
 * Checks with real child processes how the mark of an open workspace, and the id of a new one,
 * behave when processes meet. The children are short scripts that load the modules under test and
 * print a word when they have got far enough, so the tests wait for output rather than for a fixed
 * time. Each test works in a temporary folder that is removed afterwards.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { chooseLaunchDeviceId } from '../../start/launch-device.ts'
import { populateWorkspace, readWorkspaceIdentity } from '../identity.ts'
import { beginRun } from '../run.ts'
import { markWorkspaceOpen, openElsewhereBy, releaseOpenMark } from './open-mark.ts'

let root = ''
beforeEach(() => {
  root = mkdtempSync(path.join(tmpdir(), 'open-mark-'))
})
afterEach(() => rmSync(root, { recursive: true, force: true }))

const start = (script: string) =>
  spawn(process.execPath, ['--input-type=module', '-e', script], { cwd: import.meta.dirname, stdio: ['pipe', 'pipe', 'inherit'] })
const moduleAt = (name: string) => JSON.stringify(path.join(import.meta.dirname, name))

test('the first process has the mark until it ends, however it ends, and a copied folder does not count as open', async () => {
  const folder = path.join(root, 'machine')
  mkdirSync(folder)
  const other = start(`
    import { markWorkspaceOpen } from ${moduleAt('open-mark.ts')}
    markWorkspaceOpen(${JSON.stringify(folder)})
    console.log('marked')
    setInterval(() => {}, 1000)`)
  try {
    await once(other.stdout, 'data')
    // The other process holds the mark, so this call must leave it alone, and the pid that is read
    // back is still the other one's.
    markWorkspaceOpen(folder)
    expect(openElsewhereBy(folder)).toBe(other.pid)
    cpSync(folder, path.join(root, 'copy'), { recursive: true })
    expect(openElsewhereBy(path.join(root, 'copy'))).toBeNull()
  } finally {
    // SIGKILL leaves the process no chance to remove its mark, so the mark must stop counting
    // although nobody released it.
    other.kill('SIGKILL')
    await once(other, 'exit')
  }
  expect(openElsewhereBy(folder)).toBeNull()
  markWorkspaceOpen(folder)
  releaseOpenMark()
  expect(existsSync(path.join(folder, 'open.lock'))).toBe(false)
  writeFileSync(path.join(folder, 'open.lock'), 'damaged')
  expect(openElsewhereBy(folder)).toBeNull()
})

test('a second process takes over the mark when the first has ended, before it writes with the same device id', async () => {
  const machineDir = path.join(root, 'machine')
  mkdirSync(machineDir)
  const other = start(`
    import { markWorkspaceOpen } from ${moduleAt('open-mark.ts')}
    markWorkspaceOpen(${JSON.stringify(machineDir)})
    console.log('marked')
    setInterval(() => {}, 1000)`)
  await once(other.stdout, 'data')
  // `chooseLaunchDeviceId` isn't given the folder, so the run has to know it first. The mark is
  // asked for while the other process still holds it. Once the device id is chosen, this process
  // must have taken over, which its pid at the start of `open.lock` shows.
  beginRun({ kind: 'placed', workspace: { path: root, machineDir } as never })
  markWorkspaceOpen(machineDir)
  other.kill('SIGKILL')
  await once(other, 'exit')
  const deviceId = newDeviceId()
  const state = { all: () => ({ deviceId }), change() {} }
  expect(await chooseLaunchDeviceId({ readId: async () => ({ kind: 'unreadable', why: 'none' }), state })).toBe(deviceId)
  expect(readFileSync(path.join(machineDir, 'open.lock'), 'utf8')).toMatch(new RegExp(`^${process.pid}\\n`))
  releaseOpenMark()
})

test('processes that open a new workspace together agree on its id', { timeout: 30_000 }, async () => {
  const folder = path.join(root, 'together')
  populateWorkspace({ color: 'red', dir: folder, name: 'Together' })
  const script = `
    import { registerWorkspaceFolder } from ${moduleAt('register-folder.ts')}
    import { settleWorkspace } from ${moduleAt('settle.ts')}
    import { readOwner } from ${moduleAt('../machine-folder.ts')}
    process.stdin.once('data', () => {
      const [userDataDir, dir] = ${JSON.stringify([path.join(root, 'data'), folder])}
      const id = registerWorkspaceFolder({ dir, userDataDir })
      console.log(readOwner(settleWorkspace({ userDataDir, workspace: { id, path: dir } })))
      process.exit(0)
    })
    console.log('ready')`
  const children = Array.from({ length: 4 }, () => start(script))
  // Each child has loaded its modules before it prints `ready`, so all four begin to register at
  // nearly the same time. The listeners for their answers are attached before `go` is sent, so
  // that none is missed.
  await Promise.all(children.map((child) => once(child.stdout, 'data')))
  const owners = Promise.all(children.map(async (child) => String((await once(child.stdout, 'data'))[0]).trim()))
  for (const child of children) child.stdin.write('go\n')
  // Four equal answers make a set of one, so a single differing id fails this.
  expect(new Set(await owners)).toEqual(new Set([readWorkspaceIdentity(folder).id]))
})
