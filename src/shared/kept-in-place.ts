import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { nameOf } from './host-path.ts'
import { PLATFORM_OF, type OperatingSystem } from './os-conventions.ts'
import { isProtectedFolder, mountedBelow, PROTECTED_FOLDER_REASON, type ProtectionFacts } from './protected-folders.ts'
import { KEY_FOLDER_WORDS, tesselwickFolderOf, type TesselwickFolder } from './tesselwick-folders.ts'

/** Returns why one of the app's own folders can't be renamed or deleted. */
export function tesselwickFolderReason(folder: TesselwickFolder): string {
  switch (folder.kind) {
    case 'around':
      return 'Your Tesselwick workspace is in this folder, so you can’t rename or delete it.'
    case 'key':
      return `Tesselwick saves your ${KEY_FOLDER_WORDS[folder.name]} in this folder, so you can’t rename or delete it.`
    case 'private':
      return 'Tesselwick saves its own data in this folder, so you can’t rename or delete it.'
    case 'workspace':
      return 'This is your Tesselwick workspace, so you can’t rename or delete it.'
  }
}

/** Where chats work: the paths of the folder for all of them, and whether one of the folders two levels below belongs to a chat. */
type ChatWork = { folders: readonly string[]; isOfChat: (folder: string) => boolean }

/** The folder for the work of all chats, the one of a workspace in it, or the one of a chat in that. What is in them is the person's. */
const isWorkFolder = (path: string, { folders, isOfChat }: ChatWork, os: OperatingSystem): boolean =>
  folders.some((folder) => {
    const names = hostPathWithin(folder, path, PLATFORM_OF[os])?.split('/').filter(Boolean)
    return names !== undefined && (names.length < 2 || (names.length === 2 && isOfChat(path)))
  })

/**
 * Returns why a path can't be renamed or deleted, or undefined if it can. If the home folder contains the workspace, that is the more
 * useful reason.
 */
export function keptInPlaceReason(path: string, facts: ProtectionFacts & { chatWork?: ChatWork; workspace?: string }): string | undefined {
  const { chatWork, os, workspace } = facts
  const own = workspace === undefined ? undefined : tesselwickFolderOf(path, { os, workspace })
  if (own && own.kind !== 'around') return tesselwickFolderReason(own)
  if (isProtectedFolder(path, facts)) return PROTECTED_FOLDER_REASON
  if (own) return tesselwickFolderReason(own)
  if (chatWork && isWorkFolder(path, chatWork, os)) return 'A chat works in this folder, so you can’t rename or delete it.'
  const mount = mountedBelow(path, facts)
  return mount && `The disk “${nameOf(mount)}” is mounted in this folder, so you can’t rename or delete it.`
}
