import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { withReserveSync } from '@tesselwick/workspace/lib/files/reserve.ts'
import { z } from 'zod'
import { writeWholeFile } from '../write-whole-file.ts'
import { MoveTrail, type NotedMove } from './move-trail.ts'

/** `noteId` is that of another computer's note in the workspace, if the move was learned from it. */
type KeptMove = NotedMove & { noteId?: string | undefined }

/**
 * Beyond this number, the oldest half is forgotten when the file is read next. Moves learned from notes stay: the notes do too, and would be
 * followed once more, whatever has the old paths now.
 */
const MOST_KEPT = 20_000

const NotedMoveSchema = z.object({
  from: z.string(),
  to: z.string(),
  at: z.number(),
  isTrashed: z.boolean().optional(),
  noteId: z.string().optional(),
})

/** The moves that this computer remembers, in one file with a line for each. */
export function openKeptMoves(file: string) {
  const lines = existsSync(file) ? readFileSync(file, 'utf8').split('\n') : []
  let moves = lines.flatMap((line) => readLine(line) ?? [])
  const own = moves.filter(({ noteId }) => noteId === undefined)
  if (own.length > MOST_KEPT) {
    const forgotten = new Set(own.slice(0, -MOST_KEPT / 2))
    moves = moves.filter((move) => !forgotten.has(move))
    try {
      writeWholeFile(file, moves.map(lineOf).join(''))
    } catch {
      // The disk may be full. The next start tries again.
    }
  }
  // A line that a crash cut off must not spoil the next one.
  let isCutOff = lines.length > 0 && lines.at(-1) !== ''
  const trail = new MoveTrail(moves)
  const noteIds = new Set(moves.flatMap(({ noteId }) => noteId ?? []))
  return {
    trail,
    hasNote: (id: string): boolean => noteIds.has(id),
    note(move: KeptMove): void {
      trail.add(move)
      if (move.noteId !== undefined) noteIds.add(move.noteId)
      withReserveSync(file, () => {
        mkdirSync(path.dirname(file), { recursive: true })
        const start = isCutOff ? '\n' : ''
        isCutOff = true
        appendFileSync(file, `${start}${lineOf(move)}`, { mode: 0o600 })
        isCutOff = false
      })
    },
  }
}

const lineOf = (move: KeptMove) => `${JSON.stringify(move)}\n`

function readLine(line: string): KeptMove | undefined {
  try {
    return NotedMoveSchema.safeParse(JSON.parse(line)).data
  } catch {
    // The last line is empty, or a crash cut it off.
    return undefined
  }
}
