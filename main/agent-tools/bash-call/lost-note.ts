import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { fewQuoted } from '../../../src/shared/few-named.ts'
import type { Change } from '../../shell/changes/journal.ts'
import { WHY_NOT_KEPT } from '../../shell/changes/own-changes.ts'

/** Returns what the agent has to tell about files of which no copy could be kept: those that a command changed or removed, or was kept from emptying. */
export async function lostNote(changes: readonly Change[]): Promise<string | undefined> {
  const lost = await Promise.all(
    changes.map(async (change) => {
      const [file, original] =
        'removed' in change ? [change.removed, change.original] : 'changed' in change ? [change.changed, change.original] : []
      if (file === undefined || original?.lost === undefined) return []
      const now = await lstat(file).catch(() => undefined)
      // Programs often open a large file for writing, and then only read it.
      return now?.size === original.size && now.mtimeMs === original.written ? [] : [{ isGone: !now, file }]
    }),
  )
  const { changed = [], gone = [] } = Object.groupBy(lost.flat(), ({ isGone }) => (isGone ? 'gone' : 'changed'))
  const refused = Map.groupBy(
    changes.filter((change) => 'refused' in change),
    (change) => change.lost,
  )
  const forGood = (what: string, files: readonly { file: string }[]) =>
    files.length
      ? [
          `[${what} for good, since no copy could be kept: ${named(files.map(({ file }) => file))}. Tell the user that this can’t come back.]`,
        ]
      : []
  const kept = Array.from(refused, ([why, files]) => {
    const names = named(files.map((change) => change.refused))
    return `[Not overwritten: ${names}, since ${WHY_NOT_KEPT[why]}. Tell the user, and write to a new file, or rename the old one first.]`
  })
  return [...forGood('Deleted', gone), ...forGood('Changed', changed), ...kept].join('\n') || undefined
}

const named = (files: readonly string[]) => fewQuoted([...new Set(files.map((file) => path.basename(file)))])
