import { lstatSync } from 'node:fs'
import path from 'node:path'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { readJsonRecordSync, updateJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { permissionsFileIn } from '../permissions/settings.ts'
import { readDraftFile, writeDraftFile, type DraftFile } from '../draft-files/draft-file.ts'
import { draftFilesIn } from '../draft-files/draft-folders.ts'

/** One file or folder that went from one place to another, as absolute paths. */
export type Move = {
  from: string
  to: string
  /** The old place holds nothing of it any more, even where a folder still stands there. */
  isWhole?: boolean
}
/** Answers where an absolute path is now. */
type Where = (place: string) => string

type Rewriting = {
  machineDir: string
  /** In the order in which they were made. */
  moves: readonly Move[]
  rootDir: string
  /** Rewrites what windows keep of the workspace, and answers lines for the log. */
  rewriteKeptState: (where: Where) => string[]
}

/**
 * Puts the paths that the app stored where their files and folders went: in this computer's permissions, in drafts, and in what
 * windows keep. Before any of these is open. Answers lines for the log, and never throws for one file.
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

/** Where a path is now, and whether something is there. What still lies at its old place is left there, whatever the moves say. */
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

/** Where the moves that hold a path took it. Each place once: killed launches note their moves again. */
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
    // Not to be looked at: as far as anybody can tell, it is where it was.
    return true
  }
}

type Fields = Record<string, unknown>

/** The folders that the person opened to the agent, or closed to it. A file that can't be read stays as it is. */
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
        // Earlier builds called projects that.
        topics: eachOf(topics, ofProject),
      }
      return count ? changed : undefined
    })
    if (count) lines.push(`wrote ${count} path(s) where they went in ${file}`)
  } catch (error) {
    lines.push(`left ${file} as it is (${String(error)})`)
  }
}

/** The files and folders that a draft carries. It keeps its place in its chat's list. */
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
