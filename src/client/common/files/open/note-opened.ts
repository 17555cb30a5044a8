import { captureException } from '../../base/capture.ts'
import { rpcClient } from '../../base/rpc/client.ts'

/** Records in the person's history that a file was opened, here or in another program. */
export const noteOpened = (path: string, via: 'external' | 'files', app?: string): void =>
  void rpcClient.history.noteFileOpened.call({ path, via, ...(app !== undefined && { app }) }).catch(captureException)
