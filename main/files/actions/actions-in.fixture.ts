/*
 * Builds file actions and their undo on one shared set of services, which work with the real disk
 * but keep the home folder and the trash inside the given folder. `own` is spread last, so a
 * caller can replace any service, and both the actions and the undo then get the replacement.
 */
import { mkdirSync, realpathSync } from 'node:fs'
import path from 'node:path'
import { moveToLinuxTrash } from '@tesselwick/desktop/system/linux-trash.ts'
import { mounts } from '@tesselwick/workspace/lib/files/mount-table.ts'
import { thisDisk } from '../disk/disk.ts'
import { createLeftovers, type Leftover } from '../finder-placing/leftovers.ts'
import { createFileActions } from './file-actions.ts'
import { createFileJournal } from './journal.ts'
import type { FileActionServices } from './services.ts'
import { createUndoFiles } from './undo/undo-files.ts'
import { createUnfinishedActs } from './unfinished-acts.ts'

/** Actions on real files whose home folder and trash are in a folder. Runs outside a test too. */
export function createActionsIn(folder: string, own: Partial<FileActionServices> = {}) {
  const home = path.join(folder, 'home')
  mkdirSync(home, { recursive: true })
  const userId = process.getuid?.() ?? 0
  // Kept in memory, so each call starts without leftovers.
  let left: Leftover[] = []
  const services: FileActionServices = {
    disk: thisDisk,
    journal: createFileJournal(),
    unfinished: createUnfinishedActs(thisDisk),
    leftovers: createLeftovers({ read: () => left, change: (change) => void (left = change(left)) }),
    async moveToTrash({ at }) {
      await moveToLinuxTrash(at, { dataHome: path.join(home, '.local/share'), userId })
    },
    viewRule: () => ({ refused: [path.join(home, 'app-data')], viewable: [], work: [path.join(home, 'chat-work')] }),
    workspaceFolder: () => path.join(home, 'Work'),
    // A test decides by the name: a path that ends in `own` isn't the chat's.
    isOfChat: (folder) => !folder.endsWith('own'),
    // A link and the place it leads to get the same key.
    pathKey: (at) => {
      try {
        return realpathSync(at)
      } catch {
        // Nothing can be resolved there, for example after a removal, so the path is its own key.
        return at
      }
    },
    platform: 'linux',
    environment: {},
    home,
    knownFolders: () => [path.join(home, 'Dokumente')],
    mounts,
    userId,
    ...own,
  }
  return { home, services, actions: createFileActions(services), undo: createUndoFiles(services) }
}
