import path from 'node:path'
import { foldCase } from '@tesselwick/shared/folder-names.ts'
import { hostPathWithin, ignoresCase } from '@tesselwick/shared/host-path-within.ts'
import {
  CHAT_FOLDER_NAMES,
  dataHome,
  homeDataLayout,
  PRIVATE_FOLDER_NAME,
  WORKSPACE_DATA_ENTRIES,
} from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { canonicalizeThroughMissing, pathModuleFor } from '../permissions/places/host-paths.ts'

// Which files of this computer the app shows at all. The app's own data stays closed to everybody.

export type ViewRule = {
  refused: readonly string[]
  /** Open even inside a refused folder. */
  viewable: readonly string[]
  /** The chats' work folders. They need an exception because they are in a folder whose name is that of a workspace's records. */
  work: readonly string[]
  /** Folders that hold a temporary folder for each chat. Its agents know that one as `/tmp`. */
  temps?: readonly string[]
}

type Folders = {
  userDataDir: string
  workspaceDir?: string
  /** The chats' temporary folders, where agents put files to show to the person. */
  chatTempsDir?: string
  home?: string
}

/** The rule for this computer. Includes each folder both as written and with links followed. */
export function userDataViewRule({ chatTempsDir, userDataDir, workspaceDir, home = dataHome() }: Folders): ViewRule {
  const { dataDir, workDir } = homeDataLayout(home)
  const everyPlace = (folders: (string | undefined)[]) =>
    folders.flatMap((folder) => (folder === undefined ? [] : [...new Set([folder, canonicalizeThroughMissing(folder) ?? folder])]))
  return {
    refused: everyPlace([userDataDir, dataDir]),
    viewable: everyPlace([path.join(userDataDir, 'workspaces'), workspaceDir, workDir, chatTempsDir]),
    work: everyPlace([workDir]),
    temps: everyPlace([chatTempsDir]),
  }
}

/** Whether a path names a workspace's records, which only the app may read. */
function isRecordByName(hostPath: string, { work }: Pick<ViewRule, 'work'>, platform: NodeJS.Platform = process.platform): boolean {
  const below = work.map((folder) => hostPathWithin(folder, hostPath, platform)).find((rest) => rest !== null) ?? hostPath
  const isSame = (name: string) => (ignoresCase(platform) ? foldCase(name) : name) === PRIVATE_FOLDER_NAME
  const names = below.split(/[/\\]/).map((name) => (platform === 'win32' ? name.replace(/[. ]+$|:.*$/g, '') : name))
  return names.some((name, index) => isSame(name) && !isPersonsOwn(names.slice(index + 1)))
}

/** Attachments of chats and drafts lie among the records, but belong to the person. */
function isPersonsOwn([entry, , ...inside]: string[]): boolean {
  if (entry === WORKSPACE_DATA_ENTRIES.drafts) return inside.length > 0
  return entry === WORKSPACE_DATA_ENTRIES.chats && inside[0] === CHAT_FOLDER_NAMES.attachments && inside.length > 1
}

/** Judges a path by its name alone. The innermost folder of the rule around it decides. */
export function isRefusedByName(hostPath: string, rule: ViewRule, platform: NodeJS.Platform = process.platform): boolean {
  const resolved = pathModuleFor(platform).resolve(hostPath)
  if (isRecordByName(resolved, rule, platform)) return true
  const deepest = (folders: readonly string[]) =>
    Math.max(-1, ...folders.filter((folder) => hostPathWithin(folder, resolved, platform) !== null).map((folder) => folder.length))
  const refused = deepest(rule.refused)
  return refused >= 0 && refused >= deepest(rule.viewable)
}

/** Judges a path by its name and by where it really leads. Refuses a path that can't be followed. */
export function isRefusedFile(hostPath: string, rule: ViewRule): boolean {
  if (isRefusedByName(hostPath, rule)) return true
  const real = canonicalizeThroughMissing(hostPath)
  return real === null || isRefusedByName(real, rule)
}

/**
 * The path on this computer that an address names, given the decoded path of the address. Undefined for relative paths, steps up, network
 * shares and a workspace's records.
 */
export function hostPathOfUrlPath(urlPath: string, rule: Pick<ViewRule, 'work'>, platform: NodeJS.Platform = process.platform) {
  const isWindowsPath = /^\/[a-z]:\//i.test(urlPath)
  const given = isWindowsPath ? urlPath.slice(1) : urlPath
  const isBackslashSeparator = platform === 'win32' || isWindowsPath
  if (given.includes('\0') || given.includes('//') || given.split(/[/\\]/).includes('..')) return undefined
  if (isBackslashSeparator && given.includes('\\')) return undefined
  const paths = pathModuleFor(platform)
  if (!paths.isAbsolute(given) || isRecordByName(given, rule, platform)) return undefined
  return paths.resolve(given)
}
