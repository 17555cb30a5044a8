/*
 * Draws one line for a finished turn's work and, while open, the rows folded into it. `workedLine`
 * supplies the label and whether the mark is a warning or a check. The open state comes from the
 * person's last click or, before any click, from whether a find has hit this turn. Folded rows
 * pass through `isListed` before they reach `FoldedRows`, which spaces them and hands each to the
 * view for its kind.
 */
import { Check } from 'lucide-react'
import { useContext, useState } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { TextPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { foldedActivityLines } from '@tesselwick/workspace/lib/transcript/step-lines.ts'
import type { Turn, TurnRow } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { useReleaseAutoScroll } from '../../../../kit/tools/transcript-scroll.ts'
import { FoldedActivityView, RowLine } from '../activity-row/index.ts'
import { isNoteDrawn, NoteRow } from '../notes/note-row.tsx'
import { SessionMarkdown } from '../../../../common/markdown/session-markdown.tsx'
import { WarningMark } from '../../../../kit/ui/warning-mark.tsx'
import { useChangedThings } from '../undo/use-undoable-replies.ts'
import { AskRow } from './ask-row.tsx'
import { FoldsOpenedByFind, useTurnPieces } from './turn-pieces.ts'
import { workedLine } from './worked-line.ts'

/** Stands for a finished turn's work: says how long it took and what was done. Opening it lists everything. */
export function WorkedRow({ chatId, turn }: { chatId?: string; turn: Turn }) {
  // Undefined until the first click. From then on the person's choice outweighs the find, so a row
  // they closed stays closed even if the turn is among the found ones.
  const [chosen, setChosen] = useState<boolean>()
  const isFound = useContext(FoldsOpenedByFind).has(turn.id)
  const releaseAutoScroll = useReleaseAutoScroll()
  const isOpen = chosen ?? isFound
  // The text from `useChangedThings` takes the place of the count of edit steps. It goes unused if
  // the label shows the turn's summary.
  const { hasFailed, label } = workedLine(turn, useChangedThings(chatId, turn.replies))
  const { OvertakenAnswers } = useTurnPieces()
  // Only choice questions that are folded away count. Their answers are drawn below the line while
  // it is closed; once it is open, the list has the ask rows themselves.
  const questions = turn.rows.flatMap((row) =>
    row.kind === 'ask' && row.part.type === 'tool-choose' && turn.foldedRowIds.has(row.id) ? [row.part.metadata.id] : [],
  )
  const toggle = () => {
    releaseAutoScroll()
    // Flips what is shown, not `chosen`. If a find opened the row, `chosen` is still undefined and
    // `isOpen` is true, so the first click stores false and closes it.
    setChosen(!isOpen)
  }
  return (
    <div
      className="text-muted-foreground [&>[data-slot=row-line]>button]:text-muted-foreground [&>[data-slot=row-line]>button_.lucide-chevron-right]:opacity-100"
      data-transcript-row={`worked:${turn.id}`}
    >
      <RowLine
        isOpen={isOpen}
        label={label}
        mark={
          hasFailed ? (
            <WarningMark />
          ) : (
            <span className="grid size-5 place-items-center rounded-xs bg-accent">
              <Check absoluteStrokeWidth size={12} strokeWidth={1.5} />
            </span>
          )
        }
        onClick={toggle}
      >
        {isOpen && <FoldedRows chatId={chatId} rows={turn.rows.filter((row) => turn.foldedRowIds.has(row.id) && isListed(row))} />}
      </RowLine>
      {OvertakenAnswers && chatId && !isOpen && questions.length > 0 && (
        <OvertakenAnswers chatId={chatId as ChatId} questions={questions} />
      )}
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
/**
 * `FoldedRow` draws nothing for errors and tasks. Left in the list, they would add an empty padded
 * wrapper and break up the close spacing of the calls around them.
 */
const isListed = (row: TurnRow) => (row.kind === 'note' ? isNoteDrawn(row.part) : row.kind !== 'error' && row.kind !== 'task')
/**
 * Takes undefined because `FoldedRows` also asks about the row after the last one, which makes
 * `goesOn` false there.
 */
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
