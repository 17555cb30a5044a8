import { useContext } from 'react'
import { osConventions } from '../../../../shared/os-conventions.ts'
import { folderHref } from '../../../../shared/screen-routes.ts'
import { rpcClient } from '../../base/rpc/client.ts'
import { reasonOf } from '../../base/rpc/reason-of.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { WindowContext } from '../../tabs/context.ts'

/** The label for showing a folder, or a file in its folder. */
export const showInFolderLabel = (kind: 'file' | 'folder', hasFiles: boolean): string =>
  !hasFiles ? osConventions().showInFileManager : kind === 'folder' ? 'Open in Files' : 'Show in Files'

/** Returns a function that opens a folder in the window's Files. Undefined if the window has no Files. */
export function useOpenInFiles(): ((hostPath: string) => void) | undefined {
  const window = useContext(WindowContext)
  return window ? (hostPath) => window.openScreen(folderHref(hostPath)) : undefined
}

export const showInFileManager = (filepath: string): void =>
  void rpcClient.utils.showFileInFolder
    .call({ filepath })
    .catch((cause: unknown) => toast.error('Couldn’t show this folder', { cause, description: reasonOf(cause) || undefined }))
