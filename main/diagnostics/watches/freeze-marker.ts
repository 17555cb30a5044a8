import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Freeze } from './freeze-watch.ts'

/** Stored in a file while a main thread is frozen. If it is still there later, that run ended in the freeze. */
type FreezeMarker = Freeze & {
  pid: number
  version: string
  /** Tells the process apart from a later one with the same id. */
  process?: string
}

export const freezeMarkerIn = (diagnosticsFolder: string): string => path.join(diagnosticsFolder, 'frozen.json')

/** Undefined if the file is missing or isn't a valid marker. The watchdog's thread uses this too, so it needs no library. */
export function readFreezeMarker(file: string): FreezeMarker | undefined {
  try {
    const marker = JSON.parse(readFileSync(file, 'utf8')) as Partial<FreezeMarker> | null
    const numbers = [marker?.cpu?.system, marker?.cpu?.user, marker?.frozenMs, marker?.startedAt, marker?.pid]
    return numbers.every((each) => typeof each === 'number') && typeof marker?.version === 'string' ? (marker as FreezeMarker) : undefined
  } catch {
    return undefined
  }
}

/** Written completely or not at all. If writing fails, the freeze is recorded only in the log. */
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

/** Deletes the process's own marker, but not that of another process that is still frozen. */
export function clearFreezeMarker(file: string, pid: number): void {
  if (readFreezeMarker(file)?.pid === pid) removeQuietly(file)
}

function removeQuietly(file: string) {
  try {
    rmSync(file, { force: true })
  } catch {
    // The next start finds the marker and sees that its process is gone.
  }
}
