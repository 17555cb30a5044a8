/*
 * Finds out by experiment whether programs' changes reach the journal: it starts the keeping, lets
 * a sandboxed shell create one file and looks for the entry. The answer is remembered per store.
 * After success the keeping goes on running; after a failure it is stopped, and `hasFailed` lets
 * `reportsNothing` answer at once.
 */
import { mkdtemp, rm } from '../../base/files/own-data.ts'
import path from 'node:path'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { logger } from '../../base/logger.ts'
import { withinCall } from '../../base/turns/call-context.ts'
import { launchNative } from '../launch/launch-native.ts'
import { bubblewrapState } from '../sandbox/bubblewrap/state.ts'
import { appNativeReach, nativeSandboxOff } from '../sandbox/wrap.ts'
import { changesDir, changesIn, forgetChanges } from './journal.ts'
import { startKeeping, stopKeeping } from './keeping.ts'

const log = logger.scope('changes')

let tried: { store: string; answer: Promise<boolean> } | undefined

/** Whether the system reports what programs change. Tried once, by a command in the sandbox. */
export async function reportsChanges(): Promise<boolean> {
  if (process.platform !== 'linux' || bubblewrapState() !== 'works') return false
  const store = changesDir()
  // The promise is stored before it settles, so callers that come during a try share it instead of
  // starting a second one.
  if (tried?.store !== store) tried = { store, answer: tryOut(store) }
  return tried.answer
}

/**
 * False also while no try has ended, so `reportsNothing` returning false doesn't mean that reports
 * work.
 */
let hasFailed = false
/** Whether it is known that the system reports nothing, without waiting for a try. */
export const reportsNothing = (): boolean => process.platform !== 'linux' || hasFailed || nativeSandboxOff() !== undefined

async function tryOut(store: string): Promise<boolean> {
  hasFailed = false
  try {
    await startKeeping(store)
    if (await isNoted()) return true
    log.warn('What programs change is not reported here')
  } catch (error) {
    // An error counts as a failed try and goes no further than the log, so callers get false.
    log.warn(`What programs change can't be reported: ${messageOf(error)}`)
  }
  await stopKeeping()
  hasFailed = true
  return false
}

const TRIED_WITHIN_MS = 10_000

/** Whether a program's change is in its journal. */
async function isNoted(): Promise<boolean> {
  const journal = `try-${process.pid}`
  const folder = await mkdtemp(path.join(changesDir(), 'try-'))
  const signal = AbortSignal.timeout(TRIED_WITHIN_MS)
  try {
    const reach = appNativeReach([folder])
    if (!reach) return false
    // The redirection alone creates an empty file, so the shell needs no other program for it.
    const start = { program: '/bin/sh', args: ['-c', ': > made'], cwd: folder, env: {}, reach, signal } as const
    const { exited } = await withinCall({ changes: { journal, call: 'try', isReported: true } }, () =>
      launchNative({ ...start, stdout: 'ignore', stderr: 'ignore' }),
    )
    await exited
    const { changes } = await changesIn(journal)
    // A single 'missed' entry fails the try even if the file was noted, since a journal with gaps
    // can't be relied on.
    return changes.some((change) => 'made' in change) && !changes.some((change) => 'missed' in change)
  } finally {
    await rm(folder, { recursive: true, force: true })
    await forgetChanges(journal)
  }
}
