import { isDeepStrictEqual } from 'node:util'
import { setChatProject } from '@tesselwick/workspace/lib/chat-list/chat-changes.ts'
import { listChats, listedChats } from '@tesselwick/workspace/lib/chat-list/listed-chats.ts'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { recordChanges } from '@tesselwick/workspace/lib/chats/record-changes.ts'
import { updateJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import { z } from 'zod'
import { captureFor } from '../../base/capture-exception.ts'
import { liveRead, type Subscribe } from '../../base/live-read.ts'
import { notedHere } from '../../base/noted-here.ts'
import { publisher } from '../../base/publisher.ts'
import { everyProjectsFolderPaths } from '../../permissions/grants/project-folders.ts'
import { readPermissionSettings } from '../../permissions/settings.ts'
import { readProjectRecords, writeProjectRecords } from './project-records.ts'
import { QUIET_MS, readProjectsAndIds, type ProjectId } from './read-projects.ts'

// A project's folder can get another id: two computers may each have given it one, of which a sync service keeps the later. Its chats and
// drafts then follow. The folders granted to it don't, and nothing follows to an id that already has some: agents can write id files.

/** Moves the drafts of one project to another. */
type FileDrafts = (from: string, to: string) => void | Promise<void>

/** Keeps chats and drafts with their project if its id changes, until the returned function is called. */
export function followProjectIds(rootDir: string, fileDrafts: FileDrafts): () => void {
  const end = new AbortController()
  const { signal } = end
  const capture = captureFor('projects')
  /** Ids that a project had or may yet lose. Chats that are filed under them need attention. */
  let unsettled: ReadonlySet<string> = new Set()
  const settle = async (chats?: readonly ChatListRow[]) => {
    try {
      unsettled = await settleProjectIds(rootDir, fileDrafts, chats)
    } catch (error) {
      capture(error)
    }
  }
  const quiet: Subscribe = (told) => {
    const timer = setInterval(() => unsettled.size && told(), QUIET_MS).unref()
    return () => clearInterval(timer)
  }
  const followProjects = async () => {
    const changes: Subscribe[] = [(told) => publisher.subscribe('projects.changed', told), quiet]
    for await (const _ of liveRead({ changes, read: () => settle(), signal }));
  }
  const followChats = async () => {
    const keep = ({ kind, live }: { kind: string; live?: boolean }) => unsettled.size > 0 && kind === 'session' && !live
    for await (const changes of recordChanges({ signal, keep })) {
      const chats = Array.from((await listedChats(changes.map(({ id }) => id))).values())
      if (chats.some(({ project }) => project !== undefined && unsettled.has(project))) await settle(chats)
    }
  }
  followProjects().catch(capture)
  followChats().catch(capture)
  return () => end.abort()
}

/**
 * Writes the ids under which chats are filed, and moves chats and drafts from ids that their project no longer has. Looks only at these
 * chats, or at all. Returns the ids that may still need this later.
 */
export async function settleProjectIds(
  rootDir: string,
  fileDrafts: FileDrafts,
  some?: readonly ChatListRow[],
): Promise<ReadonlySet<string>> {
  const { ids, lacksIds } = await readProjectsAndIds(rootDir)
  const former = lacksIds ? [] : formerIds(ids, await noteIds(ids))
  const open = ids.filter(({ isKept }) => !isKept)
  const unsettled = new Set([...open.map(({ id }) => id), ...former.map(({ was }) => was)])
  if (!unsettled.size) return unsettled

  const chats = some ?? (await listChats())
  const filed = new Set(chats.flatMap(({ project = [] }) => project))
  if (open.some(({ id }) => filed.has(id))) await readProjectsAndIds(rootDir, filed)

  const granted = everyProjectsFolderPaths(readPermissionSettings().projects)
  const records = await readProjectRecords(rootDir)
  for (const { id, isOver, was } of former) {
    if (!isOver || granted.get(id)?.length) continue
    const record = records.get(was)
    // Counts for more than the empty record of a folder that was just found, and for less than any other.
    if (record) writeProjectRecords(rootDir, thisDevice(), [{ id, record, at: 1 }])
    await fileDrafts(was, id)
    // Other computers may have granted folders to this id. Only chats that the person files there themselves may use them.
    for (const chat of chats) if (chat.project === was) await setChatProject(chat.id, id, { byAgent: true })
  }
  return unsettled
}

type FormerId = {
  was: string
  /** The folder's present id. */
  id: string
  /** Whether no other folder can have the former id. */
  isOver: boolean
}

/**
 * The ids that folders had and that no folder has any more. An id from another computer may belong to a folder that is still arriving: the
 * project was renamed there, and a new one has its old name.
 */
function formerIds(ids: readonly ProjectId[], noted: Noted): FormerId[] {
  const present = new Set(ids.map(({ id }) => id))
  return ids.flatMap(({ folder, id, isKept, isQuiet }) => {
    const gone = Object.entries(noted[folder] ?? {}).filter(([was]) => isKept && !present.has(was))
    return gone.map(([was, isMadeUp]) => ({ was, id, isOver: isMadeUp || isQuiet }))
  })
}

/** By folder: every id that it has had on this computer, with whether it was made up here. */
const NotedSchema = z.record(z.string(), z.record(z.string(), z.boolean()))
type Noted = z.infer<typeof NotedSchema>

async function noteIds(ids: readonly ProjectId[]): Promise<Noted> {
  const all = await updateJsonRecord(notedHere('project-folders.json'), (record) => {
    const noted = NotedSchema.parse(record)
    const now = Object.fromEntries(
      ids.map(({ folder, id, isMadeUp }) => [folder, { ...noted[folder], [id]: noted[folder]?.[id] ?? isMadeUp }]),
    )
    return isDeepStrictEqual({ ...noted, ...now }, noted) ? undefined : now
  })
  return NotedSchema.parse(all)
}
