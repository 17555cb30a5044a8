import { rmSync } from 'node:fs'
import path from 'node:path'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { readJsonRecordSync, updateJsonRecordSync, type JsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { replaceOwnFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { PRIVATE_FOLDER_NAME, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { PlainError } from '../../../base/plain-error.ts'
import { permissionsFileIn } from '../../../permissions/settings.ts'
import { readStamp } from '../../../draft-files/utc-stamp.ts'
import type { Project } from '../../../projects/projects/project.ts'
import { readProjectsNow } from '../../../projects/projects/read-projects.ts'
import { carryPermissions, chatPermissionsIn } from '../../chat-leftovers/chat-settings.ts'
import { entryExists, readDirs } from '../../entries.ts'
import type { UpgradeFacts } from '../../facts.ts'
import { removeEmptyFolder, renameRetrying } from '../../move-entries.ts'
import type { ChatDbSession } from '../../old-chat-store/read.ts'
import {
  CHAT_DB_FILE_NAME,
  DB_FILE_SUFFIXES,
  LEGACY_DB_FILE_NAME,
  LEGACY_PROJECT_ID,
  LEGACY_TASK_DB_FILE_NAME,
  SETTINGS_FILE_NAME,
  TASK_PROJECT_KEY,
  TASKS_DIR_NAME,
} from '../../old-names.ts'
import { pause } from '../../pause.ts'
import { emptyReport, whyLeft, type UpgradeReport } from '../../report.ts'
import { legacyProjectsDir, setAsideProjectsDir } from '../projects-of-1x.ts'
import type { Mover } from '../moving.ts'
import { emptyTasksDir, freePlace, legacyTaskRecordsDir } from '../set-aside.ts'
import { writeChatRows } from './chat-rows.ts'
import { chatGrantsOf } from './grants.ts'
import { projectForLegacy, readLegacyProjects, type LegacyProject } from './legacy-projects.ts'
import { readTaskConversation, type TaskConversation } from './read-task.ts'
import { sentFilesIn } from './sent-files.ts'
import { setStoreAside, storeHolds } from './stores.ts'

/** What happened to the tasks and projects of version 1. */
export type LegacyTasks = UpgradeReport & {
  adoptedCount: number
  /** The folders of tasks that are read again only after their databases have changed. */
  damaged: string[]
  /** Tasks without any messages. They are set aside. */
  emptyCount: number
  projectCount: number
}

// A chat is first prepared in its task's folder. That folder is then moved to the chats, under a name that no reader mistakes for a chat's.
const STAGING_PREFIX = '.adopting-'
const STAGED_CHAT_DB_FILE_NAME = 'chat.db.staged'
const STAGED_CHAT_SETTINGS_FILE_NAME = 'settings.json.staged'

/** Returns the chat's name for a folder among the chats, whether or not it is finished. */
const stagedChatName = (name: string) => (name.startsWith(STAGING_PREFIX) ? name.slice(STAGING_PREFIX.length) : name)

type Adopting = Pick<UpgradeFacts, 'deviceId' | 'machineDir' | 'rootDir' | 'takesRights'> & {
  whyTasksWait?: string | undefined
  /** Called with the number of tasks checked, and the total number of chats that there will be. */
  onProgress?: (done: number, all: number) => void
}

/** Converts every task of version 1 to a chat, or those with names in `only`, and every project of version 1 to a current one. */
export async function migrateLegacyTasks(facts: Adopting, mover: Mover, only?: ReadonlySet<string>): Promise<LegacyTasks> {
  const { rootDir } = facts
  const result: LegacyTasks = { ...emptyReport(), adoptedCount: 0, damaged: [], emptyCount: 0, projectCount: 0 }
  const leave = (where: string, error: unknown) => void result.left.push({ where, reason: whyLeft(error) })
  const { chatsDir } = workspaceLayout(rootDir)
  // Finish the chats that an earlier launch had started.
  for (const name of readDirs(chatsDir).filter((each) => each.startsWith(STAGING_PREFIX))) {
    try {
      finishStagedChat(path.join(chatsDir, name), rootDir, mover)
      result.adoptedCount++
    } catch (error) {
      leave(path.join(chatsDir, name), error)
    }
  }

  const join = createJoin(facts, result)
  for (const legacy of join.legacy.filter(({ source }) => path.dirname(source) === legacyProjectsDir(rootDir))) {
    try {
      grantFolders(legacy, join.projectFor(legacy), facts)
      if (legacy.unread) throw legacy.unread
      mover.move(legacy.source, freePlace(setAsideProjectsDir(rootDir), path.basename(legacy.source)))
    } catch (error) {
      leave(legacy.source, error)
    }
  }
  removeEmptyFolder(legacyProjectsDir(rootDir))

  const tasks = readDirs(path.join(rootDir, TASKS_DIR_NAME)).filter((name) => only?.has(name) ?? true)
  const all = tasks.length + readDirs(chatsDir).length
  const waiting: string[] = []
  for (const [index, name] of tasks.entries()) {
    await pause()
    facts.onProgress?.(index, all)
    const folder = path.join(rootDir, TASKS_DIR_NAME, name)
    try {
      if (!isLegacyTask(folder)) continue
      if (facts.whyTasksWait !== undefined) throw new PlainError(facts.whyTasksWait)
      const store = path.join(folder, PRIVATE_FOLDER_NAME, LEGACY_TASK_DB_FILE_NAME)
      const conversation = await readTaskConversation(store, mover)
      const older = conversation?.messages.length ? 'nothing' : olderStoreHolds(folder)
      if (older === 'sessions') throw new Error('its database could not take its name yet')
      if (!conversation || older === 'unknown') {
        result.damaged.push(folder)
        throw new PlainError('Its conversation can’t be read, because its database is damaged.')
      }
      if (conversation.isOfChat) continue
      if (!conversation.session || !conversation.messages.length) {
        const aside = freePlace(emptyTasksDir(rootDir), name)
        mover.move(folder, aside)
        result.done.push(`set aside ${folder}, in which nothing was said, in ${aside}`)
        result.emptyCount++
      } else {
        const staged = path.join(chatsDir, STAGING_PREFIX + name)
        const taken = [path.join(chatsDir, name), staged].find(entryExists)
        if (taken !== undefined) throw new Error(`${taken} is already there`)
        stageChat(folder, { messages: conversation.messages, session: conversation.session }, join.projectOf)
        mover.move(folder, staged)
        finishStagedChat(staged, rootDir, mover)
        result.adoptedCount++
      }
    } catch (error) {
      leave(folder, error)
      waiting.push(name)
    }
  }
  // Grants count only in the first launch, so they can't wait with their tasks.
  if (facts.takesRights) {
    const permissions = waiting.map((name) => ({
      name,
      permissions: chatPermissionsIn({ grants: grantsIn(path.join(rootDir, TASKS_DIR_NAME, name)) }, true),
    }))
    await carryPermissions(permissions, facts.machineDir)
  }
  return result
}

function grantsIn(task: string) {
  const settings = settingsIn(task)
  if (settings.kind !== 'read') return []
  return chatGrantsOf(settings.record.folders, readStamp(settings.record.createdAt) ?? new Date())
}

/**
 * Returns what a task's database contains if it still has its oldest name, for example because the disk failed before it could be renamed.
 */
function olderStoreHolds(folder: string) {
  const store = path.join(folder, PRIVATE_FOLDER_NAME, LEGACY_DB_FILE_NAME)
  return entryExists(store) ? storeHolds(store) : 'nothing'
}

const settingsIn = (folder: string) => readJsonRecordSync(path.join(folder, PRIVATE_FOLDER_NAME, SETTINGS_FILE_NAME))

/**
 * Whether a folder is a task that the person had with version 1, and neither a project nor the record of a task that a chat ran. Without
 * readable settings, its database tells.
 */
function isLegacyTask(folder: string): boolean {
  if (!ChatIdSchema.safeParse(path.basename(folder)).success) return false
  const settings = settingsIn(folder)
  if (settings.kind === 'read') {
    const { chatSessionId, id, parentTaskId } = settings.record
    return !parentTaskId && !chatSessionId && !(typeof id === 'string' && LEGACY_PROJECT_ID.test(id))
  }
  const own = path.join(folder, PRIVATE_FOLDER_NAME)
  const hasStore = [LEGACY_TASK_DB_FILE_NAME, LEGACY_DB_FILE_NAME].some((name) => entryExists(path.join(own, name)))
  if (!hasStore && settings.kind === 'unreadable') throw new PlainError('Its settings can’t be read, so nobody knows what it is.')
  return hasStore
}

/** Writes the chat's database and settings beside the task's own. Both are complete before the folder is moved. */
function stageChat(folder: string, { messages, session }: Required<Pick<TaskConversation, 'messages' | 'session'>>, projectOf: ProjectOf) {
  const own = path.join(folder, PRIVATE_FOLDER_NAME)
  const read = settingsIn(folder)
  const settings = read.kind === 'read' ? read.record : {}
  const createdAt = readStamp(settings.createdAt) ?? session.createdAt
  const updatedAt = readStamp(settings.lastActivityAt) ?? session.updatedAt
  const project = projectOf(settings[TASK_PROJECT_KEY] ?? session.project)
  const store = path.join(own, STAGED_CHAT_DB_FILE_NAME)
  for (const suffix of DB_FILE_SUFFIXES) rmSync(store + suffix, { force: true })
  const sentFile = sentFilesIn(folder)
  const { archivedAt, id, starredAt, title, unreadAt, unreadByUser } = session
  const chat: ChatDbSession = {
    createdAt,
    id,
    title,
    updatedAt,
    // The person knows the chat by this title, so later replies must not change it.
    titleSettledAt: session.titleSettledAt ?? updatedAt,
    ...(archivedAt && { archivedAt }),
    ...(starredAt && { starredAt }),
    ...(unreadAt && { unreadAt, unreadByUser }),
    ...(project !== undefined && { project }),
  }
  writeChatRows(
    store,
    chat,
    messages.map((message) => ({ ...message, files: message.files.map(sentFile) })),
  )
  const { modelURI, state } = settings
  const carried = {
    ...(modelURI !== undefined && { modelURI }),
    lastActivityAt: updatedAt.toISOString(),
    grants: chatGrantsOf(settings.folders, createdAt),
    appGrants: [],
    denials: [],
    ...(state !== undefined && { state }),
  }
  replaceOwnFileSync(path.join(own, STAGED_CHAT_SETTINGS_FILE_NAME), `${JSON.stringify(carried, null, 2)}\n`)
}

/**
 * Gives a prepared chat its own files and its final name. Continues where an earlier launch was interrupted, and never overwrites anything.
 */
function finishStagedChat(staging: string, rootDir: string, mover: Mover): void {
  const chat = stagedChatName(path.basename(staging))
  const own = path.join(staging, PRIVATE_FOLDER_NAME)
  const kept = legacyTaskRecordsDir(rootDir, chat)
  const store = path.join(own, STAGED_CHAT_DB_FILE_NAME)
  if (entryExists(store)) {
    for (const name of [LEGACY_TASK_DB_FILE_NAME, CHAT_DB_FILE_NAME]) {
      const old = path.join(own, name)
      if (DB_FILE_SUFFIXES.some((suffix) => entryExists(old + suffix))) setStoreAside(old, kept, mover)
    }
    mover.move(store, path.join(own, CHAT_DB_FILE_NAME))
  }
  const settings = path.join(own, STAGED_CHAT_SETTINGS_FILE_NAME)
  if (entryExists(settings)) {
    const old = path.join(own, SETTINGS_FILE_NAME)
    if (entryExists(old)) mover.move(old, freePlace(kept, SETTINGS_FILE_NAME))
    mover.move(settings, old)
  }
  const place = path.join(path.dirname(staging), chat)
  if (place === staging) return
  if (entryExists(place)) throw new Error(`${place} is already there`)
  renameRetrying(staging, place)
}

type ProjectOf = (legacyId: unknown) => string | undefined

/** Returns a function that finds the current project for one of version 1. Projects are read only when it is first used. */
function createJoin({ deviceId, rootDir }: Adopting, result: LegacyTasks) {
  const device = deviceId as DeviceId
  const legacy = readLegacyProjects(rootDir)
  const legacyIds = new Set(legacy.map(({ id }) => id))
  let projects: Project[] | undefined
  const projectFor = (of: LegacyProject): string => {
    projects ??= readProjectsNow(rootDir, device)
    const { id, isNew } = projectForLegacy({ device, legacy: of, legacyIds, projects, rootDir })
    if (isNew) result.projectCount++
    return id
  }
  const projectOf: ProjectOf = (id) => {
    const of = legacy.find((each) => each.id === id)
    return of && projectFor(of)
  }
  return { legacy, projectFor, projectOf }
}

/** Opens the folders that a project's tasks could use to the project's chats, on this computer. */
function grantFolders({ folders }: LegacyProject, project: string, { machineDir, takesRights }: Adopting) {
  if (!takesRights || !folders.length) return
  updateJsonRecordSync(permissionsFileIn(machineDir), ({ projects }) => {
    const all = recordIn(projects)
    const held = recordIn(all[project])
    const granted: unknown[] = Array.isArray(held.folders) ? held.folders : []
    const added = folders
      .filter((folder) => !granted.some((each) => recordIn(each).path === folder.path))
      .map(({ attachedAt, path: place }) => ({ path: place, addedAt: attachedAt.toISOString() }))
    return added.length ? { projects: { ...all, [project]: { ...held, folders: [...granted, ...added] } } } : undefined
  })
}

const recordIn = (value: unknown): JsonRecord => (isRecord(value) ? value : {})
