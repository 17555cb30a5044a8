import { existsSync } from 'node:fs'
import { readdir, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { compareClaudeCodeVersions, runsClaudeCode } from '../session/claude-code-versions.ts'
import { claudeCodeRelease, type ClaudeCodeRelease } from './release.ts'

/** The folder with the app's own copies of Claude Code, one folder per version. All workspaces on this computer share them. */
export const installRoot = () => path.join(getWorkspaceConfig().userDataDir, 'claude-code')

/** Stores the copy's sign-in and conversations for this workspace. The person's own Claude Code uses another folder. */
export const accountDir = () => path.join(getWorkspaceConfig().workspaceMachineDir, 'claude-account')

/**
 * The program to run. After an update of the app, an older copy is used until the release that this build needs has been installed. Both
 * use the same sign-in.
 */
export async function installedCopy(root = installRoot(), release = claudeCodeRelease()): Promise<string | undefined> {
  if (!release) return undefined
  const current = fileOf(root, release)
  if (existsSync(current)) return current
  const newest = (await versionsIn(root)).filter(runsClaudeCode).toSorted(compareClaudeCodeVersions).at(-1)
  const older = newest && path.join(root, newest, release.binary)
  return older && existsSync(older) ? older : undefined
}

const fileOf = (root: string, { binary, version }: ClaudeCodeRelease) => path.join(root, version, binary)

/** Whether a copy is the release that this build needs. */
export function isCurrent(copy: string, root = installRoot(), release = claudeCodeRelease()): boolean {
  return release !== undefined && copy === fileOf(root, release)
}

/** Deletes copies that the needed release has replaced, and leftovers of interrupted downloads. */
export async function removeOlderCopies(root = installRoot(), release = claudeCodeRelease()): Promise<void> {
  const isThere = release && existsSync(fileOf(root, release))
  const older = isThere ? (await versionsIn(root)).filter((version) => compareClaudeCodeVersions(version, release.version) < 0) : []
  const places = [...older, ...(await cutShortIn(root))].map((name) => path.join(root, name))
  await Promise.all(places.map((place) => rm(place, { recursive: true, force: true })))
}

/** Newer leftovers stay, since another workspace's app may be downloading right now. */
const LONGEST_DOWNLOAD_MS = 24 * 60 * 60_000

async function cutShortIn(root: string): Promise<string[]> {
  const arriving = (await foldersIn(root)).filter(isArriving)
  const begun = await Promise.all(arriving.map((name) => stat(path.join(root, name)).catch(() => undefined)))
  return arriving.filter((_, index) => Date.now() - (begun[index]?.mtimeMs ?? Infinity) > LONGEST_DOWNLOAD_MS)
}

const versionsIn = async (root: string) => (await foldersIn(root)).filter((name) => !isArriving(name))
const isArriving = (name: string) => name.startsWith('.')

async function foldersIn(root: string): Promise<string[]> {
  const entries = await readdir(root, { withFileTypes: true }).catch(() => [])
  return entries.flatMap((entry) => (entry.isDirectory() ? [entry.name] : []))
}
