import { existsSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { mounts } from '@tesselwick/workspace/lib/files/mount-table.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { toldFolders } from '../../permissions/places/told-folders.ts'
import { thisDisk, type Disk } from '../disk/disk.ts'
import { controlledFolderAccess } from '../../shell/sandbox/controlled-folder-access/controlled-folder-access.ts'
import { createLeftovers, type Leftovers, type LeftoversStore } from '../finder-placing/leftovers.ts'
import type { PlacingNotes } from './placing-notes.ts'
import type { ViewRule } from '../view-rule.ts'
import type { ConfirmedBlock } from '../write-or-block.ts'
import { fileJournal, type FileJournal } from './journal.ts'
import { createUnfinishedActs, type UnfinishedActs } from './unfinished-acts.ts'

/** What the file actions need from the rest of the app. */
export type FileActionServices = {
  disk: Disk
  journal: FileJournal
  leftovers: Leftovers
  /** Notes what is being copied and moved. */
  placingNotes?: PlacingNotes
  /** What the app finishes before it ends. */
  unfinished: UnfinishedActs
  /** The system's own move to the trash. Rejects if the thing is still where it was. */
  moveToTrash: (thing: Place) => Promise<void>
  /** Which files are the app's own data. */
  viewRule: () => ViewRule
  workspaceFolder: () => string | undefined
  /** Whether a work folder belongs to a chat that exists, and isn't one that the person made beside them. */
  isOfChat: (workFolder: string) => boolean
  /** A path as its disk knows it: with links followed, and in lower case where the disk ignores case. */
  pathKey: (at: string) => string
  confirmedBlock?: ConfirmedBlock
  platform: NodeJS.Platform
  environment: Record<string, string | undefined>
  home: string
  /** Where the computer keeps the folders for documents, pictures and so on, if they have other names or are elsewhere. */
  knownFolders: () => readonly string[]
  /** The mount table. */
  mounts: typeof mounts
  /** The account's number; none on Windows. */
  userId: number | null
}

/** The services of this computer. The workspace is looked up at each call. */
export function fileActionServices(
  above: Pick<FileActionServices, 'pathKey' | 'placingNotes' | 'viewRule'> & { leftovers: LeftoversStore },
): FileActionServices {
  return {
    ...above,
    disk: thisDisk,
    journal: fileJournal,
    unfinished: createUnfinishedActs(thisDisk),
    leftovers: createLeftovers(above.leftovers),
    async moveToTrash(thing) {
      const trashItem = hasWorkspaceConfig() ? getWorkspaceConfig().trashItem : undefined
      if (!trashItem) throw new Error('there is no trash yet')
      await trashItem(thing)
    },
    confirmedBlock: controlledFolderAccess.confirmedBlock,
    workspaceFolder: () => (hasWorkspaceConfig() ? getWorkspaceConfig().rootDir : undefined),
    isOfChat(workFolder) {
      if (!hasWorkspaceConfig()) return true
      const { chatsDir, workFoldersDir } = getWorkspaceConfig()
      // The chats of other workspaces aren't known here, so all folders of theirs stay.
      const isOwn = path.basename(path.dirname(workFolder)) === path.basename(workFoldersDir)
      return !isOwn || existsSync(path.join(chatsDir, path.basename(workFolder)))
    },
    platform: process.platform,
    environment: process.env,
    home: os.homedir(),
    knownFolders: () => (hasWorkspaceConfig() ? Object.values(toldFolders()?.now ?? {}) : []),
    mounts,
    userId: process.getuid?.() ?? null,
  }
}

/** Tells a window that an action can't be done. The message is a sentence for the person. */
export class FileActionError extends Error {
  override readonly name = 'FileActionError'
  /** `STORAGE_ERROR` means that the whole disk refuses, so trying the next thing on it is useless. */
  readonly code: 'PROTECTED' | 'CANNOT_PLACE' | 'FILE_SYSTEM_ERROR' | 'STORAGE_ERROR' | 'NO_TRASH'

  constructor(code: FileActionError['code'], message: string, cause?: unknown) {
    super(message, { cause })
    this.code = code
  }
}
