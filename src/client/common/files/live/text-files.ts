import type { TextEdit } from '../../../../shared/text-edits.ts'
import { rpcClient } from '../../base/rpc/client.ts'
import { pathAfter } from './moved-files.ts'

export type ReadText = {
  content: string
  version: string
  /** Whether the file can be saved in its encoding. */
  saveable: boolean
  /** The person's account can read the file, but not change it. */
  isLocked?: true
}

/** What the main process does for text files. */
export type TextFiles = {
  read: (hostPath: string) => Promise<ReadText>
  /** Returns null if the file still has the known version. */
  readNewer: (hostPath: string, version: string) => Promise<ReadText | null>
  /**
   * Takes the whole text, or the edits to the previous one. If the file no longer has `baseVersion`, nothing is written and its text is
   * returned. Without a `baseVersion`, creates the file.
   */
  write: (save: { path: string; content: string | TextEdit[]; baseVersion?: string }) => Promise<WrittenText>
  isMissing: (hostPath: string) => Promise<boolean>
  /** Returns where a file went that is no longer at its path, if this is known. */
  movedTo?: (hostPath: string) => Promise<string | undefined>
  /** Whether another program is still writing to the file. */
  isBeingWritten?: (hostPath: string) => Promise<boolean>
}
type WrittenText = { ok: true; version: string } | { ok: false; content: string; version: string }

export const textFiles: TextFiles = {
  read: (path) => rpcClient.files.read.call({ path }),
  readNewer: (path, version) => rpcClient.files.readNewer.call({ path, version }),
  write: (save) => rpcClient.files.write.call(save),
  isMissing: async (path) => (await rpcClient.files.missing.call({ paths: [path] })).missing.length > 0,
  async movedTo(path) {
    const moved = await rpcClient.files.moved.call({ path })
    return moved ? pathAfter(moved, path) : undefined
  },
  isBeingWritten: (path) => rpcClient.files.isBeingWritten.call({ path }),
}
