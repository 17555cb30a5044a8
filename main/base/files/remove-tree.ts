import { lstatSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { holdWithin } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { refuseMounted } from '@tesselwick/workspace/lib/files/mount-table.ts'
import { runProgram } from '../run-program.ts'

/** Long, because a folder can hold hundreds of thousands of files on a slow disk. */
const REMOVED_WITHIN_MS = 30 * 60_000

/**
 * Removes a file or folder in a place where an agent's programs may still be running. Such a program can replace a folder that is being
 * emptied by a link. Node.js would follow it and empty folders that are closed to the agent, but the system's `rm` doesn't. If the programs
 * could also replace a folder above the place, `root` is one that they can't replace. Throws if another disk is mounted in it.
 */
export async function removeTree(place: string, root = path.dirname(place)): Promise<void> {
  if (process.platform === 'win32') return rm(place, { force: true, maxRetries: 3, recursive: true })
  // Usually nothing is left to remove, so this avoids starting a program.
  if (!lstatSync(place, { throwIfNoEntry: false })) return
  using around = holdWithin(root, path.dirname(place))
  refuseMounted(path.join(around.real, path.basename(place)))
  const { code, stderr } = await runProgram('rm', ['-rf', '--', `./${path.basename(place)}`], {
    cwd: around.at(''),
    timeoutMs: REMOVED_WITHIN_MS,
  })
  if (code !== 0) throw new Error(stderr.split('\n', 1)[0] || `${place} could not be removed`)
}
