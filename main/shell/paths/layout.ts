import path from 'node:path'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import type { RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { TEMP_NAMES } from '@tesselwick/workspace/lib/files/open-places.ts'
import { MAX_LINKS } from '@tesselwick/workspace/lib/files/own-file.ts'
import { canonicalizeThroughMissing } from '../../permissions/places/host-paths.ts'
import { skillSourceRoots } from '../../permissions/places/skill-folders.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import type { Layout, Mount } from '../contracts.ts'
import type { FolderReach } from '../../permissions/grants/mounted-folder.ts'
import type { ToolFolders } from '../environment/tool-folders.ts'
import { keptInTemp } from './chat-temp.ts'
import { layoutRules } from './layout-rules.ts'
import { chosenTempFolders, hostPathOf, normalizePath, shellPath } from './spelling.ts'

type LayoutFrom = {
  folders: FolderReach
  /** The chat's rules. Those for the app's own data are added here. */
  rules?: RuleSet
  /** The chat's work folder. */
  chatHostRoot: string
  /** The folder of the chat's records; absent for the window's own shell, which belongs to no chat. */
  recordHostRoot?: string
  /** The only file among the records that the session may write. */
  notesFile?: string
  /** The chat's own temporary folder, if it has one. */
  ownTemp?: string | undefined
  tools?: ToolFolders | undefined
  keepsMemory?: boolean
}

/** The disk as one chat's shell sees it. Doesn't look into any folder of the chat, so that paths can be resolved immediately. */
export function buildWorkspaceFsLayout({
  chatHostRoot,
  folders,
  keepsMemory = false,
  notesFile,
  ownTemp,
  recordHostRoot,
  rules: given,
  tools,
}: LayoutFrom): Layout {
  const rules = layoutRules(given, { chatHostRoot, notesFile, ownTemp, recordHostRoot, tools })
  return {
    chat: mountAt(chatHostRoot),
    ...(recordHostRoot && { chats: mountAt(getWorkspaceConfig().chatsDir), record: mountAt(recordHostRoot) }),
    folders: Object.values(folders).map((folder) => mountAt(folder.path)),
    skills: buildSkillMounts(),
    temp: ownTemp === undefined ? tempMounts() : ownTempMounts(ownTemp, keptInTemp(rules, ownTemp)),
    ...(ownTemp !== undefined && { ownTemp }),
    ...(tools && { tools }),
    rules,
    ...(keepsMemory && { keepsMemory }),
  }
}

const mountAt = (hostRoot: string, readOnly = false): Mount => ({ hostRoot, shellRoot: shellPath(hostRoot), readOnly })

export const buildSkillMounts = (): Mount[] => skillSourceRoots().map(({ dir, readOnly }) => mountAt(dir, readOnly))

/** A chat's own temporary folder under each of its names, and the places of the computer's own that remain visible. */
export const ownTempMounts = (ownTemp: string, kept: readonly string[]): Mount[] => [
  ...TEMP_NAMES.map((shellRoot) => ({ hostRoot: ownTemp, shellRoot, readOnly: false })),
  ...kept.map((place) => mountAt(place)),
]

function tempMounts(): Mount[] {
  const { areChosen, folders } = chosenTempFolders()
  const mounts = folders.map((folder) => mountAt(folder))
  return process.platform === 'win32' && !areChosen
    ? [...mounts, { hostRoot: hostPathOf('/tmp'), shellRoot: '/tmp', readOnly: false }]
    : mounts
}

/** All mounts, the most specific kinds first. The order matters only between equal shell roots. */
export const mountsOf = ({ chat, chats, folders, record, skills, temp }: Layout): Mount[] => [
  chat,
  ...(record ? [record] : []),
  ...(chats ? [chats] : []),
  ...skills,
  ...folders,
  ...temp,
]

/** Whether a mount's shell path is another name for its folder. */
export const isAliased = ({ hostRoot, shellRoot }: Mount) => shellRoot !== shellPath(hostRoot)

/** The host path of an absolute shell path, and the mount that contains it; null if none does. */
export function resolveHostPath(layout: Layout | Mount[], givenPath: string): { hostPath: string; mount: Mount } | null {
  const wanted = normalizePath(givenPath)
  let found: { mount: Mount; below: string } | undefined
  for (const mount of Array.isArray(layout) ? layout : mountsOf(layout)) {
    if (found && mount.shellRoot.length <= found.mount.shellRoot.length) continue
    const below = shellPathWithin(mount.shellRoot, wanted)
    if (below !== null) found = { mount, below }
  }
  if (!found) return null
  const { below, mount } = found
  return { hostPath: below === '/' ? mount.hostRoot : path.join(mount.hostRoot, below), mount }
}

/** The host path for a path in a chat's shell. A path that is already a host path stays as it is. */
export const hostPathIn = (layout: Layout, shellPathGiven: string): string =>
  resolveHostPath(layout, shellPathGiven)?.hostPath ?? hostPathOf(normalizePath(shellPathGiven))

/** A host path in the spelling of a chat's shell. */
export function shellPathIn({ ownTemp }: Pick<Layout, 'ownTemp'>, hostPath: string): string {
  const below = ownTemp === undefined ? null : hostPathWithin(ownTemp, hostPath)
  return below === null ? shellPath(hostPath) : normalizePath(TEMP_NAMES[0] + below)
}

/** Returns a function that maps the target of a link in the chat to its host path; undefined if both are always the same. */
export const linkTargetMapper = (layout: Layout): ((place: string) => string) | undefined =>
  layout.ownTemp === undefined ? undefined : (place) => hostPathIn(layout, place)

/**
 * The real path as a chat sees it. Like `canonicalizeThroughMissing`, but a link into `/tmp` leads to the chat's own folder. Without
 * `follow`, a link at the end of the path isn't followed.
 */
export function canonicalPathInChat(layout: Layout, hostPath: string, { follow = true } = {}): string | null {
  const meant = linkTargetMapper(layout)
  const canonical = follow ? canonicalizeThroughMissing : whereItIs
  let place = canonical(hostPath)
  for (let links = 0; meant && place !== null && meant(place) !== place; links++) place = links < MAX_LINKS ? canonical(meant(place)) : null
  return place
}

function whereItIs(hostPath: string): string | null {
  const folder = canonicalizeThroughMissing(path.dirname(hostPath))
  return folder === null ? null : path.join(folder, path.basename(hostPath))
}

/** The part of a shell path below a root, or "/" for the root itself; null outside of it. */
export const shellPathWithin = (root: string, shellPathGiven: string): string | null =>
  hostPathWithin(hostPathOf(root), hostPathOf(shellPathGiven))

/**
 * How the agent sees a host path: the mount that contains it, its shell path, and whether it leaves the mount through a link. Two spellings
 * of the same file give the same answer. If a mount is given, only that one is tried.
 */
export function classifyHostPath(
  layout: Layout,
  hostPath: string,
  through?: Mount,
): { mount: Mount; shellPath: string; escapes: boolean } | null {
  const canonical = canonicalizeThroughMissing(hostPath)
  const held = through
    ? closest([through], hostPath, ({ hostRoot }) => hostRoot)
    : (closest(mountsOf(layout), hostPath, ({ hostRoot }) => hostRoot) ??
      (canonical === null ? undefined : closest(mountsOf(layout), canonical, ({ hostRoot }) => canonicalizeThroughMissing(hostRoot))))
  if (!held) return null
  const realRoot = canonicalizeThroughMissing(held.mount.hostRoot)
  return {
    mount: held.mount,
    shellPath: normalizePath(`${held.mount.shellRoot}/${held.below}`),
    escapes: canonical === null || realRoot === null || hostPathWithin(realRoot, canonical) === null,
  }
}

function closest(mounts: Mount[], hostPath: string, rootOf: (mount: Mount) => string | null) {
  let found: { mount: Mount; below: string; length: number } | undefined
  for (const mount of mounts) {
    const root = rootOf(mount)
    const below = root === null ? null : hostPathWithin(root, hostPath)
    if (root !== null && below !== null && (!found || root.length > found.length)) found = { mount, below, length: root.length }
  }
  return found
}
