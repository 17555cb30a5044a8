import { useCallback, useMemo, useState, type ReactNode, type RefObject } from 'react'
import { stoppedBy } from '@tesselwick/workspace/lib/transcript/error-outcome.ts'
import type { ReplyEnd } from '@tesselwick/workspace/lib/transcript/reply-end.ts'
import type { Turn, TurnRow } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { DrawnOrPlain } from '../../../../common/base/drawn-or-plain.tsx'
import { late } from '../../../../kit/ui/late.tsx'
import { turnRowText } from '../../tool-cards/plain-words.ts'
import { StoppedLine } from '../../tasks/stopped-line.tsx'
import { ScrollPin } from '../message-scroller/index.ts'
import { isNoteDrawn, NoteRow } from '../notes/note-row.tsx'
import { ReplyFoot } from '../reply-footer/reply-foot.tsx'
import { AssistantMessage } from '../reveal/assistant-message.tsx'
import { settledText, useHasFoldClosed, useHeldFrom, useIsFolded, usePinnedRow } from '../turn-timing/index.ts'
import { useTranscriptActions } from './actions-context.ts'
import { ActivityView } from './activity-view.tsx'
import { AskRow } from './ask-row.tsx'
import { CommandCards } from './command-cards.tsx'
import { DiskWaitRow, useDiskWait } from './disk-wait-row.tsx'
import { Fold } from './fold.tsx'
import { TaskCardRow } from './task-card-row.tsx'
import { ThinkingRow } from './thinking-row.tsx'
import { useTurnPieces } from './turn-pieces.ts'
import { isSilence, useThinking } from './use-thinking.ts'
import { BusyRow, WAITING_FOR_ANSWER, WaitingRow } from './waiting-row.tsx'
import { WorkedRow } from './worked-row.tsx'

const MessageError = late(async () => (await import('../errors/message-error.tsx')).MessageError)

export type TurnBodyProps = {
  chatId: string
  /** The turn continues the one above it. */
  carriesOn?: boolean
  /** A card above the reply box is waiting for the person's answer to this turn. */
  hasCard?: boolean
  isLast: boolean
  /** Another place already says who stopped the turn. */
  isStopTold?: boolean
  /** What to show at the end of a reply. Missing if the next turn continues it. */
  replyEnd?: ReplyEnd
  sessionId: string
  turn: Turn
}

/** Everything that followed a message from the person, as far as it has been revealed. */
export function TurnBody({ carriesOn = false, chatId, hasCard = false, isLast, isStopTold, replyEnd, sessionId, turn }: TurnBodyProps) {
  const actions = useTranscriptActions()
  const isFolded = useIsFolded(turn)
  const hasFoldClosed = useHasFoldClosed(isFolded)
  const [wasFolded] = useState(isFolded)
  const heldFrom = useHeldFrom(turn, isFolded)
  const pinned = usePinnedRow(turn, isFolded)
  const places = usePlaces()
  const { RatingCard, UndoReplyFiles } = useTurnPieces()
  const { phase, rows } = turn
  const reached = rows.slice(0, heldFrom)
  const thinking = useThinking(turn, rows.at(heldFrom)?.kind === 'text')
  const diskWait = useDiskWait()
  const waitsForDisk = diskWait !== undefined && phase === 'working' && isLast && turn.live?.kind !== 'writing'
  // Nothing may appear below a text that is still being revealed, including what follows the rows.
  const isHeld = heldFrom <= rows.length

  // A card may also be there while the agent continues with something else.
  const asking = hasCard && phase === 'done' ? rows.findLast(({ kind }) => kind !== 'note') : undefined

  // The agent is still busy with an earlier turn.
  const isWaiting = isLast && phase !== 'working' && actions?.isRunning === true

  const lastRow = rows.findLast(({ kind }) => kind !== 'note')
  const stopped = isHeld || isStopTold ? undefined : stoppedBy(turn)
  const drawn: { key: string; row?: TurnRow; isAway?: boolean }[] = []
  for (const row of reached) {
    if (isFolded && row.id === turn.foldLineAt) drawn.push({ key: 'worked' })
    const isAway = isFolded && turn.foldedRowIds.has(row.id)
    if ((isAway && hasFoldClosed) || !takesRoom(row, turn)) continue
    drawn.push({ key: row.id, row, isAway })
  }

  return (
    <div className="flex min-w-0 flex-col" data-phase={phase} data-slot="turn-body">
      {drawn.map(({ isAway = false, key, row }, index) => {
        const isFirst = index === 0 && !carriesOn
        const followsWork = row?.kind === 'activity' && drawn[index - 1]?.row?.kind === 'activity'
        const goesOn = row?.kind === 'activity' && drawn[index + 1]?.row?.kind === 'activity'
        return (
          <RowPlace
            // Rows of work are close together, because they form a list.
            above={isFirst ? '' : followsWork ? 'pt-0.5' : 'pt-2.5'}
            arrives={row === undefined && !wasFolded}
            id={key}
            isAway={isAway}
            key={key}
            places={places}
            row={row?.id}
          >
            {row ? (
              <DrawnOrPlain text={() => turnRowText(row)} version={phase}>
                <TurnRowView
                  chatId={chatId}
                  goesOn={goesOn}
                  isAsking={row === asking}
                  isLast={isLast}
                  isPassed={row !== lastRow}
                  row={row}
                  turn={turn}
                  waitsForDisk={waitsForDisk}
                />
              </DrawnOrPlain>
            ) : (
              <WorkedRow chatId={chatId} turn={turn} />
            )}
          </RowPlace>
        )
      })}
      {waitsForDisk && !isHeld && (
        <div className={cn((drawn.length > 0 || carriesOn) && 'pt-2.5')}>
          <DiskWaitRow why={diskWait} />
        </div>
      )}
      {thinking && !waitsForDisk && (thinking.isOver || isSilence(thinking.waitsFor) || !isHeld) && (
        <div className={cn((drawn.length > 0 || carriesOn) && 'pt-2.5 empty:hidden')} key="thinking">
          <ThinkingRow {...thinking} />
        </div>
      )}
      {isWaiting && <BusyRow />}
      {stopped && (
        <div className={cn(drawn.length > 0 && 'pt-2.5')}>
          <StoppedLine>{stopped}</StoppedLine>
        </div>
      )}
      <CommandCards endedAt={turn.endedAt} rows={reached} sessionId={sessionId} />
      {phase !== 'working' && replyEnd?.hasFooter && !isHeld && (
        <ReplyFoot chatId={chatId} isLast={isLast} messages={replyEnd.replies} onBranch={actions?.onBranch} />
      )}
      {/* A reply that failed or was stopped has no footer, but its file changes can still be undone. */}
      {UndoReplyFiles && phase !== 'working' && replyEnd && !replyEnd.hasFooter && !isHeld && (
        <div className={cn('-ml-0.5 flex h-7.5 items-center pt-1 empty:hidden', !isLast && '-mb-7.5')}>
          <UndoReplyFiles chatId={chatId} messages={replyEnd.replies} />
        </div>
      )}
      {/* Reserves space for the footer, so that nothing moves when it appears at the end of the reply. */}
      {isLast && (phase === 'working' || isWaiting || isHeld) && <div aria-hidden className="h-7.5" />}
      {RatingCard && replyEnd?.ratingCard && !isHeld && (
        // An earlier reply's buttons don't add any space of their own.
        <div className={cn('empty:hidden', !isLast && 'pt-7.5')}>
          <RatingCard chatId={chatId} part={replyEnd.ratingCard} />
        </div>
      )}
      <ScrollPin hold={pinned !== undefined} target={places.targetOf(pinned)} />
    </div>
  )
}

function takesRoom(row: TurnRow, { phase }: Turn): boolean {
  if (row.kind === 'note') return isNoteDrawn(row.part)
  if (row.kind === 'error') return row.draws !== 'nothing'
  // The question's card appears above the reply box as soon as it is written.
  return !(phase === 'working' && isOpenQuestion(row))
}
const isOpenQuestion = (row: TurnRow) => row.kind === 'ask' && row.isOpen && row.part.type === 'tool-choose'

type Places = { register: (id: string, element: Element) => () => void; targetOf: (id: string | undefined) => RefObject<Element | null> }

/** The elements of a turn's rows, so that one of them can be held in place before the next render. */
function usePlaces(): Places {
  const [elements] = useState(() => new Map<string, Element>())
  return useMemo(
    () => ({
      register: (id, element) => {
        elements.set(id, element)
        return () => {
          if (elements.get(id) === element) elements.delete(id)
        }
      },
      targetOf: (id) => ({
        get current() {
          return (id !== undefined && elements.get(id)) || null
        },
      }),
    }),
    [elements],
  )
}

type RowPlaceProps = {
  above: string
  arrives: boolean
  children: ReactNode
  id: string
  isAway: boolean
  places: Places
  row: string | undefined
}

/** Contains one row and the space above it, so that both fold away together. */
function RowPlace({ above, arrives, children, id, isAway, places, row }: RowPlaceProps) {
  const ref = useCallback((element: HTMLElement | null) => (element ? places.register(id, element) : undefined), [id, places])
  return (
    // A failure that is being retried draws nothing, and takes no space.
    <Fold arrives={arrives} className={cn(above, 'empty:pt-0')} data-transcript-row={row} isClosed={isAway} ref={ref}>
      {children}
    </Fold>
  )
}

type TurnRowViewProps = {
  chatId: string
  /** More work follows the row. */
  goesOn: boolean
  /** The agent stopped at this row, and is waiting for the person. */
  isAsking: boolean
  isLast: boolean
  /** The agent has moved on since this row. */
  isPassed: boolean
  row: TurnRow
  turn: Turn
  waitsForDisk: boolean
}

function TurnRowView({ chatId, goesOn, isAsking, isLast, isPassed, row, turn, waitsForDisk }: TurnRowViewProps) {
  switch (row.kind) {
    case 'text':
      return <AssistantMessage chatId={chatId} part={settledText(row.part, turn)} />
    case 'activity': {
      const isLive = turn.live?.kind === 'activity' && turn.live.activityId === row.id
      const waits = isAsking ? WAITING_FOR_ANSWER : isLive && waitsForDisk ? 'Waiting' : undefined
      return <ActivityView chatId={chatId} goesOn={goesOn} isLive={isLive || isAsking} isPassed={isPassed} row={row} waits={waits} />
    }
    case 'ask':
      return isAsking && isOpenQuestion(row) ? <WaitingRow /> : <AskRow chatId={chatId} part={row.part} />
    case 'task':
      return <TaskCardRow from={row.from} name={row.name} sessionId={row.sessionId} startedAt={row.startedAt} />
    case 'note':
      return <NoteRow chatId={chatId} part={row.part} />
    case 'error': {
      const message = turn.replies.find(({ id }) => id === row.id)
      // The agent may have answered news since. Nothing else follows a failure that is still shown.
      const isNewest = message === turn.replies.at(-1)
      const isOpen = isLast && (isNewest || (turn.phase !== 'working' && row === turn.rows.findLast(({ kind }) => kind === 'error')))
      return message && <MessageError chatId={chatId} draws={row.draws} isLast={isOpen} message={message} />
    }
  }
}
