import { rmSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { z } from 'zod'
import { writeWholeFile } from '../base/files/write-whole-file.ts'
import type { UpgradeFacts } from './facts.ts'
import type { Move } from './stored-paths.ts'

/** The file in the machine folder that lists current moves of files to which the app may have stored paths. */
const NOTED_NAME = 'upgrade-moves.json'
const MovesSchema = z.array(z.object({ from: z.string(), to: z.string() }))

/**
 * Updates stored paths after their files have moved, even if a launch is killed in between. Moves are recorded before they are made, and
 * stay recorded until the paths are updated.
 */
export function createNotedMoves(machineDir: string, rewrite: UpgradeFacts['rewriteStoredPaths']) {
  const file = path.join(machineDir, NOTED_NAME)
  const read = readJsonRecordSync(file)
  let noted: Move[] = (read.kind === 'read' && MovesSchema.safeParse(read.record.moves).data) || []
  return {
    noteMoves(moves: readonly Move[]) {
      // The newest come first, because a killed launch may not have made its move, and that place may have been taken since.
      noted = [...moves.map(({ from, to }) => ({ from, to })), ...noted]
      writeWholeFile(file, JSON.stringify({ moves: noted }))
    },
    rewriteStoredPaths(moves: readonly Move[]): string[] {
      if (!noted.length && !moves.length) return []
      const lines = rewrite([...moves, ...noted])
      noted = []
      rmSync(file, { force: true })
      return lines
    },
  }
}
