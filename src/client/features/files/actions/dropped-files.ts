import type { DragEvent } from 'react'
import { isInVersionsFolder } from '@tesselwick/shared/versions-folder.ts'
import { folderOf, joinHostPath, relativeHostPath } from '../../../../shared/host-path.ts'
import { isMacOS } from '../../../../shared/os-conventions.ts'
import {
  endOwnFileDrag,
  ownDraggedPaths,
  ownFileDragInAir,
  ownRowsInAir,
  releaseSelfFileDrag,
} from '../../../common/files/drag/own-drag.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import type { PageNow } from './page-now.ts'
import { pathsOfFiles } from './paste.ts'
import { placeFiles } from './place-files.ts'

export type Dragged = DragEvent | globalThis.DragEvent

export const carriesFiles = ({ dataTransfer }: Dragged): boolean => ownFileDragInAir() || dataTransfer?.types.includes('Files') === true

const isCopyAsked = ({ altKey, ctrlKey }: Dragged) => (isMacOS() ? altKey : ctrlKey)
/** Rows are moved, unless the person holds the key that copies. Everything else is copied. */
const actionOf = (event: Dragged) => (ownRowsInAir() && !isCopyAsked(event) ? 'move' : 'copy')

const isAlreadyIn = (folder: string, paths: readonly string[]) => paths.every((path) => folderOf(path) === joinHostPath(folder, ''))

/** What the pointer shows over a folder. No folder takes itself, nor one that contains it. */
export function dropEffectOn(folder: string, event: Dragged): 'copy' | 'move' | 'none' {
  return ownDraggedPaths().some((path) => relativeHostPath(path, folder) !== undefined) ? 'none' : actionOf(event)
}

/** Whether a drop would change nothing, because everything is in the folder already. */
export const changesNothing = (folder: string, event: Dragged): boolean =>
  ownFileDragInAir() && !isCopyAsked(event) && isAlreadyIn(folder, ownDraggedPaths())

/** Must be called during the drop event, after which the browser no longer tells what was dropped. */
export async function placeDropped(event: Dragged, into: string, page: () => PageNow): Promise<void> {
  const files = Array.from(event.dataTransfer?.files ?? [])
  const isOwn = ownFileDragInAir()
  const isThere = changesNothing(into, event)
  const op = actionOf(event)
  const own = releaseSelfFileDrag()
  endOwnFileDrag()
  if (!isThere) await placeFiles({ op, into, paths: isOwn ? await ownNamed(own) : await pathsOfFiles(files) }, page)
}

/** A chat's card may carry a kept version, whose name isn't the file's. If it can't be copied, placing it says why. */
async function ownNamed(paths: readonly string[]): Promise<readonly string[]> {
  if (!paths.some(isInVersionsFolder)) return paths
  return rpcClient.utils.pathsForOthers.call({ paths: [...paths] }).then(
    (named) => named.paths,
    () => paths,
  )
}
