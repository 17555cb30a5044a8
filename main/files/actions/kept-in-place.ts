import { lstatSync, type Stats } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { onceEach } from '@tesselwick/shared/once-each.ts'
import { osOf } from '../../../src/shared/os-conventions.ts'
import { keptInPlaceReason, tesselwickFolderReason } from '../../../src/shared/kept-in-place.ts'
import { readRefusalOf } from '../disk/refusals.ts'
import { isBeingFilled } from '../finder-placing/leftovers.ts'
import { isRefusedByName } from '../view-rule.ts'
import { isMissing } from '../../base/files/identity.ts'
import { FileActionError, type FileActionServices } from './services.ts'
import { realPathOrSame } from '../../base/files/real-path.ts'

type KeepServices = Pick<
  FileActionServices,
  'home' | 'isOfChat' | 'knownFolders' | 'mounts' | 'pathKey' | 'platform' | 'viewRule' | 'workspaceFolder'
>

/** Judges places for one action. Results are remembered for each folder, since a person can pick thousands of files. */
export function judgePlaces({ home, isOfChat, knownFolders, mounts, pathKey, platform, viewRule, workspaceFolder }: KeepServices) {
  const os = osOf(platform)
  const rule = viewRule()
  const workspace = workspaceFolder()
  const keyOf = onceEach(pathKey)
  const known = knownFolders()
  const mounted = mounts().map(({ at }) => at)
  const chatWork = { folders: rule.work, isOfChat }
  const realFolder = onceEach(realPathOrSame)

  /** Whether a path is among the app's own data, such as the records of chats, and not a link to it. */
  const isOwnData = (at: string) =>
    isRefusedByName(at, rule) || isRefusedByName(path.join(realFolder(path.dirname(at)), path.basename(at)), rule)

  /**
   * A folder may be known under several paths, so all links on the way to it are followed. Of a link itself, only the folders above it are.
   */
  const reachedAs = (at: string) => (lookAt(at)?.isDirectory() ? keyOf(at) : path.join(keyOf(path.dirname(at)), path.basename(at)))

  return {
    isOwnData,
    /** Whether things put into a folder would land among the app's own data. A link counts as the folder that it leads to. */
    isOwnDataFolder: (folder: string) => isOwnData(folder) || isOwnData(realFolder(folder)),
    /** Why a path has to stay where it is, or undefined if it may change. Judges the path both as given and with links followed. */
    keptInPlace: (given: string): string | undefined => {
      const at = path.resolve(given)
      const reached = {
        chatWork,
        home: realFolder(home),
        knownFolders: known.map(keyOf),
        mounts: mounted,
        os,
        ...(workspace !== undefined && { workspace: keyOf(workspace) }),
      }
      const real = reachedAs(at)
      return (
        keptInPlaceReason(at, { chatWork, home, knownFolders: known, mounts: mounted, os }) ??
        keptInPlaceReason(real, reached) ??
        (isOwnData(at) ? tesselwickFolderReason({ kind: 'private' }) : undefined)
      )
    },
  }
}

/** Throws if one of the paths has to stay, with the first reason found. */
export function refuseKeptInPlace(paths: readonly string[], services: KeepServices): void {
  const { keptInPlace } = judgePlaces(services)
  for (const at of paths) {
    const reason = keptInPlace(at)
    if (reason) throw new FileActionError('PROTECTED', reason)
  }
}

/** Throws if something is being copied into one of the folders. Moving the folder would break the copy halfway. */
export async function refuseBusy(
  paths: readonly string[],
  { leftovers, platform }: Pick<FileActionServices, 'leftovers' | 'platform'>,
): Promise<void> {
  if (!leftovers.all().length) return
  for (const at of paths) {
    const real = realParent(at)
    if (await isBeingFilled((copy) => isAtOrIn(real, copy, platform) && lookAt(copy) !== undefined, leftovers))
      throw new FileActionError('FILE_SYSTEM_ERROR', `Something is still being copied into “${path.basename(at)}”.`)
  }
}

/** Also undefined if a file has replaced a folder on the way, or if the account may not look. The app can't change anything there. */
function lookAt(at: string): Stats | undefined {
  try {
    return lstatSync(at)
  } catch (error) {
    if (isMissing(error) || readRefusalOf(error)) return undefined
    throw error
  }
}

const realParent = (at: string) => path.join(realPathOrSame(path.dirname(at)), path.basename(at))
