import { closeSync, fstatSync, openSync, readSync } from 'node:fs'
import { getMainLogFilePath } from '../logging/start-logging.ts'

/** The end of a file as text, starting with its first complete line. */
export function readEndOfFile(file: string, bytes: number): { text: string; totalBytes: number; truncated: boolean } {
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

/** The complete lines in the last bytes of the app's log, oldest first. Empty if the log can't be read. */
export function readLogLines(bytes: number, file = getMainLogFilePath()): string[] {
  try {
    return file === undefined ? [] : readEndOfFile(file, bytes).text.split('\n').filter(Boolean)
  } catch {
    return []
  }
}
