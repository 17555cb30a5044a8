import type { FileTouch } from '../../session-message/data-parts/turn-notes.ts'
import type { StepShows } from '../step-part.ts'
import type { ActivityRow, Turn, TurnStep } from '../turns/turn.ts'
import { writtenFileShows } from '../written-file.ts'
import { pageDrawsEnough } from './page-draws-enough.ts'

type WorkCardKind = 'page' | 'images' | 'generated' | 'files'
type ChangedFile = { path: string; isNew: boolean }

/** A card beside an activity's row, showing what its calls produced. */
export type WorkCard = {
  kind: WorkCardKind
  steps: TurnStep[]
  /** The file that a shell call changed, if this is that file's card. */
  changedFile?: ChangedFile
}

const KIND_BY_SHOWS: Record<StepShows['kind'], WorkCardKind> = { page: 'page', image: 'images', generated: 'generated', file: 'files' }

/** The cards of an activity, oldest first. Calls of one kind share a card, except that every file has its own. */
export function cardsOf({ steps }: Pick<ActivityRow, 'steps'>): WorkCard[] {
  const cards: WorkCard[] = []
  const started = startedOf(steps)
  for (const [at, step] of steps.entries()) {
    if (step.status === 'failed' || !started[at] || !writeShows(step)) continue
    const changedFile = step.shows ? undefined : madeFile(step)
    if (!step.shows && !changedFile) continue
    const kind = step.shows ? KIND_BY_SHOWS[step.shows.kind] : 'files'
    const last = cards.at(-1)
    if (last?.kind === kind && kind !== 'files') last.steps.push(step)
    else cards.push({ kind, steps: [step], ...(changedFile ? { changedFile } : {}) })
  }
  return cards
}

/** The file to show for a shell call: the only one that it changed, or the only web page among several. */
function madeFile({ facts }: TurnStep): ChangedFile | undefined {
  const changed = (facts?.files ?? []).filter(isShownChange)
  const pages = changed.filter(({ path }) => writtenFileShows(path) === 'page')
  const [only] = changed.length === 1 ? changed : pages.length === 1 ? pages : []
  return only && { path: only.path, isNew: only.change === 'created' }
}

const isShownChange = ({ change, path, via }: FileTouch) =>
  via === 'disk' && (change === 'created' || change === 'changed') && writtenFileShows(path) !== undefined

/** Whether a call has begun. `waits` returns whether another call of the same message must finish first. */
function hasStarted({ shows, status }: TurnStep, waits: () => boolean): boolean {
  // A page is shown as soon as there is text, even if another call is still running.
  if (shows?.kind === 'file' && shows.source !== undefined) return true
  return status !== 'queued' && (status !== 'writing' || !waits())
}

function startedOf(steps: readonly TurnStep[]): boolean[] {
  const busy = new Set<string>()
  return steps.map((step) => {
    const { messageId } = step.metadata
    const started = hasStarted(step, () => busy.has(messageId))
    if (step.status === 'running' || step.status === 'queued') busy.add(messageId)
    return started
  })
}

/** Whether a file that is being written already has something to show. Always true for other calls. */
function writeShows({ shows, status, tool }: TurnStep): boolean {
  if (tool !== 'tool-write_file' || shows?.kind !== 'file') return true
  switch (writtenFileShows(shows.path)) {
    case 'page':
      return status === 'done' || pageDrawsEnough(shows.source ?? '')
    case 'picture':
      return status === 'done'
    case 'words':
      return true
    default:
      return false
  }
}

/** The newest card of a turn's work. `ended` if it is followed by something for the person to read or answer. */
export function walkBack({ rows }: Pick<Turn, 'rows'>): WorkCard | 'ended' | undefined {
  for (const row of rows.toReversed()) {
    if (row.kind === 'task' || row.kind === 'ask' || row.kind === 'text') return 'ended'
    if (row.kind !== 'activity') continue
    const card = cardsOf(row).at(-1)
    const newest = card?.steps.at(-1)
    const after = newest ? row.steps.lastIndexOf(newest) + 1 : 0
    if (row.steps.slice(after).some(({ putsUpCard }) => putsUpCard)) return 'ended'
    if (card) return card
  }
  return undefined
}
