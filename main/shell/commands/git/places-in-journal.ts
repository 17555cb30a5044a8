import path from 'node:path'
import { readLinesFrom } from '@tesselwick/workspace/lib/files/whole-lines.ts'
import { fileOf, placesOf, type Change } from '../../changes/journal.ts'

/** Most lines are about other files, and a command can write tens of thousands. */
const OF_GIT = /[\\/](?:\.git|HEAD|commondir)["\\/]|"missed":|"isFolder":true/

/**
 * The folders in which programs have written what git could obey. This is only to find them sooner: a program can hide a change. `isMissed`:
 * something couldn't be followed, or a whole folder was moved, in which there can be anything.
 */
export async function placesOfGitIn(journal: string, from: number): Promise<{ tops: string[]; isMissed: boolean; end: number }> {
  const { end, lines } = await readLinesFrom(fileOf(journal), from).catch(() => ({ end: from, lines: [] }))
  const changes = lines.flatMap((line) => (OF_GIT.test(line) ? (JSON.parse(line) as Change) : []))
  return {
    end,
    tops: [...new Set(changes.flatMap(placesOf).flatMap(topOf))],
    isMissed: changes.some((change) => 'missed' in change || ('moved' in change && change.isFolder)),
  }
}

/** The top of the repository to which a file belongs, by its path alone. */
export function topOf(place: string): string[] {
  const [, around] = /^(.+?)[\\/]\.git(?:[\\/]|$)/.exec(place) ?? []
  if (around !== undefined) return [around]
  return /[\\/](?:HEAD|commondir|config|config\.worktree|objects|refs|hooks)$/.test(place) ? [path.dirname(place)] : []
}
