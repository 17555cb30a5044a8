import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { withReserveSync } from '@tesselwick/workspace/lib/files/reserve.ts'
import { z } from 'zod'
import { writeWholeFile } from '../write-whole-file.ts'
import { MoveTrail, type NotedMove } from './move-trail.ts'

/** `noteId` is that of another computer's note in the workspace, if the move was learned from it. */
type KeptMove = NotedMove & { noteId?: string | undefined }

/** Beyond this number, the oldest half is forgotten when the file is read next. */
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
  const moves = lines.flatMap((line) => readLine(line) ?? [])
  if (moves.length > MOST_KEPT) {
    moves.splice(0, moves.length - MOST_KEPT / 2)
    writeWholeFile(file, moves.map(lineOf).join(''))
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
