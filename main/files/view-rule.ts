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
import { canonicalizeThroughMissing, pathsOf } from '../permissions/places/host-paths.ts'

// Which files of this computer the app shows at all. Its own data stays closed, whoever names it.

export type ViewRule = {
  refused: readonly string[]
  /** Open even where they lie inside a refused folder. */
  viewable: readonly string[]
  /** The chats' work folders: they lie below a folder that is named like a workspace's records. */
  work: readonly string[]
  /** Hold a folder for each chat, which its agents know as `/tmp`. */
  temps?: readonly string[]
}

type Folders = {
  userDataDir: string
  workspaceDir?: string
  /** The chats' temporary folders, in which agents put what they show the person. */
  chatTempsDir?: string
  home?: string
}

/** The rule for this computer's folders, each as written and as where it really is. */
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

/** Whether a path names a workspace's records: nobody reads these but the app. */
function isRecordByName(hostPath: string, { work }: Pick<ViewRule, 'work'>, platform: NodeJS.Platform = process.platform): boolean {
  const below = work.map((folder) => hostPathWithin(folder, hostPath, platform)).find((rest) => rest !== null) ?? hostPath
  const isSame = (name: string) => (ignoresCase(platform) ? foldCase(name) : name) === PRIVATE_FOLDER_NAME
  const names = below.split(/[/\\]/).map((name) => (platform === 'win32' ? name.replace(/[. ]+$|:.*$/g, '') : name))
  return names.some((name, index) => isSame(name) && !isPersonsOwn(names.slice(index + 1)))
}

/** What the person sent with a chat, or is about to send with a draft, lies among the records and is theirs to see. */
function isPersonsOwn([entry, , ...inside]: string[]): boolean {
  if (entry === WORKSPACE_DATA_ENTRIES.drafts) return inside.length > 0
  return entry === WORKSPACE_DATA_ENTRIES.chats && inside[0] === CHAT_FOLDER_NAMES.attachments && inside.length > 1
}

/** By its name alone. Of the rule's folders around a path the deepest decides. */
export function isRefusedByName(hostPath: string, rule: ViewRule, platform: NodeJS.Platform = process.platform): boolean {
  const resolved = pathsOf(platform).resolve(hostPath)
  if (isRecordByName(resolved, rule, platform)) return true
  const deepest = (folders: readonly string[]) =>
    Math.max(-1, ...folders.filter((folder) => hostPathWithin(folder, resolved, platform) !== null).map((folder) => folder.length))
  const refused = deepest(rule.refused)
  return refused >= 0 && refused >= deepest(rule.viewable)
}

/** By its name, or by where it really leads. What cannot be followed is refused. */
export function isRefusedFile(hostPath: string, rule: ViewRule): boolean {
  if (isRefusedByName(hostPath, rule)) return true
  const real = canonicalizeThroughMissing(hostPath)
  return real === null || isRefusedByName(real, rule)
}

/**
 * The path of this computer that an address's decoded path names. None for what is not plainly one: a relative path, a step
 * up, a network share, a workspace's records.
 */
export function hostPathOfUrlPath(urlPath: string, rule: Pick<ViewRule, 'work'>, platform: NodeJS.Platform = process.platform) {
  const isWindowsPath = /^\/[a-z]:\//i.test(urlPath)
  const given = isWindowsPath ? urlPath.slice(1) : urlPath
  const isBackslashSeparator = platform === 'win32' || isWindowsPath
  if (given.includes('\0') || given.includes('//') || given.split(/[/\\]/).includes('..')) return undefined
  if (isBackslashSeparator && given.includes('\\')) return undefined
  const paths = pathsOf(platform)
  if (!paths.isAbsolute(given) || isRecordByName(given, rule, platform)) return undefined
  return paths.resolve(given)
}
