import { nameOf } from './host-path.ts'
import { isProtectedFolder, mountedBelow, PROTECTED_FOLDER_REASON, type ProtectionFacts } from './protected-folders.ts'
import { KEY_FOLDER_WORDS, tesselwickFolderOf, type TesselwickFolder } from './tesselwick-folders.ts'

export const CHAT_WORKS_REASON = 'A chat works in this folder, so you can’t rename or delete it.'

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

/**
 * Returns why a path can't be renamed or deleted, or undefined if it can. If the home folder contains the workspace, that is the more
 * useful reason.
 */
export function keptInPlaceReason(path: string, facts: ProtectionFacts & { workspace?: string }): string | undefined {
  const { os, workspace } = facts
  const own = workspace === undefined ? undefined : tesselwickFolderOf(path, { os, workspace })
  if (own && own.kind !== 'around') return tesselwickFolderReason(own)
  if (isProtectedFolder(path, facts)) return PROTECTED_FOLDER_REASON
  if (own) return tesselwickFolderReason(own)
  const mount = mountedBelow(path, facts)
  return mount && `The disk “${nameOf(mount)}” is mounted in this folder, so you can’t rename or delete it.`
}
