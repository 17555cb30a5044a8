import type { TextEdit } from '../../../shared/text-edits.ts'
import { rpcClient } from '../../rpc/client.ts'

/** A file's text as it was read. */
export type ReadText = {
  content: string
  version: string
  /** Whether its encoding can be written back. */
  saveable: boolean
  /** The account may read the file, and not change it. */
  isLocked?: true
}

/** The main process's part. */
export type TextFiles = {
  read: (hostPath: string) => Promise<ReadText>
  /** Nothing when it is still the version that is known. */
  readNewer: (hostPath: string, version: string) => Promise<ReadText | null>
  /**
   * Takes the whole text or the edits of the one before. Refused with the file's text when that is no longer the one of `baseVersion`;
   * without one, the file is made.
   */
  write: (save: { path: string; content: string | TextEdit[]; baseVersion?: string }) => Promise<WrittenText>
  isMissing: (hostPath: string) => Promise<boolean>
  /** Whether another program is about to write more into it. */
  isBeingWritten?: (hostPath: string) => Promise<boolean>
}
type WrittenText = { ok: true; version: string } | { ok: false; content: string; version: string }

export const textFiles: TextFiles = {
  read: (path) => rpcClient.files.read.call({ path }),
  readNewer: (path, version) => rpcClient.files.readNewer.call({ path, version }),
  write: (save) => rpcClient.files.write.call(save),
  isMissing: async (path) => (await rpcClient.files.missing.call({ paths: [path] })).missing.length > 0,
  isBeingWritten: (path) => rpcClient.files.isBeingWritten.call({ path }),
}
