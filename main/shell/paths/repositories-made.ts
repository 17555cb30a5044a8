import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { readJsonRecordSync, updateJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { z } from 'zod'
import { captureFor } from '../../base/capture-exception.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import type { Layout } from '../contracts.ts'
import { folderIdAt, lookAt } from './look-at.ts'
import { readSmallFile } from './small-file.ts'

// A chat may remove the repositories that it has cloned or made itself. Which these are is noted where no agent can write.

/** `at` is the `.git` folder. Its `id` tells it from another one that the person puts there later. */
const MadeSchema = z.object({ at: z.string(), id: z.string() })
const RecordSchema = z.record(z.string(), z.array(MadeSchema).catch([]))
type Made = z.infer<typeof MadeSchema>

const recordFile = () => path.join(runtimeLayout(getWorkspaceConfig().runtimeDir).sandbox, 'made-repositories.json')
const nameOf = ({ chat }: Layout) => chat.hostRoot

function readMade(): z.infer<typeof RecordSchema> {
  const read = readJsonRecordSync(recordFile())
  return RecordSchema.safeParse(read.kind === 'read' ? read.record : {}).data ?? {}
}
const madeBy = (layout: Layout): readonly Made[] => readMade()[nameOf(layout)] ?? []

/** The `.git` folders that any chat has made. */
export const madeByChats = (): string[] =>
  Object.values(readMade()).flatMap((made) => made.flatMap(({ at, id }) => (folderIdAt(at) === id ? at : [])))

/** Notes that a chat has made the repositories at the top of these folders. */
export function noteMade(layout: Layout, tops: readonly string[]): void {
  const made = tops.flatMap((top): Made[] => {
    const at = path.join(top, '.git')
    const id = folderIdAt(at)
    return id === undefined ? [] : [{ at, id }]
  })
  const before = made.length > 0 ? madeBy(layout) : []
  const added = made.filter(({ id }) => !before.some((each) => each.id === id))
  if (added.length === 0) return
  try {
    const kept = before.filter(({ at, id }) => folderIdAt(at) === id)
    updateJsonRecordSync(recordFile(), (record) => ({ ...record, [nameOf(layout)]: [...kept, ...added] }))
  } catch (error) {
    // The chat can't remove them by itself, which is all that is lost.
    captureFor('made-repositories')(error)
  }
}

/** Whether a chat may remove a `.git` folder, or the file of a worktree or submodule that belongs to one. `held` is where it really is now. */
export function isMadeBy(layout: Layout, place: string, held: string): boolean {
  if (path.basename(place) !== '.git') return false
  const isFolder = lookAt(held)?.isDirectory() === true
  const folder = isFolder ? place : folderNamedIn(place, held)
  const made = madeBy(layout).find(({ at }) => at === folder)
  const id = isFolder ? folderIdAt(held) : made && folderIdAt(made.at)
  // The folder that a file names may already have been removed with the rest.
  return made !== undefined && (id === made.id || (!isFolder && id === undefined))
}

function folderNamedIn(place: string, held: string): string | undefined {
  try {
    const [, named = ''] = /^gitdir: (.+)/.exec(readSmallFile(held, MOST_BYTES).toString('utf8')) ?? []
    return /^(.+?[\\/]\.git)[\\/](?:modules|worktrees)[\\/]/.exec(path.resolve(path.dirname(place), named))?.[1]
  } catch {
    return undefined // It is a link, or gone.
  }
}
const MOST_BYTES = 4096

/** Whether a chat has made a repository in one of these folders. */
export const hasMadeIn = (layout: Layout, folders: readonly string[]): boolean =>
  madeBy(layout).some(({ at }) => folders.some((folder) => isAtOrIn(folder, at)))
