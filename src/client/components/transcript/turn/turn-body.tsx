import { useCallback, useMemo, useState, type ReactNode, type RefObject } from 'react'
import type { ReplyEnd } from '@tesselwick/workspace/lib/transcript/reply-end.ts'
import type { Turn, TurnRow } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { cn } from '../../../lib/cn.ts'
import { MessageError } from '../errors/message-error.tsx'
import { ScrollPin } from '../message-scroller/index.ts'
import { isNoteDrawn, NoteRow } from '../notes/note-row.tsx'
import { ReplyFoot } from '../reply-footer/reply-foot.tsx'
import { AssistantMessage } from '../reveal/assistant-message.tsx'
import { settledText, useHasFoldClosed, useHeldFrom, useIsFolded, usePinnedRow } from '../turn-timing/index.ts'
import { useTranscriptActions } from './actions-context.ts'
import { ActivityView } from './activity-view.tsx'
import { AskRow } from './ask-row.tsx'
import { CommandCards } from './command-cards.tsx'
import { Fold } from './fold.tsx'
import { TaskCardRow } from './task-card-row.tsx'
import { ThinkingRow } from './thinking-row.tsx'
import { useTurnPieces } from './turn-pieces.ts'
import { WorkedRow } from './worked-row.tsx'

export type TurnBodyProps = {
  chatId: string
  /** A card over the reply box waits for the person's answer to this turn. */
  hasCard?: boolean
  isLast: boolean
  /** How the turns end that this one is the last of; missing while others carry on from it. */
  replyEnd?: ReplyEnd
  sessionId: string
  turn: Turn
}

/** All that came of what the person asked, as far as the reader has got. */
export function TurnBody({ chatId, hasCard = false, isLast, replyEnd, sessionId, turn }: TurnBodyProps) {
  const isFolded = useIsFolded(turn)
  const hasFoldClosed = useHasFoldClosed(isFolded)
  const [wasFolded] = useState(isFolded)
  const heldFrom = useHeldFrom(turn, isFolded)
  const pinned = usePinnedRow(turn, isFolded)
  const places = usePlaces()
  const onBranch = useTranscriptActions()?.onBranch
  const { RatingCard } = useTurnPieces()
  const { live, phase, rows } = turn
  // Nothing comes under words that are still coming out, what follows the rows included.
  const isHeld = heldFrom <= rows.length

  const drawn: { key: string; kind: TurnRow['kind'] | 'worked'; isAway?: boolean; content: ReactNode }[] = []
  for (const row of rows.slice(0, heldFrom)) {
    if (isFolded && row.id === turn.foldLineAt)
      drawn.push({ key: 'worked', kind: 'worked', content: <WorkedRow chatId={chatId} turn={turn} /> })
    const isAway = isFolded && turn.foldedRowIds.has(row.id)
    if ((isAway && hasFoldClosed) || !takesRoom(row)) continue
    const content = <TurnRowView chatId={chatId} hasCard={hasCard} isLast={isLast} row={row} turn={turn} />
    drawn.push({ key: row.id, kind: row.kind, isAway, content })
  }

  return (
    <div className="flex min-w-0 flex-col" data-phase={phase} data-slot="turn-body">
      {drawn.map(({ content, isAway = false, key, kind }, index) => (
        <RowPlace
          arrives={key === 'worked' && !wasFolded}
          above={spaceAbove(drawn[index - 1]?.kind, kind)}
          goesOn={kind === 'activity' && drawn[index + 1]?.kind === 'activity'}
          id={key}
          isAway={isAway}
          key={key}
          places={places}
        >
          {content}
        </RowPlace>
      ))}
      {live?.kind === 'thinking' && !isHeld && (
        <div className={cn(drawn.length > 0 && 'pt-2.5 empty:hidden')} key="thinking">
          <ThinkingRow since={live.since} thought={live.thought} />
        </div>
      )}
      {!isHeld && <CommandCards sessionId={sessionId} turn={turn} />}
      {phase !== 'working' && replyEnd?.hasFooter && !isHeld && (
        <ReplyFoot chatId={chatId} isLast={isLast} messages={replyEnd.replies} onBranch={onBranch} />
      )}
      {RatingCard && replyEnd?.ratingCard && !isHeld && <RatingCard chatId={chatId} part={replyEnd.ratingCard} />}
      <ScrollPin hold={pinned !== undefined} target={places.targetOf(pinned)} />
    </div>
  )
}

/** Rows of work stand close: they are one list. */
function spaceAbove(before: string | undefined, kind: string): string {
  if (before === undefined) return ''
  return before === 'activity' && kind === 'activity' ? 'pt-0.5' : 'pt-2.5'
}
const takesRoom = (row: TurnRow) => !((row.kind === 'note' && !isNoteDrawn(row.part)) || (row.kind === 'error' && row.draws === 'nothing'))

type Places = { register: (id: string, element: Element) => () => void; targetOf: (id: string | undefined) => RefObject<Element | null> }

/** Where the turn's rows stand, so that one of them can be held before it is drawn again. */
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
  /** The next row belongs to the same run of work. */
  goesOn: boolean
  id: string
  isAway: boolean
  places: Places
}

/** The room of one row, with the space above it: both fold away together. */
function RowPlace({ above, arrives, children, goesOn, id, isAway, places }: RowPlaceProps) {
  const ref = useCallback((element: HTMLElement | null) => (element ? places.register(id, element) : undefined), [id, places])
  return (
    <div className={cn('min-w-0', goesOn && 'group/row')}>
      <Fold arrives={arrives} className={above} isClosed={isAway} ref={ref}>
        {children}
      </Fold>
    </div>
  )
}

type TurnRowViewProps = { chatId: string; hasCard: boolean; isLast: boolean; row: TurnRow; turn: Turn }

function TurnRowView({ chatId, hasCard, isLast, row, turn }: TurnRowViewProps) {
  switch (row.kind) {
    case 'text':
      return <AssistantMessage chatId={chatId} part={settledText(row.part, turn)} />
    case 'activity': {
      const isLive = turn.live?.kind === 'activity' && turn.live.activityId === row.id
      return <ActivityView chatId={chatId} isAsking={isLive && hasCard} isLive={isLive} row={row} />
    }
    case 'ask':
      return <AskRow chatId={chatId} part={row.part} />
    case 'task':
      return <TaskCardRow from={row.from} name={row.name} sessionId={row.sessionId} startedAt={row.startedAt} />
    case 'note':
      return <NoteRow chatId={chatId} part={row.part} />
    case 'error': {
      const message = turn.replies.find(({ id }) => id === row.id)
      // Once another reply came after it there is nothing left to try again.
      const isOpen = isLast && message === turn.replies.at(-1)
      return message && <MessageError chatId={chatId} draws={row.draws} isLast={isOpen} message={message} />
    }
  }
}
