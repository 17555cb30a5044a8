import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { entryExists, moveEntryWhole, readEntries } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { removeLeftEmpty } from '../move-entries.ts'
import type { Move } from '../stored-paths.ts'

/** The result of moving a hidden folder with the person's files. `left` counts what stays hidden because its name is taken. */
export type FolderMove =
  | { kind: 'none' }
  | { kind: 'moved'; count: number; left: number; where: string; moves: Move[] }
  | { kind: 'already-there'; left: number; where: string }
  | { kind: 'failed'; error: string }

type Moving = {
  /** The hidden folder. */
  from: string
  rootDir: string
  /** The folder at the top of the workspace to which the files move. */
  name: string
  noteMoves: UpgradeFacts['noteMoves']
}

/** Moves files that an earlier version hid in the data folder to the top of the workspace, where the person can see them. */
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
