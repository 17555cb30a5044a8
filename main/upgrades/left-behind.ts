import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { z } from 'zod'
import { writeWholeFile } from '../base/files/write-whole-file.ts'
import type { Left } from './report.ts'

// The one list of what upgrades and moves of a workspace couldn't bring over. The bell and Settings show it. It is kept with this computer's
// data about the workspace. Nothing on it may be offered for deletion.

const LeftSchema = z.object({ where: z.string(), reason: z.string(), name: z.string().optional(), stamp: z.string().optional() })
const PartSchema = z.object({
  /** When something new was last left. */
  at: z.number(),
  left: z.array(LeftSchema),
})
const LeftBehindSchema = z.object({ move: PartSchema.optional().catch(undefined), upgrade: PartSchema.optional().catch(undefined) })

type Keeping = {
  machineDir: string
  /** Each of the two replaces only its own part of the list. */
  by: 'move' | 'upgrade'
  left: readonly Left[]
  now?: number
}

/** Replaces what was left behind by what still is. Each launch calls this, so what was brought over disappears from the list. */
export function keepLeftBehind({ by, left, machineDir, now = Date.now() }: Keeping): void {
  const all = readParts(machineDir)
  const before = all[by]
  const places = new Map(left.toReversed().map((each) => [each.where, LeftSchema.parse(each)]))
  const after = Array.from(places.values()).toReversed()
  if (isDeepStrictEqual(before?.left ?? [], after)) return
  const known = new Set(before?.left.map(({ where }) => where))
  const at = before && after.every(({ where }) => known.has(where)) ? before.at : now
  const changed = { ...all, [by]: after.length ? { at, left: after } : undefined }
  writeWholeFile(fileIn(machineDir), `${JSON.stringify(changed, null, 2)}\n`)
}

/** What is left behind, and when something new last was. */
export function readLeftBehind(machineDir: string): { at: number; left: Left[] } {
  const parts = Object.values(readParts(machineDir)).filter((part) => part !== undefined)
  return { at: Math.max(0, ...parts.map(({ at }) => at)), left: parts.flatMap(({ left }) => left) }
}

const fileIn = (machineDir: string) => path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.leftBehind)

/** A damaged list counts as empty, because every launch makes it anew. */
function readParts(machineDir: string): z.infer<typeof LeftBehindSchema> {
  const read = readJsonRecordSync(fileIn(machineDir))
  return LeftBehindSchema.parse(read.kind === 'read' ? read.record : {})
}
