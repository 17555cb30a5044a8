import { fork, type ChildProcess } from 'node:child_process'
import { getSystemErrorName } from 'node:util'
import type { RenameAsked, RenameTold } from './rename-process.ts'

/**
 * Renames in one step that the disk makes, and only when nothing has the new name. False where the system or the disk has no such
 * step; whoever asks then goes another way. A taken name rejects with EEXIST.
 */
export type RenameAtOnce = (from: string, to: string) => Promise<boolean>

/** Beside the bundled main process; in development, where its source lies. */
const ENTRY = new URL(import.meta.filename.endsWith('.ts') ? './rename-process.ts' : './rename-process.js', import.meta.url)
const IDLE_MS = 30_000
/** What Linux answers for a disk, or a system, that cannot do it. */
const CANNOT = new Set(['EINVAL', 'ENOSYS', 'EOPNOTSUPP', 'ENOTSUP'])

type Waiting = { asked: RenameAsked; resolve: (isRenamed: boolean) => void; reject: (error: Error) => void }

export function createRenameAtOnce(platform: NodeJS.Platform = process.platform): RenameAtOnce {
  let child: ChildProcess | undefined
  let idle: NodeJS.Timeout | undefined
  let isUnavailable = platform !== 'linux'
  const waiting: Waiting[] = []

  function start() {
    const started = fork(ENTRY, { execArgv: ['--experimental-ffi', '--no-warnings'], stdio: ['ignore', 'ignore', 'ignore', 'ipc'] })
    started.unref()
    let isReady = false
    started.on('message', (told: RenameTold) => {
      if ('ready' in told) return void (isReady = true)
      answer(told.error)
    })
    const end = () => {
      if (child !== started) return
      child = undefined
      // This system's library lacks the call, or its Node.js the way to it.
      isUnavailable ||= !isReady
      for (const { resolve } of waiting.splice(0)) resolve(false)
    }
    started.once('exit', end)
    started.once('error', end)
    return started
  }

  function answer(error: number) {
    const { asked, reject, resolve } = waiting.shift()!
    if (!waiting.length) rest()
    if (!error) return resolve(true)
    const code = getSystemErrorName(-error)
    if (CANNOT.has(code)) return resolve(false)
    reject(Object.assign(new Error(`${code}: rename '${asked.from}' -> '${asked.to}'`), { code }))
  }

  /** It must neither keep the app running nor end while it is asked. */
  function rest() {
    child?.channel?.unref()
    idle = setTimeout(() => {
      const rested = child
      child = undefined
      rested?.disconnect()
    }, IDLE_MS).unref()
  }

  return (from, to) => {
    if (isUnavailable) return Promise.resolve(false)
    clearTimeout(idle)
    child ??= start()
    child.channel?.ref()
    const { promise, reject, resolve } = Promise.withResolvers<boolean>()
    waiting.push({ asked: { from, to }, resolve, reject })
    // What could not be started has nothing to send with; its "error" follows.
    if (child.connected) child.send({ from, to } satisfies RenameAsked, (error) => error && child?.kill())
    return promise
  }
}
