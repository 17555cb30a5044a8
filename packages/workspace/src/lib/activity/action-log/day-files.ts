import { readdirSync } from 'node:fs'
import path from 'node:path'
import { codeOf } from '../../files/own-file.ts'

export type DayFile = {
  file: string
  /** When this day and the next one begin, by this computer's clock. */
  start: number
  end: number
}

const DAY_FILE = /^(\d{4})-(\d\d)-(\d\d)\.jsonl$/
const two = (part: number) => String(part).padStart(2, '0')

/** The local date of a moment, such as "2026-03-01". */
export function dayOf(time: number): string {
  const date = new Date(time)
  return `${String(date.getFullYear()).padStart(4, '0')}-${two(date.getMonth() + 1)}-${two(date.getDate())}`
}

export const dayFileOf = (dir: string, day: string): string => path.join(dir, `${day}.jsonl`)

/** All days in the folder, oldest first. */
export function dayFiles(dir: string): DayFile[] {
  return namesIn(dir).flatMap((name) => {
    const [, year, month, day] = DAY_FILE.exec(name)?.map(Number) ?? []
    if (day === undefined) return []
    const startOn = (date: number) => new Date(year, month - 1, date).getTime()
    return [{ file: path.join(dir, name), start: startOn(day), end: startOn(day + 1) }]
  })
}

/** Temporary files of rewrites that a crash interrupted. */
export const unfinishedFiles = (dir: string): string[] =>
  namesIn(dir)
    .filter((name) => name.endsWith(REWRITING))
    .map((name) => path.join(dir, name))

export const REWRITING = '.clearing'

function namesIn(dir: string): string[] {
  try {
    return readdirSync(dir).toSorted()
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return []
    throw error
  }
}
