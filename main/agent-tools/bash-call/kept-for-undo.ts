import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { fewQuoted } from '../../../src/shared/few-named.ts'
import type { Change } from '../../shell/changes/journal.ts'
import { hasRoomFor } from '../../shell/changes/own-changes.ts'
import { statsOf } from '../seen-files.ts'
import type { ParsedCommand } from './shell-parser.ts'
import type { Watch } from './touches/file-touches.ts'
import { placesOf } from './touches/named-paths.ts'
import { writtenTargets } from './written-targets.ts'

// What a command changes is kept while it runs. Where that isn't possible, the agent has to know: before, if the command names the file, or
// else with its result.

/** There is always room for smaller files. */
const LARGE_BYTES = 1024 * 1024

/** Returns why a command must not run: it overwrites a file by name, of which no copy could be kept. */
export async function refusalToOverwrite(command: ParsedCommand, watch: Watch): Promise<string | undefined> {
  const { replaced, written } = writtenTargets(command)
  const bases = [watch.work, ...watch.entered]
  for (const file of [...written, ...replaced].flatMap((word) => placesOf(word, { ...watch, bases }))) {
    const stats = watch.mayRead(file) ? await statsOf(file) : undefined
    if (stats?.isFile() && stats.size >= LARGE_BYTES && !(await hasRoomFor(stats.size)))
      return `Nothing ran: the command overwrites “${path.basename(file)}”, and what it holds now can't be kept for the user to get back, since the disk has too little room. Tell the user, and write to a new file, or rename the old one first.`
  }
  return undefined
}

/** Returns what the agent has to tell about files that a command changed or removed, and of which no copy could be kept. */
export async function lostNote(changes: readonly Change[]): Promise<string | undefined> {
  const lost = await Promise.all(
    changes.map(async (change) => {
      const [file, original] =
        'removed' in change ? [change.removed, change.original] : 'changed' in change ? [change.changed, change.original] : []
      if (file === undefined || original?.lost === undefined) return []
      const now = await lstat(file).catch(() => undefined)
      // Programs often open a large file for writing, and then only read it.
      return now?.size === original.size && now.mtimeMs === original.written ? [] : [{ isGone: !now, name: path.basename(file) }]
    }),
  )
  const { changed = [], gone = [] } = Object.groupBy(lost.flat(), ({ isGone }) => (isGone ? 'gone' : 'changed'))
  const told = (what: string, files: readonly { name: string }[]) =>
    files.length
      ? [
          `[${what} for good, since no copy could be kept: ${fewQuoted([...new Set(files.map(({ name }) => name))])}. Tell the user that this can’t come back.]`,
        ]
      : []
  return [...told('Deleted', gone), ...told('Changed', changed)].join('\n') || undefined
}
