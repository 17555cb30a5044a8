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

// macOS asks the person when an app first looks into certain folders. The skills folders of other programs are often links into one of
// these. The start of a chat must not trigger that question, so such a folder is read only after the person has agreed in the app.

/** A folder of skills that isn't read until the person agrees. */
export type SkippedFolder = { folder: string }

export type Guard = {
  home: string
  platform: NodeJS.Platform
  /** Folders that the app already reads. */
  open: readonly string[]
}

const recordFile = () => path.join(getWorkspaceConfig().workspaceMachineDir, WORKSPACE_MACHINE_ENTRIES.skillFolders)

/** The guarded folders that the person has agreed to on this computer. */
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
 * Reads a guarded folder from now on. macOS asks the person at the first look, so this waits for their answer. macOS never asks a second
 * time: after a refusal, it keeps refusing by itself.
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

/** What macOS guards on this computer. `workspaceDir` is always read. */
export async function guardOfThisComputer(workspaceDir: string): Promise<Guard> {
  const { platform } = process
  return { home: os.homedir(), platform, open: platform === 'darwin' ? [workspaceDir, ...(await loadedFolders())] : [] }
}

/** The folder that the person has to agree to first, if a source or a linked skill is in a guarded place. */
export async function skillFolderToSkip(
  folder: string,
  { home, open, platform }: Guard,
  kind: 'skill' | 'source' = 'source',
): Promise<SkippedFolder | undefined> {
  if (platform !== 'darwin') return undefined
  const real = await realPathByLinks(folder)
  const isGuarded = /^\/Volumes\/[^/]/.test(real) || GUARDED_IN_HOME.some((name) => isAtOrIn(path.join(home, name), real, platform))
  if (!isGuarded || open.some((read) => isAtOrIn(read, real, platform))) return undefined
  // Skills that are linked one by one usually lie side by side. Ask once for their common folder.
  return { folder: kind === 'skill' ? path.dirname(real) : real }
}

/** If the system refuses a folder after all, ask the person again instead of failing every time. */
export async function forgetRefusedFolder(error: unknown, folder: string, { open, platform }: Guard): Promise<void> {
  if (platform !== 'darwin' || !isRefusal(error)) return
  const real = await realPathByLinks(folder)
  const refused = open.filter((read) => isAtOrIn(read, real, platform))
  await Promise.all(refused.map((each) => setSkillFolderLoaded(each, false))).catch((cause: unknown) =>
    logger.warn('Couldn’t note that macOS refused a folder of skills:', cause),
  )
}
