import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Freeze } from './freeze-watch.ts'

/** Stands in its file while a main thread is frozen. One that nobody took away tells how that run ended. */
type FreezeMarker = Freeze & {
  pid: number
  version: string
  /** By which another process that got the same id later is told apart. */
  process?: string
}

export const freezeMarkerIn = (diagnosticsFolder: string): string => path.join(diagnosticsFolder, 'frozen.json')

/** Nothing for a file that is missing, or no marker. The watchdog's thread reads it too, so it loads no library. */
export function readFreezeMarker(file: string): FreezeMarker | undefined {
  try {
    const marker = JSON.parse(readFileSync(file, 'utf8')) as Partial<FreezeMarker> | null
    const numbers = [marker?.cpu?.system, marker?.cpu?.user, marker?.frozenMs, marker?.startedAt, marker?.pid]
    return numbers.every((each) => typeof each === 'number') && typeof marker?.version === 'string' ? (marker as FreezeMarker) : undefined
  } catch {
    return undefined
  }
}

/** Whole or not at all, for whoever reads it. Where it can't be written, the freeze is only in the log. */
export function writeFreezeMarker(file: string, { cpu, frozenMs, pid, process: mark, startedAt, version }: FreezeMarker): void {
  const own = `${file}.${pid}.tmp`
  try {
    const text = JSON.stringify({ cpu: { system: cpu.system, user: cpu.user }, frozenMs, startedAt, pid, version, process: mark })
    writeFileSync(own, text, { mode: 0o600 })
    renameSync(own, file)
  } catch {
    removeQuietly(own)
  }
}

/** Takes the process's own marker away; that of another one, which is frozen still, stays. */
export function clearFreezeMarker(file: string, pid: number): void {
  if (readFreezeMarker(file)?.pid === pid) removeQuietly(file)
}

function removeQuietly(file: string) {
  try {
    rmSync(file, { force: true })
  } catch {
    // The next start finds it, and knows by the process that it is nobody's.
  }
}
