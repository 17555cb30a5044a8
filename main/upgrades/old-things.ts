import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { readJsonRecordSync, updateJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { identityFile } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { z } from 'zod'
import { entryExists, readEntries } from './entries.ts'
import {
  APPS_FOLDER_NAME,
  CHATS_FOLDER_NAME,
  MOVED_ENTRY_NAMES,
  TASKS_DIR_NAME,
  TOP_LEVEL_DRAFTS_FOLDER_NAME,
  TOPICS_FOLDER_NAME,
} from './old-names.ts'
import type { Left } from './report.ts'

// Earlier versions kept things where agents can write. What is there when this version first opens the workspace counts as theirs. Whatever
// turns up later is an agent's or the person's, whatever it looks like.

export type OldThings = {
  /** Whether this version hasn't opened the workspace before, on any computer. */
  isFirstLook: boolean
  /** Whether an earlier version left this, or something in it. */
  includes: (place: string) => boolean
}

/** A field of the workspace's own description, which agents can't write: paths in the workspace that are still to be brought over. */
const FIELD = 'oldThings'

export function oldThingsIn(rootDir: string): OldThings {
  const read = readJsonRecordSync(identityFile(rootDir))
  const isFirstLook = read.kind === 'missing' || (read.kind === 'read' && read.record[FIELD] === undefined)
  if (isFirstLook) return { isFirstLook, includes: () => true }
  const noted = notedIn(read.kind === 'read' ? read.record : {}).map((name) => path.join(rootDir, name))
  return { isFirstLook, includes: (place) => noted.some((old) => isAtOrIn(old, place) || isAtOrIn(place, old)) }
}

const notedIn = (record: Record<string, unknown>) => z.array(z.string()).catch([]).parse(record[FIELD])

const OPEN_FOLDERS = [
  APPS_FOLDER_NAME,
  CHATS_FOLDER_NAME,
  TOP_LEVEL_DRAFTS_FOLDER_NAME,
  TOPICS_FOLDER_NAME,
  TASKS_DIR_NAME,
  ...MOVED_ENTRY_NAMES,
]

/**
 * Notes what the upgrades left, so that later launches try only this again. Call it after all upgrades and before any agent runs. Unless
 * `wereAllTried` is set, that is everything in the folders of earlier versions.
 */
export function noteOldThings(rootDir: string, left: readonly Left[], wereAllTried: boolean): void {
  updateJsonRecordSync(identityFile(rootDir), (record) => {
    const untried = () => OPEN_FOLDERS.flatMap((folder) => readEntries(path.join(rootDir, folder)).map((name) => path.join(folder, name)))
    const reported = left.flatMap(({ where }) => (isAtOrIn(rootDir, where) ? path.relative(rootDir, where) : [])).filter(Boolean)
    const known = record[FIELD] === undefined ? [...reported, ...(wereAllTried ? [] : untried())] : notedIn(record)
    const still = [...new Set(known)].filter((name) => entryExists(path.join(rootDir, name)))
    return record[FIELD] !== undefined && still.length === known.length ? undefined : { [FIELD]: still }
  })
}
