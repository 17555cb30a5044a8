import { readFileSync, rmSync } from 'node:fs'

const TAIL_LENGTH = 8000

/** The end of a log that was written while no app ran. It is gone afterwards, so that one launch alone tells of it. */
export function takeLog(file: string): string {
  const text = readFileSync(file, 'utf8').trim().slice(-TAIL_LENGTH)
  rmSync(file)
  return text
}
