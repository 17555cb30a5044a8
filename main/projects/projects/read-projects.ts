import { statSync, type Stats } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { untilDiskAnswers } from '@tesselwick/workspace/lib/files/answering-disks.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { replaceFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { PROJECT_FILE_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { hasWorkspaceConfig } from '@tesselwick/workspace/lib/workspace-config.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { notedMovesIn } from '../../base/files/moves/workspace-notes.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { foldersOpenedTo } from '../../permissions/grants/project-folders.ts'
import { UnreadablePermissionsError } from '../../permissions/settings.ts'
import { holdShared, sharedEntries } from '../../shell/file-system/shared-folder.ts'
import { toldText, toldTextNow } from '../../shell/file-system/told-text.ts'
import { parseProjectFile, type ProjectFile } from './agents-file.ts'
import { newProjectId } from './project-id.ts'
import { readProjectRecords, readProjectRecordsNow, projectRecord, writeProjectRecords } from './project-records.ts'
import { PROJECT_ID_FILE_NAME, PROJECTS_FOLDER_NAME, type Project, type ProjectRecord, type UnreadReason } from './project.ts'

export const projectsFolderIn = (rootDir: string): string => path.join(rootDir, PROJECTS_FOLDER_NAME)

/** What a single folder contains of a project. */
type ProjectFolder = {
  name: string
  created: Date
  /** Tells the folder from others on this computer, whatever its name. */
  identity: string
  /** Nothing has been added to it, removed or renamed for a while. */
  isQuiet: boolean
  /** The id from its id file. */
  id?: string
  file?: ProjectFile
  /** Something in the folder exists but can't be read now, so nothing may be concluded from what is missing. */
  unread?: UnreadReason
}

/** How long to wait for the id of a folder that may still be arriving from another computer. */
export const QUIET_MS = 10 * 60_000

type Read = { id: Outcome<string>; file: Outcome<ProjectFile>; stats: Stats }
type Outcome<Value> = { value?: Value; failed?: UnreadReason }

async function readProjectFolderAsync(folder: string): Promise<ProjectFolder | undefined> {
  const file = path.join(folder, PROJECT_FILE_NAME)
  const [stats, id, agents] = await Promise.all([
    stat(folder).catch(() => undefined),
    toldText(path.join(folder, PROJECT_ID_FILE_NAME)).then(known, missing),
    Promise.all([toldText(file), stat(file)]).then(([text, stats]) => known(fileOf(text, stats)), missing),
  ])
  return stats?.isDirectory() ? folderOf(folder, { file: agents, id, stats }) : undefined
}

/** Like `readProjectFolderAsync`, but synchronous. */
export function readProjectFolder(folder: string): ProjectFolder | undefined {
  const stats = statSync(folder, { throwIfNoEntry: false })
  if (!stats?.isDirectory()) return undefined
  const file = path.join(folder, PROJECT_FILE_NAME)
  const id = attempt(() => toldTextNow(path.join(folder, PROJECT_ID_FILE_NAME)))
  const agents = attempt(() => fileOf(toldTextNow(file), statSync(file)))
  return folderOf(folder, { file: agents, id, stats })
}

const fileOf = (text: string | undefined, { mtime }: Stats) => (text === undefined ? undefined : parseProjectFile(text, mtime))
const known = <Value>(value: Value | undefined): Outcome<Value> => (value === undefined ? {} : { value })
const missing = (error: unknown): { failed?: UnreadReason } => {
  const code = codeOf(error)
  return code === 'ENOENT' ? {} : { failed: code === 'EACCES' || code === 'EPERM' ? 'closed' : 'away' }
}

function attempt<Value>(read: () => Value | undefined): Outcome<Value> {
  try {
    return known(read())
  } catch (error) {
    return missing(error)
  }
}

function folderOf(folder: string, { file, id, stats }: Read): ProjectFolder {
  const named = id.value?.trim()
  const unread = file.failed ?? id.failed
  return {
    name: path.basename(folder),
    // Some disks don't store when a folder was created.
    created: stats.birthtimeMs > 0 ? stats.birthtime : stats.mtime,
    identity: `${stats.ino} ${stats.birthtimeMs}`,
    // Unlike the time of its last change, this one is always this computer's own.
    isQuiet: Date.now() - stats.ctimeMs >= QUIET_MS,
    ...(named && { id: named }),
    ...(file.value && { file: file.value }),
    ...(unread && { unread }),
  }
}

/** Hidden folders belong to other programs, and a link may lead anywhere. */
const isProjectFolder = (entry: { name: string; isDirectory(): boolean }) => entry.isDirectory() && !entry.name.startsWith('.')

/** All projects of a workspace: those in use first, oldest first, then the retired ones. */
export const readProjects = async (rootDir: string): Promise<Project[]> => (await readProjectsAndIds(rootDir)).projects

type ProjectsAndIds = {
  projects: Project[]
  ids: ProjectId[]
  /** Some folder can't be read now, so an id that is missing may be there. */
  lacksIds: boolean
}

/** The id of one folder. */
export type ProjectId = {
  id: string
  /** The folder's identity on this computer. */
  folder: string
  /** Whether the folder's id file has this id. Otherwise, another one may still arrive. */
  isKept: boolean
  /** The id was only made up for the folder now, so nothing else can have it. */
  isMadeUp: boolean
  /** The folder hasn't changed for a while, so whatever was arriving with it should be there. */
  isQuiet: boolean
}

/** Like `readProjects`, but also tells which folder has which id. Ids in `filed` are written without waiting for another one to arrive. */
export async function readProjectsAndIds(rootDir: string, filed?: ReadonlySet<string>): Promise<ProjectsAndIds> {
  const dir = projectsFolderIn(rootDir)
  await untilDiskAnswers(rootDir)
  const entries = sharedEntries(rootDir, dir)
  const folders = await Promise.all(entries.filter(isProjectFolder).map(({ name }) => readProjectFolderAsync(path.join(dir, name))))
  return settle(rootDir, folders, await readProjectRecords(rootDir), { filed })
}

/**
 * Like `readProjects`, but synchronous, for changes that nothing may interrupt. Before a workspace is open, `device` says for which device
 * to write new records.
 */
export function readProjectsNow(rootDir: string, device?: DeviceId): Project[] {
  const dir = projectsFolderIn(rootDir)
  const entries = sharedEntries(rootDir, dir)
  return settle(
    rootDir,
    entries.filter(isProjectFolder).map(({ name }) => readProjectFolder(path.join(dir, name))),
    readProjectRecordsNow(rootDir),
    { device },
  ).projects
}

/**
 * The open workspace's projects, each with the folders that its chats may use on this computer. If the permissions can't be read, nobody
 * knows these folders.
 */
export async function listProjects(): Promise<Project[]> {
  const projects = await readProjects(getWorkspaceConfig().rootDir)
  try {
    return projects.map((project) => {
      const paths = foldersOpenedTo(project)
      return paths.length ? { ...project, folders: paths.map((folder) => ({ path: folder })) } : project
    })
  } catch (error) {
    if (error instanceof UnreadablePermissionsError) return projects.map((project) => ({ ...project, hasUnknownFolders: true }))
    throw error
  }
}

const runningDevice = () => (hasWorkspaceConfig() ? (getWorkspaceConfig().deviceId as DeviceId) : undefined)

/** By a folder's identity: the id that it had when it was last read in this run. */
const idsBefore = new Map<string, string>()

/**
 * Decides which folder is which project. If two folders have the same id, the newer one is a copy and gets another. A new id is only written
 * once it is needed or the folder has been quiet for a while: a project that was renamed on another computer may arrive before its id file,
 * and next to its old folder. Whatever this writes counts as older than anything written by a person or another computer.
 */
function settle(
  rootDir: string,
  found: readonly (ProjectFolder | undefined)[],
  records: ReadonlyMap<string, ProjectRecord>,
  { device = runningDevice(), filed }: { device?: DeviceId; filed?: ReadonlySet<string> },
): ProjectsAndIds {
  const claimed = new Set<string>()
  const projects: Project[] = []
  const newRecords: { id: string; record: ProjectRecord; at: number }[] = []
  const newIds: NewId[] = []
  const ids: ProjectId[] = []
  const there = found.filter((folder) => folder !== undefined)
  const left = leftByRenames(rootDir, there)
  const all = there
    .filter((folder) => !left.has(folder))
    .toSorted((one, other) => one.created.getTime() - other.created.getTime() || one.name.localeCompare(other.name))

  // A folder without an id must not get one that a newer folder already has.
  const brought = new Set(all.flatMap(({ file, id }) => id ?? file?.id ?? []))

  for (const folder of all) {
    const named = folder.id ?? folder.file?.id
    if (folder.unread && named === undefined) {
      const id = idsBefore.get(folder.identity)
      const record = id === undefined ? undefined : records.get(id)
      if (id === undefined || !record || brought.has(id) || claimed.has(id)) continue
      claimed.add(id)
      projects.push({ ...projectOf(id, folder, record), unread: folder.unread })
      continue
    }
    const id =
      named !== undefined && !claimed.has(named) ? named : newProjectId(folder.name, (each) => claimed.has(each) || brought.has(each))
    claimed.add(id)
    const isKept = named === id || folder.isQuiet || filed?.has(id) === true
    const record = records.get(id)
    ids.push({ id, folder: folder.identity, isKept, isMadeUp: !isKept && !record, isQuiet: folder.isQuiet })
    idsBefore.set(folder.identity, id)
    if (folder.unread) {
      projects.push({ ...projectOf(id, folder, record), unread: folder.unread })
      continue
    }
    if (folder.id !== id && isKept) newIds.push({ name: folder.name, id, was: folder.id })
    const project = projectOf(id, folder, record)
    if (!record) {
      if (isKept) newRecords.push({ id, record: projectRecord(project), at: isDescribed(folder) ? 1 : 0 })
      if (!device) project.unsaved = true
    }
    projects.push(project)
  }
  if (device) save(rootDir, device, newRecords, newIds)
  for (const project of projects) {
    const leftAt = Array.from(left).flatMap(([{ name }, id]) => (id === project.id ? path.join(projectsFolderIn(rootDir), name) : []))
    if (leftAt.length) project.leftAt = leftAt
  }
  const order = (project: Project) => Number(project.retired ?? false)
  return {
    projects: projects.toSorted((one, other) => order(one) - order(other) || one.created.getTime() - other.created.getTime()),
    ids,
    lacksIds: all.some(({ id, unread }) => unread && id === undefined),
  }
}

/** What `leftByRenames` has found, by the folder's identity. */
const knownAsLeft = new Map<string, string>()

/**
 * Finds folders that aren't projects of their own: a project was renamed on one computer while something in it was changed on another, so a
 * sync service has made its former folder again. Returns the id of the project to which each belongs.
 */
function leftByRenames(rootDir: string, folders: readonly ProjectFolder[]): Map<ProjectFolder, string> {
  let moves: ReturnType<typeof notedMovesIn> | undefined
  return new Map(
    folders.flatMap((folder) => {
      const { file, id, identity, name, unread } = folder
      const owners = folders.filter((other) => other !== folder && other.id !== undefined && (id === undefined || other.id === id))
      if (unread || !owners.length || (id === undefined && !file)) return []
      const key = `${identity} ${name}`
      const known = owners.find((owner) => owner.id === knownAsLeft.get(key))
      const at = (of: string) => path.join(projectsFolderIn(rootDir), of)
      const [now] = known ? [] : (moves ??= notedMovesIn(rootDir)).placesAfter(at(name))
      const owner = known ?? owners.find((other) => at(other.name) === now)
      if (owner?.id === undefined) return []
      knownAsLeft.set(key, owner.id)
      return [[folder, owner.id] as const]
    }),
  )
}

/**
 * Whether an earlier version described the project in its file. Another computer may have removed that already, and this one may see the
 * folder before the new record. So data that was read counts for more than data that is missing.
 */
const isDescribed = ({ file = {} }: { file?: object }) =>
  Object.keys(file).some((key) => !['created', 'instructions', 'others'].includes(key))

function projectOf(id: string, { created, file, name }: ProjectFolder, record: ProjectRecord | undefined): Project {
  const { id: _, ...written } = file ?? { created: new Date(Math.floor(created.getTime() / 1000) * 1000) }
  if (!record) return { ...written, id, name }
  const { instructions, others } = written as Partial<ProjectFile>
  const moment = new Date(record.created)
  return {
    ...record,
    created: Number.isNaN(moment.getTime()) ? written.created : moment,
    id,
    name,
    ...(instructions && { instructions }),
    ...(others && { others }),
  }
}

/** `was` is what the folder's id file said when it was read. */
type NewId = { name: string; id: string; was: string | undefined }

function save(rootDir: string, device: DeviceId, records: Parameters<typeof writeProjectRecords>[2], ids: readonly NewId[]) {
  try {
    writeProjectRecords(rootDir, device, records)
  } catch {
    // The disk can't be written to now. The next reading tries again.
    return
  }
  const projects = projectsFolderIn(rootDir)
  for (const { id, name, was } of ids)
    attempt(() => {
      using folder = holdShared(rootDir, path.join(projects, name))
      // Another computer's id may have arrived since.
      if (readProjectFolder(path.join(projects, name))?.id !== was) return
      replaceFileSync(folder.at(PROJECT_ID_FILE_NAME), `${id}\n`)
    })
}
