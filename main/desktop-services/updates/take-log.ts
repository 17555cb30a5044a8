import { readFileSync, rmSync } from 'node:fs'

const TAIL_LENGTH = 8000

/** Returns the end of a log that was written while no app was running, and deletes it, so that it is reported only once. */
export function takeLog(file: string): string {
  const text = readFileSync(file, 'utf8').trim().slice(-TAIL_LENGTH)
  rmSync(file)
  return text
}
