import { lstatSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { holdWithin } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { runProgram } from '../run-program.ts'

/** Some hold hundreds of thousands of files, on a slow disk. */
const REMOVED_WITHIN_MS = 30 * 60_000

/**
 * Removes a file, or a folder with all that it holds, where programs of an agent may still be at work. Such a program can put a link in
 * the place of a folder that is just being emptied: Node would go on where that leads, and empty folders that are closed to the agent. The
 * system's own program doesn't follow it. Where they could have swapped a folder around the place as well, `root` is one above that they
 * can't.
 */
export async function removeTree(place: string, root = path.dirname(place)): Promise<void> {
  if (process.platform === 'win32') return rm(place, { force: true, maxRetries: 3, recursive: true })
  // Most callers only make sure that nothing is left, which starts no program.
  if (!lstatSync(place, { throwIfNoEntry: false })) return
  using around = holdWithin(root, path.dirname(place))
  const { code, stderr } = await runProgram('rm', ['-rf', '--', `./${path.basename(place)}`], {
    cwd: around.at(''),
    timeoutMs: REMOVED_WITHIN_MS,
  })
  if (code !== 0) throw new Error(stderr.split('\n', 1)[0] || `${place} could not be removed`)
}
