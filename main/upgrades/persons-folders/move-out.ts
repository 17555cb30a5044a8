import { readdirSync } from 'node:fs'
import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { entryExists, moveEntryWhole } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { removeEmptyFolder, removeLeftEmpty } from '../move-entries.ts'
import type { Move } from '../stored-paths.ts'

/** What became of a hidden folder of the person's things. `left` counts what stays hidden, since its name is taken. */
export type FolderMove =
  | { kind: 'none' }
  | { kind: 'moved'; count: number; left: number; where: string; moves: Move[] }
  | { kind: 'already-there'; left: number; where: string }
  | { kind: 'failed'; error: string }

type Moving = {
  /** The folder in which an earlier version hid them. */
  from: string
  rootDir: string
  /** The folder at the workspace's top to which they go. */
  name: string
  noteMoves: UpgradeFacts['noteMoves']
}

/** Brings what an earlier version hid in the data folder to the workspace's top, where the person sees it. */
export function moveOutOfDataDir({ from, name, noteMoves, rootDir }: Moving): FolderMove {
  const entries = listed(from)
  if (!entries.length) {
    removeEmptyFolder(from)
    return { kind: 'none' }
  }
  const where = path.join(rootDir, name)
  const own = entries.filter((entry) => !isFileManagerRecord(entry))
  if (own.some((entry) => !entryExists(path.join(where, entry)))) noteMoves([{ from, to: where }])
  if (own.length && !entryExists(where)) {
    try {
      moveEntryWhole(from, where)
      return { kind: 'moved', count: own.length, left: 0, where, moves: [{ from, to: where }] }
    } catch (error) {
      return { kind: 'failed', error: String(error) }
    }
  }
  const moves: Move[] = []
  let taken = 0
  let failed: string | undefined
  for (const entry of own) {
    const target = path.join(where, entry)
    if (entryExists(target)) {
      taken++
      continue
    }
    try {
      moveEntryWhole(path.join(from, entry), target)
      moves.push({ from: path.join(from, entry), to: target })
    } catch (error) {
      failed ??= String(error)
    }
  }
  const count = moves.length
  const left = own.length - count
  if (!left) removeLeftEmpty(from)
  if (!own.length) return { kind: 'none' }
  if (count) return { kind: 'moved', count, left, where, moves }
  return failed !== undefined && !taken ? { kind: 'failed', error: failed } : { kind: 'already-there', left, where }
}

function listed(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}
