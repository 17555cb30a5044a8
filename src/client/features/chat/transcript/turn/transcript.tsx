import { useEffect, useEffectEvent, useMemo, useState } from 'react'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { LiveChatContext } from '../../../../common/files/use-host-paths.ts'
import { DrawnOrPlain } from '../../../../common/base/drawn-or-plain.tsx'
import { AgentFilesBlock, ReplyPicture } from '../../../documents/cards/index.ts'
import { FilePiecesContext, type FilePieces } from '../../../../common/markdown/contexts.ts'
import { turnText } from '../../tool-cards/plain-words.ts'
import { createInstructionsReader } from '../notes/instructions-changes.ts'
import { createFileVersionsReader, RepliedFileVersionsContext } from './replied-file-versions.tsx'
import { Stage, StageContext } from '../reveal/stage.ts'
import { type TranscriptActions, TranscriptActionsContext, useStableActions, useTranscriptActions } from './actions-context.ts'
import { leftOpen, type LeftOpen } from './left-open.ts'
import { EarlierInTheChat, OlderTurns } from './older-turns.tsx'
import { createTranscriptPlacing } from './transcript-placing.ts'
import { inheritedCount, type PlacedTurn } from './transcript-layout.ts'
import { TurnView } from './turn-view.tsx'
import { useDrawnTurns, type TurnGap } from './use-drawn-turns.ts'
import { useHeldUpTurn } from '../errors/use-held-up-turn.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import { Delayed } from '../../../../kit/ui/delayed.tsx'
import { late } from '../../../../kit/ui/late.tsx'
import { captureException } from '../../../../common/base/capture.ts'
import { ROW_WANTED_EVENT } from '../../../../kit/tools/row-wanted-event.ts'
import { useScrollOwner } from '../message-scroller/index.ts'

const OnlineRetryNotice = late(async () => (await import('../errors/message-error.tsx')).OnlineRetryNotice)
const FILE_PIECES: FilePieces = { FileImage: ReplyPicture, FilesFence: AgentFilesBlock }
const NO_TURNS: readonly string[] = []
/** For transcripts whose messages are all loaded. */
const loadNothing = () => Promise.resolve()

export type TranscriptProps = TranscriptActions & {
  chatId: string
  hasOlder: boolean
  /** A card above the reply box is waiting for the person's answer. */
  hasCard?: boolean
  isLoadingOlder: boolean
  /** Loads older turns up to the one with this message, or to the first one. */
  loadOlderThrough?: (messageId: string) => Promise<unknown>
  /** The session belongs to a task, so the messages from its chat are folded. */
  isTask?: boolean
  messages: readonly TranscriptMessage[]
  onLoadOlder: () => void
  sessionId: SessionId
  /** A replay provides a stage of its own. */
  stage?: Stage
  /** Turns that must be drawn, however far from the view they are. */
  wantedTurns?: readonly string[]
}

const WholeCopies = late(async () => (await import('./whole-copies.ts')).WholeCopies)

/** Shows a session as a conversation. Its rows are items of the surrounding message scroller. */
export function Transcript(props: TranscriptProps) {
  const { chatId, hasCard = false, hasOlder, isLoadingOlder, isRunning, isTask = false, messages, onLoadOlder, sessionId } = props
  const { loadOlderThrough = loadNothing, wantedTurns = NO_TURNS } = props
  const [own] = useState(() => new Stage())
  const actions = useStableActions(props)
  const [place] = useState(createTranscriptPlacing)
  const turns = useMemo(() => place({ hasOlder, isRunning, messages, sessionId }), [hasOlder, isRunning, messages, place, sessionId])
  const [readInstructions] = useState(createInstructionsReader)
  const changes = readInstructions(messages)
  const [readFileVersions] = useState(createFileVersionsReader)
  const history = isTask ? turns.findIndex(({ turn }) => !turn.inherited) : 0
  const inherited = history < 0 ? turns.length : history
  const [isHistoryOpen, setHistoryOpen] = useState(false)
  // Open the history if it contains a turn that the search wants.
  if (!isHistoryOpen && turns.slice(0, inherited).some(({ id }) => wantedTurns.includes(id))) setHistoryOpen(true)
  const returning = useReturningTurn(turns, loadOlderThrough)
  const pieces = useDrawnTurns(
    inherited ? turns.slice(inherited) : turns,
    returning === undefined ? wantedTurns : [...wantedTurns, returning],
  )
  const newest = turns.at(-1)?.turn
  const left = !isRunning && !hasCard && newest && leftOpen(turns)
  const draw = ({ id, turn, ...around }: PlacedTurn) => {
    const isLast = turn === newest
    return (
      <DrawnOrPlain key={id} text={() => turnText(turn)} version={turn.phase}>
        <TurnView
          {...around}
          changes={turn.opener && changes.get(turn.opener.message.id)}
          chatId={chatId}
          hasCard={isLast && hasCard}
          isLast={isLast}
          isStopTold={isTask && isLast}
          sessionId={sessionId}
          turn={turn}
        />
      </DrawnOrPlain>
    )
  }
  return (
    <StageContext value={props.stage ?? own}>
      <TranscriptActionsContext value={actions}>
        <LiveChatContext value={chatId}>
          <FilePiecesContext value={FILE_PIECES}>
            <RepliedFileVersionsContext value={readFileVersions(messages)}>
              {/*
                Each loaded page gets a new sentinel, because the reader may still be near the top after a short one. There is none while
                the earlier messages are folded: they take up no space, so the whole chat would load.
              */}
              {hasOlder && (!inherited || isHistoryOpen) && (
                <OlderTurns isLoading={isLoadingOlder} key={turns.at(0)?.turn.id} onNear={onLoadOlder} />
              )}
              {inherited > 0 && (
                <EarlierInTheChat
                  count={hasOlder ? undefined : inheritedCount(messages, sessionId)}
                  isOpen={isHistoryOpen}
                  onOpenChange={setHistoryOpen}
                >
                  {isHistoryOpen && turns.slice(0, inherited).map(draw)}
                </EarlierInTheChat>
              )}
              <WholeCopies hasOlder={hasOlder} loadThrough={loadOlderThrough} turns={turns} />
              {pieces.map((piece) => ('turn' in piece ? draw(piece) : <Gap {...piece} key={`gap:${piece.id}`} />))}
              {left && <LeftOpenRow chatId={chatId} how={left} key={newest.id} last={(newest.replies.at(-1) ?? newest).id} />}
            </RepliedFileVersionsContext>
          </FilePiecesContext>
        </LiveChatContext>
      </TranscriptActionsContext>
    </StageContext>
  )
}

/**
 * The margin cancels the column's gap, which the turns' heights already include. The browser must never use a gap to anchor its scroll
 * position.
 */
const Gap = ({ height, id }: TurnGap) => <div className="-mt-2.5 shrink-0 [overflow-anchor:none]" data-turn-gap={id} style={{ height }} />

/** How long a chat must be idle before the row appears. An agent may be about to start, or this window may not know of it yet. */
const AT_REST_MS = 1500

const WORDS: Record<LeftOpen, string> = {
  unanswered: 'This wasn’t answered.',
  'broken-off': 'This stopped before it was done.',
  'at-limit': 'The agent worked on its own for a long time, so it stopped here.',
}

/** Shown under a chat that stopped without being finished, with a button that lets the agent continue. */
function LeftOpenRow({ chatId, how, last }: { chatId: string; how: LeftOpen; last: string }) {
  const actions = useTranscriptActions()
  const heldUp = useHeldUpTurn(chatId, last)
  if (heldUp.state) return <OnlineRetryNotice leave={heldUp.leave} state={heldUp.state} />
  if (!actions?.onContinue) return null
  const { onContinue, onRunAgain } = actions
  // An unanswered message can be answered as it is, without another message.
  const goOn = how === 'unanswered' ? () => onRunAgain?.({ ifIdle: true }) : onContinue
  return (
    <Delayed ms={AT_REST_MS}>
      <div className="flex min-h-7 items-center gap-3 pt-1 text-sm text-muted-foreground select-none" data-slot="left-open" role="status">
        {WORDS[how]}
        <Button onClick={({ detail: clicks }) => clicks < 2 && goOn()} size="sm" type="button">
          Go on
        </Button>
      </div>
    </Delayed>
  )
}

/** The turn at which the reader left the transcript. When they return, it is loaded and drawn, however far up it is. */
function useReturningTurn(turns: readonly PlacedTurn[], loadThrough: (messageId: string) => Promise<unknown>): string | undefined {
  const owner = useScrollOwner()
  const [id, setId] = useState<string>()
  useEffect(() => {
    const { viewport } = owner.elements()
    const want = (event: Event) => setId((event as CustomEvent<string>).detail)
    viewport?.addEventListener(ROW_WANTED_EVENT, want)
    return () => viewport?.removeEventListener(ROW_WANTED_EVENT, want)
  }, [owner])
  const load = useEffectEvent((wanted: string) => {
    // If it can't be loaded, the reader is at the end of the transcript, and can scroll there themselves.
    if (!turns.some(({ turn }) => turn.id === wanted)) loadThrough(wanted).catch((error: unknown) => captureException(error))
  })
  useEffect(() => {
    if (id !== undefined) load(id)
  }, [id])
  return id
}
