import { Check } from 'lucide-react'
import { useContext, useState } from 'react'
import type { TextPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { destructiveCalls, foldedActivityLines } from '@tesselwick/workspace/lib/transcript/step-lines.ts'
import { toolLook, type WorkKind } from '@tesselwick/workspace/lib/transcript/tools.ts'
import type { Turn, TurnRow } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { useReleaseAutoScroll } from '../../../../kit/tools/transcript-scroll.ts'
import { FoldedActivityView, RowLine } from '../activity-row/index.ts'
import { isNoteDrawn, NoteRow } from '../notes/note-row.tsx'
import { SessionMarkdown } from '../../../../common/markdown/session-markdown.tsx'
import { AskRow } from './ask-row.tsx'
import { FoldsOpenedByFind } from './turn-pieces.ts'

/** Stands for a finished turn's work: says how long it took and what was done. Opening it lists everything. */
export function WorkedRow({ chatId, turn }: { chatId?: string; turn: Turn }) {
  const [chosen, setChosen] = useState<boolean>()
  const isFound = useContext(FoldsOpenedByFind).has(turn.id)
  const releaseAutoScroll = useReleaseAutoScroll()
  const isOpen = chosen ?? isFound
  const toggle = () => {
    releaseAutoScroll()
    setChosen(!isOpen)
  }
  return (
    <div
      className="text-muted-foreground [&>[data-slot=row-line]>button]:text-muted-foreground [&>[data-slot=row-line]>button_.lucide-chevron-right]:opacity-100"
      data-transcript-row={`worked:${turn.id}`}
    >
      <RowLine
        isOpen={isOpen}
        label={workedLine(turn)}
        mark={
          <span className="grid size-5 place-items-center rounded-xs bg-accent">
            <Check absoluteStrokeWidth size={12} strokeWidth={1.5} />
          </span>
        }
        onClick={toggle}
      >
        {isOpen && <FoldedRows chatId={chatId} rows={turn.rows.filter((row) => turn.foldedRowIds.has(row.id) && isListed(row))} />}
      </RowLine>
    </div>
  )
}

/** Consecutive calls are close together. Rows with a heading, and rows that aren't work, are set apart. */
const FoldedRows = ({ chatId, rows }: { chatId?: string; rows: readonly TurnRow[] }) =>
  rows.map((row, index) => (
    <div
      className={cn(index > 0 && (isPlainWork(rows[index - 1]) && isPlainWork(row) ? 'pt-0.5' : 'pt-2'))}
      data-transcript-row={row.id}
      key={row.id}
    >
      <FoldedRow chatId={chatId} goesOn={isPlainWork(row) && isPlainWork(rows[index + 1])} row={row} />
    </div>
  ))
const isListed = (row: TurnRow) => (row.kind === 'note' ? isNoteDrawn(row.part) : row.kind !== 'error' && row.kind !== 'task')
const isPlainWork = (row: TurnRow | undefined) => row?.kind === 'activity' && foldedActivityLines(row).heading === undefined

function FoldedRow({ chatId, goesOn, row }: { chatId?: string; goesOn: boolean; row: TurnRow }) {
  switch (row.kind) {
    case 'activity':
      return <FoldedActivityView chatId={chatId} goesOn={goesOn} row={row} />
    case 'ask':
      return <AskRow chatId={chatId} part={row.part} />
    case 'note':
      return <NoteRow chatId={chatId} part={row.part} />
    case 'text':
      return <FoldedWords chatId={chatId} part={row.part} />
    case 'error':
    case 'task':
      return null
  }
}

/** The agent's text between two steps, a little stronger than the steps' labels. */
const FoldedWords = ({ chatId, part }: { chatId?: string; part: TextPart }) => (
  <SessionMarkdown assetVersion={part.metadata.id} chatId={chatId} className="pl-7 opacity-80" markdown={part.text} />
)

/** "Worked for 1 minute · read 6 files · looked at 2 pages". If the work has a summary, it replaces the counts. */
function workedLine({ rows, summary, workedMs }: Pick<Turn, 'rows' | 'summary' | 'workedMs'>): string {
  const acts = destructiveCalls(stepsOf(rows))
  return [`Worked for ${spokenSpan(workedMs)}`, ...acts, ...(summary ? [summary] : countedWork(rows))].join(' · ')
}

function spokenSpan(ms: number): string {
  const seconds = Math.max(1, Math.round(ms / 1000))
  const of = (count: number, unit: string) => `${count} ${unit}${count === 1 ? '' : 's'}`
  if (seconds < 60) return of(seconds, 'second')
  const minutes = Math.round(seconds / 60)
  if (minutes < 60) return of(minutes, 'minute')
  const rest = minutes % 60
  return of(Math.floor(minutes / 60), 'hour') + (rest ? ` ${of(rest, 'minute')}` : '')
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

function countedWork(rows: readonly TurnRow[]): string[] {
  const done = stepsOf(rows).filter(({ couldnt, status }) => status === 'done' && couldnt === undefined)
  return Object.entries(WORK_WORDS)
    .flatMap(([kind, [verb, one, many]]) => {
      const all = done.filter(({ tool }) => toolLook(tool).work === kind)
      const own = all.filter(({ listsFolder }) => !listsFolder)
      const folders = all.length - own.length
      const files = new Set(own.map(({ shows }) => (shows?.kind === 'file' ? shows.path : undefined)))
      // Some of these edits don't name their file, so several may belong to the same one. Count the edits instead.
      if (kind === 'edit_file' && own.length > 1 && files.has(undefined)) return [`made ${own.length} edits`]
      const count = kind === 'edit_file' ? files.size : own.length
      return [
        ...(count ? [`${verb} ${count} ${count === 1 ? one : many}`] : []),
        ...(folders ? [`looked in ${folders} ${folders === 1 ? 'folder' : 'folders'}`] : []),
      ]
    })
    .slice(0, KINDS_SAID)
}
