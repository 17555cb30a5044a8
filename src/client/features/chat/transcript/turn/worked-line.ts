import { counted } from '@tesselwick/shared/counted.ts'
import { destructiveCalls } from '@tesselwick/workspace/lib/transcript/step-lines.ts'
import { toolLook, type WorkKind } from '@tesselwick/workspace/lib/transcript/tools.ts'
import { nameOf } from '@tesselwick/workspace/lib/transcript/written-file.ts'
import type { Turn, TurnRow, TurnStep } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { isWarned } from '../activity-row/step-mark.tsx'

type WorkedLine = {
  /** Nothing that the agent tried has worked, or a change has failed for good. */
  hasFailed: boolean
  label: string
}

/**
 * "Worked for 1 minute · read 6 files · looked at 2 pages". If the work has a summary, it replaces the counts. Only what worked is counted,
 * unless nothing did. Changes that failed for good are named, and then the summary is left out, because it may claim them. `changed` says how
 * many files the turn has changed, by whatever means: "4 files".
 */
export function workedLine({ rows, summary, workedMs }: Pick<Turn, 'rows' | 'summary' | 'workedMs'>, changed?: string): WorkedLine {
  const steps = stepsOf(rows)
  const tried = steps.filter(({ status, tool }) => toolLook(tool).work !== undefined && (status === 'done' || status === 'failed'))
  const worked = tried.filter((step) => step.status === 'done' && !isFailure(step))
  const failed = worked.length ? tried.filter((step, index) => isLostChange(step, tried.slice(index + 1))) : tried.filter(isFailure)
  const counts = () => countedWork(worked, changed).slice(0, failed.length ? KINDS_SAID - 1 : KINDS_SAID)
  const done = summary && !failed.length ? [summary] : [...counts(), ...failedWork(failed)]
  return {
    hasFailed: failed.length > 0,
    label: [`Worked for ${spokenSpan(workedMs)}`, ...destructiveCalls(steps), ...done].join(' · '),
  }
}

const isFailure = (step: TurnStep) => isWarned(step) || step.couldnt !== undefined

/** Whether a step was to change something and failed, and no later step made up for it. */
function isLostChange(step: TurnStep, later: readonly TurnStep[]): boolean {
  return isFailure(step) && isChange(step) && !later.some((other) => !isFailure(other) && isChange(other) && makesUpFor(other, step))
}

const CHANGING: ReadonlySet<WorkKind | undefined> = new Set<WorkKind>(['bash', 'edit_file', 'generate_image'])
const isChange = ({ onlyReads, tool }: TurnStep) => CHANGING.has(toolLook(tool).work) && !onlyReads

/** A file may be written by other means, and at another place than the first that the agent tried. */
function makesUpFor(other: TurnStep, { activity, changes, tool }: TurnStep): boolean {
  if (changes === undefined) return other.tool === tool && other.activity === activity
  return other.changes === changes || other.facts?.files.some(({ change, path }) => change !== 'read' && nameOf(path) === changes) === true
}

function spokenSpan(ms: number): string {
  const seconds = Math.max(1, Math.round(ms / 1000))
  if (seconds < 60) return counted(seconds, 'second')
  const minutes = Math.round(seconds / 60)
  if (minutes < 60) return counted(minutes, 'minute')
  const rest = minutes % 60
  return counted(Math.floor(minutes / 60), 'hour') + (rest ? ` ${counted(rest, 'minute')}` : '')
}

const WORK_WORDS: Record<WorkKind, [verb: string, one: string, many: string]> = {
  read_file: ['read', 'file', 'files'],
  edit_file: ['changed', 'file', 'files'],
  web_search: ['searched', 'time', 'times'],
  web_fetch: ['looked at', 'page', 'pages'],
  bash: ['ran', 'command', 'commands'],
  generate_image: ['made', 'image', 'images'],
  load_skill: ['used', 'skill', 'skills'],
}
const KINDS_SAID = 3

const stepsOf = (rows: readonly TurnRow[]) => rows.flatMap((row) => (row.kind === 'activity' ? row.steps : []))

function failedWork(failed: readonly TurnStep[]): string[] {
  const commands = failed.filter(({ tool }) => toolLook(tool).work === 'bash').length
  const others = failed.flatMap(({ changes, tool }) =>
    changes ? `couldn’t change ${changes}` : (toolLook(tool).failedLabel?.replace(/^./, (letter) => letter.toLowerCase()) ?? []),
  )
  return [...(commands ? [`${commands} ${commands === 1 ? 'command' : 'commands'} failed`] : []), ...new Set(others)].slice(0, KINDS_SAID)
}

function countedWork(done: readonly TurnStep[], changed: string | undefined): string[] {
  return Object.entries(WORK_WORDS)
    .flatMap(([kind, [verb, one, many]]) => {
      if (kind === 'edit_file' && changed) return [`${verb} ${changed}`]
      const all = done.filter(({ tool }) => toolLook(tool).work === kind)
      const own = all.filter(({ listsFolder }) => !listsFolder)
      const folders = all.length - own.length
      const files = new Set(own.map(({ shows }) => (shows?.kind === 'file' ? shows.path : undefined)))
      // Some of these edits don't name their file, so several may belong to the same one.
      if (kind === 'edit_file' && own.length > 1 && files.has(undefined)) return [`${verb} ${many}`]
      const count = kind === 'edit_file' ? files.size : own.length
      return [
        ...(count ? [`${verb} ${count} ${count === 1 ? one : many}`] : []),
        ...(folders ? [`looked in ${folders} ${folders === 1 ? 'folder' : 'folders'}`] : []),
      ]
    })
    .slice(0, KINDS_SAID)
}
