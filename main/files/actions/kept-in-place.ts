import { lstatSync, realpathSync } from 'node:fs'
import path from 'node:path'
import { osOf } from '../../../src/shared/os-conventions.ts'
import { keptInPlaceReason, tesselwickFolderReason } from '../../../src/shared/tesselwick-folders.ts'
import { isAtOrIn } from '../../permissions/places/host-paths.ts'
import { isRefusedByName } from '../view-rule.ts'
import { FileActionError, type FileActionServices } from './services.ts'

type KeepServices = Pick<FileActionServices, 'home' | 'pathKey' | 'platform' | 'viewRule' | 'workspaceFolder'>

/** Why a path stays where it is, judged as it is spelled and as it is reached; nothing when it may change. */
export function keptInPlace(given: string, services: KeepServices): string | undefined {
  const { home, pathKey, platform, workspaceFolder } = services
  const os = osOf(platform)
  const at = path.resolve(given)
  const reached = reachedAs(at, pathKey)
  const workspace = workspaceFolder()
  return (
    keptInPlaceReason(at, { home, os }) ??
    keptInPlaceReason(reached, { home: realOf(home), os, ...(workspace !== undefined && { workspace: pathKey(workspace) }) }) ??
    (isOwnData(at, services) ? tesselwickFolderReason({ kind: 'private' }) : undefined)
  )
}

/** Throws the first reason that one of the paths has to stay. */
export function refuseKeptInPlace(paths: readonly string[], services: KeepServices): void {
  for (const at of paths) {
    const reason = keptInPlace(at, services)
    if (reason) throw new FileActionError('PROTECTED', reason)
  }
}

/** Throws for a folder into which something is being copied: the copy would lose its way, and half of it would stay there. */
export function refuseBusy(paths: readonly string[], { leftovers, platform }: Pick<FileActionServices, 'leftovers' | 'platform'>): void {
  const copies = leftovers.all().filter(({ kind }) => kind === 'staging')
  const busy = paths.find((at) => copies.some((copy) => isAtOrIn(realParent(at), copy.path, platform) && isThere(copy.path)))
  if (busy) throw new FileActionError('FILE_SYSTEM_ERROR', `Something is still being copied into “${path.basename(busy)}”.`)
}

const isThere = (at: string) => lstatSync(at, { throwIfNoEntry: false }) !== undefined

/** Whether a path is among the app's own data, such as the records of chats, and not a link to it. */
export function isOwnData(at: string, { viewRule }: Pick<KeepServices, 'viewRule'>): boolean {
  const rule = viewRule()
  return isRefusedByName(at, rule) || isRefusedByName(realParent(at), rule)
}

/** Whether what is put into a folder would lie among the app's own data. Here a link counts as the folder that it leads to. */
export const isOwnDataFolder = (folder: string, services: Pick<KeepServices, 'viewRule'>): boolean =>
  isOwnData(folder, services) || isOwnData(realOf(folder), services)

/** A link is only a link: its folder is followed, and the link is not. */
function reachedAs(at: string, pathKey: (at: string) => string): string {
  const isLink = lstatSync(at, { throwIfNoEntry: false })?.isSymbolicLink()
  return isLink ? path.join(pathKey(path.dirname(at)), path.basename(at)) : pathKey(at)
}

const realParent = (at: string) => path.join(realOf(path.dirname(at)), path.basename(at))

function realOf(folder: string): string {
  try {
    return realpathSync.native(folder)
  } catch {
    // Not there: nothing can happen to it.
    return folder
  }
}
