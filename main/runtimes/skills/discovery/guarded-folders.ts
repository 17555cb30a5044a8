import { readdir } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { readJsonRecord, updateJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { logger } from '../../../base/logger.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { GUARDED_IN_HOME } from '../../../files/folders/read-folder.ts'
import { realPathByLinks } from './real-path-by-links.ts'

// macOS asks the person as an app first looks into some places. Other programs' skills folders are often links into one, and a chat
// that begins is no reason to raise that question: such a folder is read once the person has said so.

/** A folder of skills that waits for the person. */
export type SkippedFolder = { folder: string }

export type Guard = {
  home: string
  platform: NodeJS.Platform
  /** Where the app reads already. */
  open: readonly string[]
}

const recordFile = () => path.join(getWorkspaceConfig().workspaceMachineDir, WORKSPACE_MACHINE_ENTRIES.skillFolders)

/** The guarded folders that the person had read on this computer. */
export async function loadedFolders(): Promise<Set<string>> {
  const read = await readJsonRecord(recordFile())
  return new Set(read.kind === 'read' ? pathsIn(read.record) : [])
}

const pathsIn = ({ loaded }: Record<string, unknown>) =>
  Array.isArray(loaded) ? loaded.filter((folder): folder is string => typeof folder === 'string') : []

export async function setSkillFolderLoaded(folder: string, loaded: boolean): Promise<void> {
  await updateJsonRecord(recordFile(), (record) => {
    const folders = new Set(pathsIn(record))
    if (folders.has(folder) === loaded) return undefined
    if (loaded) folders.add(folder)
    else folders.delete(folder)
    return { loaded: Array.from(folders).toSorted((one, other) => (one < other ? -1 : 1)) }
  })
}

/**
 * Has such a folder read from now on. macOS asks as it is first looked into, and the person takes their time: only once they have
 * answered are there skills to list. It asks no second time, and refuses by itself from then on.
 */
export async function loadSkillFolder(folder: string, list: (folder: string) => Promise<unknown> = readdir): Promise<'loaded' | 'refused'> {
  try {
    await list(folder)
  } catch (error) {
    if (isRefusal(error)) return 'refused'
    throw error
  }
  await setSkillFolderLoaded(folder, true)
  return 'loaded'
}

const isRefusal = (error: unknown) => ['EACCES', 'EPERM'].includes(codeOf(error) ?? '')

/** What this computer's system asks about. `workspaceDir` is read anyway. */
export async function guardOfThisComputer(workspaceDir: string): Promise<Guard> {
  const { platform } = process
  return { home: os.homedir(), platform, open: platform === 'darwin' ? [workspaceDir, ...(await loadedFolders())] : [] }
}

/** The folder to ask the person about, where a source or a linked skill lies in a place that may not be looked into yet. */
export async function skillFolderToSkip(
  folder: string,
  { home, open, platform }: Guard,
  kind: 'skill' | 'source' = 'source',
): Promise<SkippedFolder | undefined> {
  if (platform !== 'darwin') return undefined
  const real = await realPathByLinks(folder)
  const isGuarded = /^\/Volumes\/[^/]/.test(real) || GUARDED_IN_HOME.some((name) => isAtOrIn(path.join(home, name), real, platform))
  if (!isGuarded || open.some((read) => isAtOrIn(read, real, platform))) return undefined
  // Skills that are linked one by one mostly lie side by side: that is one question.
  return { folder: kind === 'skill' ? path.dirname(real) : real }
}

/** Where the system refuses a folder after all, the person is asked again instead of every pass failing. */
export async function forgetRefusedFolder(error: unknown, folder: string, { open, platform }: Guard): Promise<void> {
  if (platform !== 'darwin' || !isRefusal(error)) return
  const real = await realPathByLinks(folder)
  const refused = open.filter((read) => isAtOrIn(read, real, platform))
  await Promise.all(refused.map((each) => setSkillFolderLoaded(each, false))).catch((cause: unknown) =>
    logger.warn('Couldn’t note that macOS refused a folder of skills:', cause),
  )
}
