import os from 'node:os'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import type { ComputerAccess } from '../../../src/shared/computer-folder-patch.ts'
import { runProgram } from '../../base/run-program.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { thisMac, type FinderEntry } from '../../base/mac/mac-services.ts'
import type { Disk } from '../disk/disk.ts'
import type { ViewRule } from '../view-rule.ts'
import { computerAccess } from './reach.ts'

/** What reading the computer's folders needs. Tests use this to read another system's folders, with recorded answers of its programs. */
export type FolderServices = {
  disk: Disk
  /** Which files are the app's own data. */
  viewRule: () => ViewRule
  /** What a chat or a window may do with a path. */
  accessOf: (chatId: string, hostPath: string) => Promise<ComputerAccess | undefined>
  platform: NodeJS.Platform
  home: string
  run: RunProgram
  /** The app's helper program on a Mac, which lists the folders that apps have in iCloud Drive. */
  helper?: string
  /** On a Mac: where a file leads if it is an alias. */
  resolveAlias?: (path: string) => Promise<string | undefined>
  /** On a Mac: what the Finder knows about a folder's entries. */
  finderEntries?: (folder: string) => Promise<FinderEntry[]>
}

/** The services of this computer, with the workspace that is open. */
export function folderServices(own: Pick<FolderServices, 'disk' | 'viewRule'> & Partial<FolderServices>): FolderServices {
  const config = hasWorkspaceConfig() ? getWorkspaceConfig() : undefined
  return {
    accessOf: computerAccess,
    platform: process.platform,
    home: os.homedir(),
    run: runProgram,
    helper: config?.macHelperBinPath,
    resolveAlias: config?.resolveAlias,
    finderEntries: thisMac.finderEntries,
    ...own,
  }
}
