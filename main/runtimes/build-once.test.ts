/*
 * Uses real child processes, because SIGKILL gives them no chance to clean up, and separate
 * processes share no memory. Each kill waits for the child's first output, so that a build or lock
 * is under way, and then for its end, before the tests check what it left behind.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { withMachineLock } from './machine-lock.ts'

function temporaryFolder() {
  const folder = realpathSync(mkdtempSync(path.join(os.tmpdir(), 'build-once-')))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

function start(task: 'build' | 'hold', place: string) {
  const child = spawn(process.execPath, [path.join(import.meta.dirname, 'build-once.fixture.ts'), task, place], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  onTestFinished(() => void child.kill('SIGKILL'))
  let written = ''
  child.stdout.on('data', (chunk) => (written += String(chunk)))
  // `close` comes only after the output has ended, so `closed` gives the full text.
  return { child, closed: once(child, 'close').then(() => written), spoke: once(child.stdout, 'data') }
}

test('a folder is complete or does not exist, whichever process is killed and however many build it', async () => {
  const folder = temporaryFolder()
  const target = path.join(folder, 'environment')
  const killed = start('build', target)
  await killed.spoke
  killed.child.kill('SIGKILL')
  await killed.closed
  // The one entry left is the killed build's hidden folder, since its `finally` never ran.
  expect([existsSync(target), readdirSync(folder).length]).toEqual([false, 1])

  const builds = [start('build', target), start('build', target)]
  const seen = new Set<string>()
  // Samples the listing while both builds run; a partial folder would add a second entry such as
  // `first`.
  const watch = setInterval(() => existsSync(target) && seen.add(readdirSync(target).sort().join(' ')), 1)
  const told = await Promise.all(builds.map(({ closed }) => closed))
  clearInterval(watch)
  expect(told.map((text) => text.trim().split('\n').at(-1))).toEqual(['built', 'built'])
  expect([...seen]).toEqual(['first last second'])
  // The later builds also removed the dead process's folder.
  expect(readdirSync(folder)).toEqual(['environment'])
  const builders = ['first', 'second', 'last'].map((name) => readFileSync(path.join(target, name), 'utf8'))
  // Each file holds its writer's process id, so one distinct value means that the builds were not
  // mixed.
  expect(new Set(builders).size).toBe(1)
})

test('only one process holds a lock, and a killed one leaves none', async () => {
  const lock = path.join(temporaryFolder(), 'a.lock')
  const holder = start('hold', lock)
  await holder.spoke
  expect(await withMachineLock(lock, async () => 'ran')).toBeUndefined()
  holder.child.kill('SIGKILL')
  await holder.closed
  // The lock is refused even to the process that holds it: the inner call returns undefined, which
  // the outer one passes on.
  const within = withMachineLock(lock, () => withMachineLock(lock, async () => 'inner'))
  expect(await within).toBeUndefined()
  expect(await withMachineLock(lock, async () => 'ran')).toBe('ran')
})
