import path from 'node:path'
import { readLinesFrom } from '@tesselwick/workspace/lib/files/whole-lines.ts'
import { fileOf, journalLength, parseChange, placesOf } from '../../changes/journal.ts'

/** Most lines are about other files, and a command can write tens of thousands. */
const OF_GIT = /[\\/](?:\.git|HEAD|commondir)["\\/]|"missed":|"isFolder":true/

const IS_PUT = /^\{"(?:made|moved)":/
/** Installed packages can have thousands of links. These are left to the search. */
const IS_NO_LINK = /"is(?:File|Folder)":true|[\\/]node_modules[\\/]\./

type Told = {
  /** The repositories in which programs have written what git could obey. */
  tops: string[]
  /** Those that they have made. */
  made: string[]
  /** Where they have put something that can be a link. */
  links: string[]
  /** Something couldn't be followed, or a whole folder was moved, in which there can be anything. */
  isMissed: boolean
  end: number
}

/** What a journal tells of repositories since byte `from`. This is only to find them sooner: a program can hide a change. */
export async function repositoriesToldIn(journal: string, from: number): Promise<Told> {
  // What was noted goes when its turn has been saved. Programs that still run then begin anew.
  const start = journalLength(journal) < from ? 0 : from
  const { end, lines } = await readLinesFrom(fileOf(journal), start).catch(() => ({ end: start, lines: [] }))
  const read = lines.filter((line) => OF_GIT.test(line)).map(parseChange)
  const changes = read.filter((change) => change !== undefined)
  const links = lines.flatMap((line) => (IS_PUT.test(line) && !IS_NO_LINK.test(line) ? (parseChange(line) ?? []) : []))
  const isTop = (place: string) => path.basename(place) === '.git'
  return {
    end,
    tops: [...new Set(changes.flatMap(placesOf).flatMap(topsOf))],
    made: changes.flatMap((change) => ('made' in change && isTop(change.made) ? path.dirname(change.made) : [])),
    links: links.flatMap((change) => placesOf(change).slice(-1)),
    isMissed: changes.length < read.length || changes.some((change) => 'missed' in change || ('moved' in change && change.isFolder)),
  }
}

/** The top of the repository to which a file belongs, or which it would complete, by its path alone. Without `.git`, it can be any folder around. */
export function topsOf(place: string): string[] {
  const [, around] = /^(.+?)[\\/]\.git(?:[\\/]|$)/.exec(place) ?? []
  if (around !== undefined) return [around]
  return Array.from(place.matchAll(OF_BARE), ({ index }) => place.slice(0, index))
}
const OF_BARE = /[\\/](?:HEAD|commondir|config|config\.worktree|objects|refs|hooks)(?=[\\/]|$)/g
