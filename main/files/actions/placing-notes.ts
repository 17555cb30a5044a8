import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { processMark, runningPid } from '@tesselwick/shared/processes/running-process.ts'
import { z } from 'zod'
import type { AtStake, EndingScope } from '../../../src/shared/at-stake-words.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from '../../base/files/own-data.ts'

const JobSchema = z.object({ folder: z.string(), op: z.enum(['copy', 'move']), paths: z.array(z.string()) })
type Job = z.infer<typeof JobSchema>
const NoteSchema = JobSchema.extend({ process: z.string() })

/** Copying or moving that ended with the app: the paths of what is in its new place, and of what isn't. */
export type CutOffPlacing = Omit<Job, 'paths'> & { placed: string[]; missing: string[] }

export type PlacingNotes = {
  begin(job: Omit<Job, 'paths'> & { paths: readonly string[] }): { placed(source: string): void; end(): void }
  /** What is being copied or moved now. */
  holds(scope: EndingScope): AtStake[]
  /** What was cut off when an earlier run of the app ended. Each is returned once. */
  takeCutOff(): CutOffPlacing[]
}

/**
 * Notes what is being copied and moved, so that the next start can tell what is missing if the app ends meanwhile. Each job has a file: its
 * first line describes it, and one line follows for each thing that is in its new place. Nothing waits for the disk to confirm these lines.
 */
export function createPlacingNotes(folder: () => string): PlacingNotes {
  /** The paths of each job that aren't in their new place yet. */
  const underWay = new Set<Set<string>>()
  const capture = captureFor('placing-notes')
  /** Without its note, a job is merely not told of if it is cut off. */
  function tried(write: () => void) {
    try {
      write()
    } catch (error) {
      capture(error)
    }
  }
  return {
    begin({ paths, ...where }) {
      const job = { ...where, paths: Array.from(paths) } satisfies Job
      const left = new Set(job.paths)
      const file = path.join(folder(), `${randomUUID()}.jsonl`)
      underWay.add(left)
      tried(() => {
        mkdirSync(folder(), { recursive: true })
        writeFileSync(file, `${JSON.stringify({ ...job, process: processMark() })}\n`)
      })
      return {
        placed(source) {
          left.delete(source)
          tried(() => writeFileSync(file, `${JSON.stringify(source)}\n`, { flag: 'a' }))
        },
        end() {
          underWay.delete(left)
          tried(() => rmSync(file, { force: true }))
        },
      }
    },
    holds: ({ kind }) =>
      (kind === 'app' ? Array.from(underWay) : []).flatMap((left) =>
        Array.from(left, (at) => ({ kind: 'copying', name: path.basename(at), fate: 'continues' })),
      ),
    takeCutOff() {
      const cutOff: CutOffPlacing[] = []
      tried(() => {
        mkdirSync(folder(), { recursive: true })
        for (const name of readdirSync(folder())) {
          const file = path.join(folder(), name)
          const read = readNote(file)
          if (read && runningPid(read.process) !== undefined) continue
          rmSync(file, { force: true })
          if (read?.missing.length) cutOff.push({ folder: read.folder, op: read.op, placed: read.placed, missing: read.missing })
        }
      })
      return cutOff
    },
  }
}

/** Undefined if the note itself was cut off, before anything was copied, or if a power cut has spoilt it. */
function readNote(file: string): (CutOffPlacing & { process: string }) | undefined {
  const [first, ...lines] = readFileSync(file, 'utf8').split('\n').slice(0, -1)
  const note = first === undefined ? undefined : NoteSchema.safeParse(jsonOf(first)).data
  if (!note) return undefined
  const placed = new Set(lines.map(jsonOf))
  return { ...note, placed: note.paths.filter((at) => placed.has(at)), missing: note.paths.filter((at) => !placed.has(at)) }
}
