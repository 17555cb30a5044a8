import { appendFileSync } from 'node:fs'

/** The log that threads beside the main one may append whole lines to. */
export type WorkerLog = { path: string; format: 'text' | 'json' }

/** A warning from any thread, on the disk when it returns: nobody may be left to write it later. */
export function appendLine(log: WorkerLog | undefined, message: string): void {
  if (!log) return
  const time = new Date().toISOString()
  const line =
    log.format === 'text'
      ? `[${time}] [warn] (mainThread) ${message}`
      : JSON.stringify({ level: 'warn', msg: message, scope: 'mainThread', time })
  try {
    appendFileSync(log.path, `${line}\n`)
  } catch {
    // A full disk must not end the watch.
  }
}
