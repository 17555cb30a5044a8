import { lstat } from 'node:fs/promises'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import type { Change } from '../../../shell/changes/journal.ts'
import { filesBelow } from './files-below.ts'
import { isTheWork } from './the-work.ts'

export type Touched = ReadonlyMap<string, 'created' | 'changed' | 'deleted'>

/** Whether a file was there before the call, and whether it is now. */
type Presence = { was: boolean; is: boolean }

/** Returns what became of single files by a call's changes, but not of those that programs need for themselves. */
export async function filesTouchedBy(changes: readonly Change[]): Promise<Touched> {
  const files = new Map<string, Presence>()
  const arrived = new Map<string, string>()
  const see = (file: string, was: boolean, is: boolean) => void files.set(file, { was: files.get(file)?.was ?? was, is })
  for (const change of changes) {
    if ('made' in change) see(change.made, false, true)
    else if ('changed' in change) see(change.changed, true, true)
    else if ('removed' in change && !change.isFolder) see(change.removed, true, false)
    else if ('moved' in change && !change.isFolder) {
      see(change.moved, true, false)
      see(change.to, false, true)
    } else if ('moved' in change) {
      const { moved: from, to } = change
      for (const [file, { is }] of Array.from(files)) {
        if (!is || !isBelow(from, file)) continue
        see(file, true, false)
        see(to + file.slice(from.length), false, true)
      }
      arrived.set(to, arrived.get(from) ?? from)
      arrived.delete(from)
    }
  }
  for (const [to, from] of arrived)
    for (const file of await filesBelow(to)) {
      see(file, false, true)
      see(from + file.slice(to.length), true, false)
    }
  const work = Array.from(files).filter(([file, { is, was }]) => (is || was) && isTheWork(file))
  // What was made may be a folder, and what was noted may have failed.
  const found = await fewAtOnce(work, LOOKED_AT_ONCE, async ([file, { is, was }]) => {
    const isThere = is && ((await lstat(file).catch(() => undefined))?.isFile() ?? false)
    return isThere ? [[file, was ? 'changed' : 'created'] as const] : was ? [[file, 'deleted'] as const] : []
  })
  return new Map(found.flat())
}
const LOOKED_AT_ONCE = 50
