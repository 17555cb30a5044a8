import path from 'node:path'
import type { System } from '@tesselwick/desktop/types/system.ts'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { lstatSync } from 'node:fs'
import { readRegistry, updateRegistry, withEntry } from '../registry/registry.ts'
import { removeOldFolder } from './move.ts'

const SYNC_LIMIT_MS = 5 * 60_000

type Clearing = {
  id: string
  userDataDir: string
  trash: System['trash']
  run: RunProgram
  platform?: NodeJS.Platform
}

/**
 * Moves what a move to another disk left in the old place to the trash. Call it once the workspace has opened in its new place. If there is
 * no trash, the files stay until the next launch.
 */
export async function clearOldPlace({ id, platform = process.platform, run, trash, userDataDir }: Clearing): Promise<void> {
  const entry = readRegistry(userDataDir).workspaces.find((known) => known.id === id)
  if (entry?.copiedFrom === undefined) return
  const { copiedFrom, path: folder } = entry
  if (lstatSync(copiedFrom, { throwIfNoEntry: false })) {
    // The copy may not have been written to the disk yet.
    if (platform !== 'win32') await run('sync', platform === 'linux' ? ['-f', folder] : [], { timeoutMs: SYNC_LIMIT_MS })
    unwrap(await trash([copiedFrom]))
  }
  updateRegistry({
    userDataDir,
    change(registry) {
      const known = registry.workspaces.find((each) => each.id === id)
      return known?.copiedFrom === copiedFrom ? withEntry(registry, { ...known, copiedFrom: undefined }) : registry
    },
  })
  removeOldFolder(path.dirname(copiedFrom), userDataDir)
}
