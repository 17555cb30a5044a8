import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { entryExists, moveEntryWhole, readEntries } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { removeLeftEmpty } from '../move-entries.ts'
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
  const own = readEntries(from).filter((entry) => !isFileManagerRecord(entry))
  if (!own.length) {
    removeLeftEmpty(from)
    return { kind: 'none' }
  }
  const where = path.join(rootDir, name)
  const isWhole = !entryExists(where)
  const waiting = isWhole
    ? [{ from, to: where }]
    : own.map((entry) => ({ from: path.join(from, entry), to: path.join(where, entry) })).filter(({ to }) => !entryExists(to))
  if (waiting.length) noteMoves(waiting)
  const moves: Move[] = []
  let failed: string | undefined
  for (const move of waiting) {
    try {
      moveEntryWhole(move.from, move.to)
      moves.push(move)
    } catch (error) {
      failed ??= String(error)
    }
  }
  const count = isWhole && moves.length ? own.length : moves.length
  const left = own.length - count
  if (!left) removeLeftEmpty(from)
  if (count) return { kind: 'moved', count, left, where, moves }
  const isTaken = !isWhole && waiting.length < own.length
  return failed !== undefined && !isTaken ? { kind: 'failed', error: failed } : { kind: 'already-there', left, where }
}
