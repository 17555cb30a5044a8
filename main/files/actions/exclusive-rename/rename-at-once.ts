import { fork, type ChildProcess } from 'node:child_process'
import { getSystemErrorName } from 'node:util'
import type { RenameAsked, RenameProcessMessage } from './rename-process.ts'

/**
 * Renames in a single step on the disk, and only if the new name is free. Rejects with EEXIST if it is taken. Returns false if the system
 * or the disk has no such step; the caller then has to rename in another way.
 */
export type RenameAtOnce = (from: string, to: string) => Promise<boolean>

/** In the built app, this file is next to the bundled main process. */
const ENTRY = new URL('./rename-process.ts', import.meta.url)
const IDLE_MS = 30_000
/** What Linux answers if the disk or the system can't do it. */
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
    started.on('message', (told: RenameProcessMessage) => {
      if ('ready' in told) return void (isReady = true)
      answer(told.error)
    })
    const end = () => {
      if (child !== started) return
      child = undefined
      // The system's library lacks the call, or Node.js can't reach it.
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

  /** The process must not keep the app running, nor end while a rename is pending. */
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
    // A process that failed to start can't be sent anything. Its "error" event follows.
    if (child.connected) child.send({ from, to } satisfies RenameAsked, (error) => error && child?.kill())
    return promise
  }
}
