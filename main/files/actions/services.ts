import os from 'node:os'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { thisDisk, type Disk } from '../disk/disk.ts'
import { controlledFolderAccess } from '../../shell/sandbox/controlled-folder-access/controlled-folder-access.ts'
import { createLeftovers, type Leftovers, type LeftoversStore } from '../finder-placing/leftovers.ts'
import type { ViewRule } from '../view-rule.ts'
import type { ConfirmedBlock } from '../write-or-block.ts'
import { fileJournal, type FileJournal } from './journal.ts'

/** What changing the person's files needs of the app around it. */
export type FileActionServices = {
  disk: Disk
  journal: FileJournal
  leftovers: Leftovers
  /** The system's own move to its trash; rejects when the thing is still where it was. */
  moveToTrash: (at: string) => Promise<void>
  /** Which files are the app's own data. */
  viewRule: () => ViewRule
  /** The open workspace's folder. */
  workspaceFolder: () => string | undefined
  /** A path as its disk knows it: links followed, in lower case where the disk ignores case. */
  pathKey: (at: string) => string
  confirmedBlock?: ConfirmedBlock
  platform: NodeJS.Platform
  environment: Record<string, string | undefined>
  home: string
  /** The account's number; none on Windows. */
  userId: number | null
}

/** Those of this computer, with the workspace that is open when they are asked. */
export function fileActionServices(
  above: Pick<FileActionServices, 'pathKey' | 'viewRule'> & { leftovers: LeftoversStore },
): FileActionServices {
  return {
    ...above,
    disk: thisDisk,
    journal: fileJournal,
    leftovers: createLeftovers(above.leftovers),
    async moveToTrash(at) {
      const trashItem = hasWorkspaceConfig() ? getWorkspaceConfig().trashItem : undefined
      if (!trashItem) throw new Error('there is no trash yet')
      await trashItem(at)
    },
    confirmedBlock: controlledFolderAccess.confirmedBlock,
    workspaceFolder: () => (hasWorkspaceConfig() ? getWorkspaceConfig().rootDir : undefined),
    platform: process.platform,
    environment: process.env,
    home: os.homedir(),
    userId: process.getuid?.() ?? null,
  }
}

/** What a window is told when an action can't be done; the message is a sentence for the person. */
export class FileActionError extends Error {
  override readonly name = 'FileActionError'
  /** `STORAGE_ERROR`: the whole disk refuses, and would refuse the next thing on it too. */
  readonly code: 'PROTECTED' | 'CANNOT_PLACE' | 'FILE_SYSTEM_ERROR' | 'STORAGE_ERROR'

  constructor(code: FileActionError['code'], message: string, cause?: unknown) {
    super(message, { cause })
    this.code = code
  }
}
