import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { entryExists, moveEntryWhole, readEntries } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { removeLeftEmpty } from '../move-entries.ts'
import { emptyReport, whyLeft, whyTaken, type UpgradeReport } from '../report.ts'
import type { Move } from '../stored-paths.ts'

export type FolderMove = UpgradeReport & { moves: Move[] }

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
  const moved: FolderMove = { ...emptyReport(), moves: [] }
  const own = readEntries(from).filter((entry) => !isFileManagerRecord(entry))
  if (!own.length) {
    removeLeftEmpty(from)
    return moved
  }
  const where = path.join(rootDir, name)
  const isWhole = !entryExists(where)
  const all = isWhole ? [{ from, to: where }] : own.map((entry) => ({ from: path.join(from, entry), to: path.join(where, entry) }))
  const [taken, free] = [all.filter(({ to }) => entryExists(to)), all.filter(({ to }) => !entryExists(to))]
  if (free.length) noteMoves(free)
  moved.left.push(...taken.map((move) => ({ where: move.from, reason: whyTaken(move.to) })))
  for (const move of free) {
    try {
      moveEntryWhole(move.from, move.to)
      moved.moves.push(move)
    } catch (error) {
      moved.left.push({ where: move.from, reason: whyLeft(error) })
    }
  }
  const count = isWhole && moved.moves.length ? own.length : moved.moves.length
  if (count) moved.done.push(`moved ${count} to ${where}`)
  if (!moved.left.length) removeLeftEmpty(from)
  return moved
}
