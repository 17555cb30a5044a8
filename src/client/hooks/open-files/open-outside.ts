import { addRef } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import { toast } from '../../components/ui/toast/index.ts'
import { nameOf } from '../../../shared/host-path.ts'
import { osConventions } from '../../../shared/os-conventions.ts'
import { rpcClient } from '../../rpc/client.ts'
import { reasonOf } from '../../rpc/reason-of.ts'
import { noteOpened } from './note-opened.ts'
import { startsProgram } from './starts-program.ts'

/** A file of this computer, as whatever opens it knows it. */
export type OpenableFile = { hostPath: string }

const report = (work: Promise<unknown>, failed: string) =>
  void work.catch((cause: unknown) => toast.error(failed, { cause, description: reasonOf(cause) || 'Nothing on this computer opened it.' }))

/**
 * Opens a file with the program that the system has for it. One that would run itself is only shown where it lies: an agent may have
 * named it, or what the agent read.
 */
export function openFile({ hostPath }: OpenableFile): void {
  if (!startsProgram(hostPath)) {
    const opened = rpcClient.utils.openPath.call({ filepath: hostPath }).then(() => noteOpened(hostPath, 'external'))
    return report(opened, 'Couldn’t open this file')
  }
  const description = `It is shown ${osConventions().inFileManager}. Start it there if you trust it.`
  const shown = rpcClient.utils.showFileInFolder.call({ filepath: hostPath }).then(() => toast('This file is a program', { description }))
  report(shown, 'Couldn’t show this file')
}

export const openFileWith = ({ hostPath }: OpenableFile, appPath: string): void =>
  report(
    rpcClient.utils.openFileWith.call({ appPath, filePath: hostPath }).then(() => noteOpened(hostPath, 'external', nameOf(appPath))),
    'Couldn’t open this file',
  )

/** Hands an address to the system's browser. */
export const openExternalLink = (url: string, { addReferral = true }: { addReferral?: boolean } = {}): void =>
  report(rpcClient.utils.openExternalLink.call({ url: addReferral ? addRef(url) : url }), 'Couldn’t open this link')

export const useOpenFile = () => openFile
export const useOpenFileWith = () => openFileWith
export const useOpenExternalLink = () => openExternalLink
