import { closeSync, fstatSync, openSync, readSync } from 'node:fs'
import { getMainLogFilePath } from '../logging/start-logging.ts'

/** A file's end as text, from its first whole line on. */
export function readEnd(file: string, bytes: number): { text: string; totalBytes: number; truncated: boolean } {
  const handle = openSync(file, 'r')
  try {
    const totalBytes = fstatSync(handle).size
    const from = Math.max(0, totalBytes - bytes)
    const end = Buffer.alloc(totalBytes - from)
    const read = end.subarray(0, readSync(handle, end, 0, end.length, from))
    return { text: read.toString('utf8', from > 0 ? read.indexOf('\n') + 1 : 0), totalBytes, truncated: from > 0 }
  } finally {
    closeSync(handle)
  }
}

/** The whole lines in the last bytes of the app's log, the oldest first; none where it can't be read. */
export function readLogLines(bytes: number, file = getMainLogFilePath()): string[] {
  try {
    return file === undefined ? [] : readEnd(file, bytes).text.split('\n').filter(Boolean)
  } catch {
    // A report goes without them.
    return []
  }
}
