import { spawnSync } from 'node:child_process'
import { closeSync } from 'node:fs'
import type { NativeReach } from '../../base/turns/call-context.ts'
import { PlaceMovedError } from './bubblewrap/plan.ts'
import { wrapNativeCommand, type WrappedCommand } from './wrap.ts'

/** Runs a script in the system's own shell with limited access, and returns its whole output. */
export function runHeld(reach: NativeReach, script: string, cwd = '/'): string {
  let before: WrappedCommand | undefined
  // Sockets and folders of other tests come and go while a sandbox is set up. The app tries again, too.
  for (let tries = 1; ; tries++) {
    let wrapped: WrappedCommand
    try {
      wrapped = wrapNativeCommand('/bin/bash', ['-c', script], reach, { before, cwd })
    } catch (error) {
      if (error instanceof PlaceMovedError && tries < MOST_TRIES) continue
      throw error
    }
    if (wrapped.kind !== 'sandboxed') throw new Error('No sandbox works here')
    const { args, descriptors, file } = wrapped
    const { stderr, stdout } = spawnSync(file, args, {
      cwd,
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'pipe', 'ignore', ...descriptors],
      timeout: 20_000,
    })
    descriptors.forEach((descriptor) => closeSync(descriptor))
    if (tries === MOST_TRIES || !stderr.startsWith('bwrap: Can')) return stdout + stderr
    before = wrapped
  }
}
const MOST_TRIES = 10
