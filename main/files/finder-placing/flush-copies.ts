import { statSync } from 'node:fs'
import path from 'node:path'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { runProgram } from '../../base/run-program.ts'
import type { MadeThing } from '../actions/journal.ts'
import { workOnTree } from './tree-work.ts'

/** More files are flushed with their whole disk. That is much quicker, but also waits for what other programs have written there. */
const MOST_ONE_BY_ONE = 30
/** A slow stick may take hours. */
const DAY_MS = 24 * 60 * 60 * 1000

/** Waits until copies are on their disk, so that it can be unplugged. Windows writes to such disks at once. */
export async function flushCopies(made: readonly MadeThing[], run: RunProgram = runProgram): Promise<void> {
  if (process.platform === 'win32') return
  const places = made.map((thing) => thing.path)
  if (made.reduce((sum, { holds }) => sum + holds.files, 0) <= MOST_ONE_BY_ONE) return workOnTree('flush', { places })
  await flushDisks([path.dirname(places[0])], DAY_MS, run)
}

/** Waits until all that was written is on the disks on which these folders are. */
export async function flushDisks(folders: readonly string[], timeoutMs: number, run: RunProgram = runProgram): Promise<void> {
  const disks = new Map(folders.map((folder) => [statSync(folder, { throwIfNoEntry: false })?.dev, folder]))
  disks.delete(undefined)
  if (!disks.size) return
  const args = process.platform === 'linux' ? ['--file-system', ...disks.values()] : []
  const { code, notFound, stderr } = await run('sync', args, { timeoutMs })
  if (code !== 0 && !notFound) throw withCode('EIO', stderr)
}
