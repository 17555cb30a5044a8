import { rmSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { z } from 'zod'
import { writeWholeFile } from '../base/files/write-whole-file.ts'
import type { UpgradeFacts } from './facts.ts'
import type { Move } from './stored-paths.ts'

/** In the machine folder while things move of which the app may have stored paths. */
const NOTED_NAME = 'upgrade-moves.json'
const MovesSchema = z.array(z.object({ from: z.string(), to: z.string() }))

/**
 * Writes stored paths where their files went, also those of a launch that was killed between the two: what moves is noted first, and
 * stays noted until the paths are written.
 */
export function createNotedMoves(machineDir: string, rewrite: UpgradeFacts['rewriteStoredPaths']) {
  const file = path.join(machineDir, NOTED_NAME)
  const read = readJsonRecordSync(file)
  let noted: Move[] = (read.kind === 'read' && MovesSchema.safeParse(read.record.moves).data) || []
  return {
    noteMoves(moves: readonly Move[]) {
      // The newest first: where a killed launch did not come to move something, its place there may have been taken since.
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
