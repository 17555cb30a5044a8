/*
 * Runs small generated modules through `forkExecCommand` and checks the exit code and both
 * outputs.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { forkExecCommand } from './fork-exec-command.ts'

test('a module runs in its own process, and its whole output is returned', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'fork-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const module = path.join(folder, 'module.mjs')
  // Setting `exitCode` lets the process end by itself, after its 200,001 characters are written.
  writeFileSync(module, `console.log(process.argv[2].repeat(100_000)); console.error('told'); process.exitCode = 3`)
  expect(await forkExecCommand(module, ['ab'])).toEqual({ exitCode: 3, stdout: `${'ab'.repeat(100_000)}\n`, stderr: 'told\n' })
  writeFileSync(module, `process.kill(process.pid, 'SIGKILL')`)
  // A process ended by a signal has no exit code, so null becomes 1.
  expect((await forkExecCommand(module)).exitCode).toBe(1)
})
