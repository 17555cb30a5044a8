/*
 * Checks that `collect` still delivers output that arrived while the thread was blocked.
 */
import { spawn } from 'node:child_process'
import { expect, test } from 'vitest'
import { collect, KeptStart } from './collect.ts'

test('a program’s last output is read even if this thread was busy', async () => {
  const { stdout } = spawn('sh', ['-c', 'sleep 0.1; echo last; sleep 9'], { stdio: ['ignore', 'pipe', 'ignore'] })
  const kept = new KeptStart(100)
  const read = collect({ stream: stdout, exited: Promise.resolve(), take: (chunk) => kept.write(chunk) })
  // Lets `collect` see the exit first, so its 300 ms timer is already overdue after the 500 ms
  // block.
  await Promise.resolve()
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 500)
  await read
  expect(kept.collected().bytes.toString()).toBe('last\n')
})
