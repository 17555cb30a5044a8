import path from 'node:path'
import { isConflictCopyOf } from '@tesselwick/workspace/lib/files/conflict-copies.ts'
import { firstLacking } from '../../../src/shared/text-merge/lacking-lines.ts'
import { readText, type TextServices } from './text-files.ts'

/** Another version of a file, which a sync service has put beside it. */
export type SetAside = {
  path: string
  version: string
  /** The first line that only this version has. Absent if the two can't be compared as text. */
  words?: string
  /** All its lines are in the file too. */
  isMerged: boolean
}

/** Sync services put the date into the names, so these are the latest. */
const MOST_COPIES = 10

/**
 * The versions of a file that a sync service has set aside, and whether the file has their words by now. `others` are places elsewhere where
 * there may be one.
 */
export async function setAsideOf(given: string, services: TextServices, others: readonly string[] = []): Promise<SetAside[]> {
  const folder = path.dirname(given)
  const names = await services.disk.look('names', { folder })
  const copies = names.filter((name) => isConflictCopyOf(name, path.basename(given))).slice(-MOST_COPIES)
  const places = [...copies.map((name) => path.join(folder, name)), ...others]
  if (!places.length) return []
  const read = (at: string) => readText(at, services).catch(() => undefined)
  const now = await read(given)
  const found: SetAside[] = []
  for (const at of places) {
    const copy = await read(at)
    if (!copy && others.includes(at)) continue
    const isText = now?.saveable === true && copy?.saveable === true
    const words = isText ? firstLacking(now.content, copy.content) : undefined
    const isMerged = isText ? words === undefined : copy !== undefined && copy.version === now?.version
    found.push({ path: at, version: copy?.version ?? path.basename(at), isMerged, ...(words !== undefined && { words }) })
  }
  return found
}
