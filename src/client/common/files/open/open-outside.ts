/*
 * Hands files and links to other programs over RPC, without making the caller wait. Every call
 * goes through `report`, which turns a rejection into a toast. File opens are also noted in the
 * history once the call has succeeded; links are not.
 */
import { addRef } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { nameOf } from '../../../../shared/host-path.ts'
import { osConventions } from '../../../../shared/os-conventions.ts'
import { rpcClient } from '../../base/rpc/client.ts'
import { reasonOf } from '../../base/rpc/reason-of.ts'
import { noteOpened } from './note-opened.ts'

/** A file of this computer, with the path by which other programs open it. */
export type OpenableFile = { hostPath: string }

/**
 * Handles the rejection here, so callers get nothing to await or catch. The general description is
 * used only if `reasonOf` gives no text.
 */
const report = (work: Promise<unknown>, failed: string) =>
  void work.catch((cause: unknown) =>
    toast.error(failed, { cause, description: reasonOf(cause) || 'No app on this computer could open it.' }),
  )

/** Opens a file with the system's default program. If the file is a program itself, only shows where it is. */
function openFile({ hostPath }: OpenableFile): void {
  const opened = rpcClient.utils.openPath.call({ filepath: hostPath }).then(({ isProgram }) => {
    // `noteOpened` catches its own errors, so a failed history entry doesn't appear as a file that
    // couldn't be opened. A program that was only shown leaves no entry.
    if (!isProgram) return noteOpened(hostPath, 'external')
    toast('This file is a program', {
      description: `It is shown ${osConventions().inFileManager}. Start it there if you trust it.`,
    })
  })
  report(opened, 'Couldn’t open this file')
}

/**
 * Unlike `openFile`, this also records the name of the chosen app, taken from the last part of its
 * path.
 */
export const openFileWith = ({ hostPath }: OpenableFile, appPath: string): void =>
  report(
    rpcClient.utils.openFileWith.call({ appPath, filePath: hostPath }).then(() => noteOpened(hostPath, 'external', nameOf(appPath))),
    'Couldn’t open this file',
  )

/**
 * Pass `addReferral: false` if the address must be opened exactly as given.
 */
export const openExternalLink = (url: string, { addReferral = true }: { addReferral?: boolean } = {}): void =>
  report(rpcClient.utils.openExternalLink.call({ url: addReferral ? addRef(url) : url }), 'Couldn’t open this link')

/**
 * These hooks return module-level functions, so the result stays the same between renders and is
 * stable as a dependency.
 */
export const useOpenFile = () => openFile
export const useOpenFileWith = () => openFileWith
export const useOpenExternalLink = () => openExternalLink
