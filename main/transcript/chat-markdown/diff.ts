import { clip } from './markdown-text.ts'
import { homeless } from './places.ts'

/** How many lines of a run an edit shows, and how much of each. */
export const EDIT_MAX_LINES = 12
const EDIT_MAX_LENGTH = 200

/** An edit as lines: those that both sides begin with, those that went, those that came, those that both end with. */
export function diff(before: string, after: string): string {
  const old = linesOf(before)
  const now = linesOf(after)
  const shorter = Math.min(old.length, now.length)
  let start = 0
  while (start < shorter && old[start] === now[start]) start++
  let end = 0
  while (end < shorter - start && old.at(-1 - end) === now.at(-1 - end)) end++
  return [
    ...run(' ', old.slice(0, start)),
    ...run('-', old.slice(start, old.length - end)),
    ...run('+', now.slice(start, now.length - end)),
    ...run(' ', old.slice(old.length - end)),
  ].join('\n')
}

const linesOf = (text: string) => text.trim().split(/\r\n?|\n/)

function run(sign: string, lines: readonly string[]): string[] {
  const shown = lines.slice(0, EDIT_MAX_LINES).map((line) => `${sign} ${clip(homeless(line), EDIT_MAX_LENGTH)}`)
  return lines.length > EDIT_MAX_LINES ? [...shown, `${sign} …`] : shown
}
