import path from 'node:path'
import { carried } from './carried.ts'

type Move = { from: string; to: string }

/**
 * Puts moves that were found afterwards, by where each thing was and is now, into an order in which they can have happened: a thing follows
 * those that left its new place or the folders around it, and those that arrived around it.
 */
export function inOrder(found: readonly Move[]): Move[] {
  const leaving = new Map(found.map((move) => [move.from, move]))
  const arriving = new Map(found.map((move) => [move.to, move]))
  const done = new Map<string, Move>()
  const seen = new Set<Move>()
  const ordered: Move[] = []
  const add = (move: Move | undefined) => {
    if (!move || seen.has(move)) return
    seen.add(move)
    for (let around = move.to; around !== path.dirname(around); around = path.dirname(around)) {
      add(leaving.get(around))
      add(arriving.get(around))
    }
    // What was in a folder that has moved before went along with it.
    const from = carried(move.from, done)
    if (from !== move.to) ordered.push({ from, to: move.to })
    done.set(move.from, move)
  }
  // Folders come before what is in them.
  for (const move of found.toSorted((one, other) => one.from.length - other.from.length)) add(move)
  return ordered
}
