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

/** Another file has taken the place of the one that the caller knew. It may be its next version, or another text. */
export type MayBeOther = { isOther?: true }

/** What the main process does for text files. `knownAt` is where the caller last read or wrote the file. */
export type TextFiles = {
  read: (hostPath: string) => Promise<ReadText>
  /** Returns null if the file still has the known version. */
  readNewer: (hostPath: string, version: string, knownAt?: string) => Promise<(ReadText & MayBeOther) | null>
  /**
   * Takes the whole text, or the edits to the previous one. If the file no longer has `baseVersion`, nothing is written and its text is
   * returned. Without a `baseVersion`, creates the file.
   */
  write: (save: { path: string; content: string | TextEdit[]; baseVersion?: string; knownAt?: string }) => Promise<WrittenText>
  isMissing: (hostPath: string) => Promise<boolean>
  /** Returns where an open file is that is no longer at its path, if this is known, or that has just come there. */
  movedTo?: (hostPath: string, open: OpenSince) => Promise<string | undefined>
  /** Whether another program is still writing to the file. */
  isBeingWritten?: (hostPath: string) => Promise<boolean>
  /** Whether git has what the file holds now. */
  isCheckedOut?: (hostPath: string) => Promise<boolean>
  /** When the agent's command began that has just written the file, in milliseconds. Null if it was none. */
  writingSince?: (hostPath: string) => Promise<number | null>
}
/** The version that an editor last knew and where, and since when, in milliseconds, it has had the file at its path. */
export type OpenSince = { since: number; version: string; knownAt: string }
type WrittenText = { ok: true; version: string } | ({ ok: false; content: string; version: string } & MayBeOther)

export const textFiles: TextFiles = {
  read: (path) => rpcClient.files.read.call({ path }),
  readNewer: (path, version, knownAt) => rpcClient.files.readNewer.call({ path, version, ...(knownAt !== undefined && { knownAt }) }),
  write: (save) => rpcClient.files.write.call(save),
  isMissing: async (path) => (await rpcClient.files.missing.call({ paths: [path] })).missing.length > 0,
  async movedTo(path, open) {
    const moved = await rpcClient.files.moved.call({ path, open })
    return moved ? pathAfter(moved, path) : undefined
  },
  isBeingWritten: (path) => rpcClient.files.isBeingWritten.call({ path }),
  isCheckedOut: (path) => rpcClient.files.isCheckedOut.call({ path }),
  writingSince: (path) => rpcClient.files.writingSince.call({ path }),
}
