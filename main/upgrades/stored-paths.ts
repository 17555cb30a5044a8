import { lstatSync } from 'node:fs'
import path from 'node:path'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { readJsonRecordSync, updateJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { permissionsFileIn } from '../permissions/settings.ts'
import { readDraftFile, writeDraftFile, type DraftFile } from '../draft-files/draft-file.ts'
import { draftFilesIn } from '../draft-files/draft-folders.ts'

/** A file or folder that was moved, with absolute paths. */
export type Move = {
  from: string
  to: string
  /** Whether nothing of it is left at the old place, even if a folder still exists there. */
  isWhole?: boolean
}
/** Returns the current place of an absolute path. */
type Where = (place: string) => string

type Rewriting = {
  machineDir: string
  /** In the order in which they were made. */
  moves: readonly Move[]
  rootDir: string
  /** Updates the state that windows keep about the workspace. Returns lines for the log. */
  rewriteKeptState: (where: Where) => string[]
}

/**
 * Updates the stored paths that are read before anything can follow a move: in this computer's permissions, in drafts and in the windows'
 * state. Must run before any of these is open. Everything else follows by `noteMovedBefore`. Returns lines for the log, and never throws
 * because of one file.
 */
export function rewriteStoredPaths({ machineDir, moves, rewriteKeptState, rootDir }: Rewriting): string[] {
  const where: Where = (place) => follow(place, moves, moves.length).place
  const lines: string[] = []
  rewritePermissions(lines, machineDir, where)
  for (const { file } of draftFilesIn(rootDir)) {
    const draft = readDraftFile(file)
    if (draft) rewriteDraftContext(lines, { draft, file }, where)
  }
  return [...lines, ...rewriteKeptState(where)]
}

/**
 * Returns a path's current place, and whether something exists there. If something is still at the old place, the path isn't changed,
 * whatever the moves say.
 */
export function follow(place: string, moves: readonly Move[], budget: number): { place: string; isFound: boolean } {
  if (isThere(place) && !moves.some(({ from, isWhole }) => isWhole && from === place)) return { place, isFound: true }
  if (budget === 0) return { place, isFound: false }
  let first: { place: string; isFound: boolean } | undefined
  for (const next of placesAfter(place, moves)) {
    const end = follow(next, moves, budget - 1)
    if (end.isFound) return end
    first ??= end
  }
  return first ?? { place, isFound: false }
}

/** Returns where the moves took a path, without repeats, because interrupted launches record their moves again. */
const placesAfter = (place: string, moves: readonly Move[]): Set<string> =>
  new Set(
    moves.flatMap(({ from, to }) => {
      const below = hostPathWithin(from, place)
      return below === null ? [] : [path.join(to, below)]
    }),
  )

function isThere(place: string) {
  try {
    return lstatSync(place, { throwIfNoEntry: false }) !== undefined
  } catch {
    // The path can't be checked, so assume that nothing has changed.
    return true
  }
}

type Fields = Record<string, unknown>

/** Updates the folders that the person opened or closed to the agent. A file that can't be read isn't changed. */
function rewritePermissions(lines: string[], machineDir: string, where: Where): void {
  const file = permissionsFileIn(machineDir)
  if (readJsonRecordSync(file).kind !== 'read') return
  let count = 0
  const moved = (entry: unknown, field: 'path' | 'target') => {
    const stored = isRecord(entry) ? entry[field] : undefined
    if (!isRecord(entry) || typeof stored !== 'string') return entry
    const place = where(stored)
    if (place === stored) return entry
    count++
    return { ...entry, [field]: place }
  }
  const each = (list: unknown, change: (entry: unknown) => unknown) => (Array.isArray(list) ? list.map(change) : list)
  const eachOf = (fields: unknown, change: (entry: Fields) => Fields) =>
    isRecord(fields)
      ? Object.fromEntries(Object.entries(fields).map(([name, entry]) => [name, isRecord(entry) ? change(entry) : entry]))
      : fields
  const ofPath = (entry: unknown) => moved(entry, 'path')
  const ofChat = (chat: Fields): Fields => ({
    ...chat,
    ...('grants' in chat && { grants: each(chat.grants, ofPath) }),
    ...('denials' in chat && {
      denials: each(chat.denials, (denial) => (isRecord(denial) && denial.kind === 'folder' ? moved(denial, 'target') : denial)),
    }),
  })
  const ofProject = (project: Fields): Fields => ('folders' in project ? { ...project, folders: each(project.folders, ofPath) } : project)
  try {
    updateJsonRecordSync(file, ({ chats, folders, projects, topics }) => {
      count = 0
      const changed = {
        folders: each(folders, ofPath),
        chats: eachOf(chats, ofChat),
        projects: eachOf(projects, ofProject),
        // Earlier builds called projects topics.
        topics: eachOf(topics, ofProject),
      }
      return count ? changed : undefined
    })
    if (count) lines.push(`wrote ${count} path(s) where they went in ${file}`)
  } catch (error) {
    lines.push(`left ${file} as it is (${String(error)})`)
  }
}

/** Updates the files and folders attached to a draft. Doesn't change the draft's position in its chat's list. */
function rewriteDraftContext(lines: string[], { draft, file }: { draft: DraftFile; file: string }, where: Where): void {
  if (!draft.context) return
  let count = 0
  const context = draft.context.map((line) => {
    const bare = line.replace(/[/\\]+$/, '')
    if (!bare || !path.isAbsolute(bare)) return line
    const place = where(bare)
    if (place === bare) return line
    count++
    return place + line.slice(bare.length)
  })
  if (!count) return
  try {
    writeDraftFile(file, { ...draft, context })
    lines.push(`wrote ${count} path(s) where they went in ${file}`)
  } catch (error) {
    lines.push(`left ${file} as it is (${String(error)})`)
  }
}
