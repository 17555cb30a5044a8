import { useMemo, useState } from 'react'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { LiveChatContext } from '../../../hooks/use-host-paths.ts'
import { DrawnOrPlain } from '../../drawn-or-plain.tsx'
import { AgentFilesBlock, ReplyPicture } from '../../file-cards/index.ts'
import { FilePiecesContext, type FilePieces } from '../../markdown/contexts.ts'
import { turnWords } from '../../message-part/plain-words.ts'
import { createInstructionsReader } from '../notes/instructions-changes.ts'
import { createFileVersionsReader, RepliedFileVersionsContext } from './replied-file-versions.tsx'
import { Stage, StageContext } from '../reveal/stage.ts'
import { TranscriptActionsContext, useStableActions, type TranscriptActions } from './actions-context.ts'
import { LeftOpenRow } from './left-open-row.tsx'
import { leftOpen } from './left-open.ts'
import { EarlierInTheChat, OlderTurns } from './older-turns.tsx'
import { createTranscriptPlacing } from './transcript-placing.ts'
import { inheritedCount, type PlacedTurn } from './transcript-layout.ts'
import { TurnView } from './turn-view.tsx'
import { useDrawnTurns, type TurnGap } from './use-drawn-turns.ts'
import { useReturningTurn } from './use-returning-turn.ts'
import { useWholeCopies } from './use-whole-copies.ts'

const FILE_PIECES: FilePieces = { FileImage: ReplyPicture, FilesFence: AgentFilesBlock }
const NO_TURNS: readonly string[] = []
/** Where all messages are held. */
const loadNothing = () => Promise.resolve()

export type TranscriptProps = TranscriptActions & {
  chatId: string
  hasOlder: boolean
  /** A card over the reply box waits for the person's answer. */
  hasCard?: boolean
  isLoadingOlder: boolean
  /** Reads older turns up to the one with a message, or to the first. */
  loadOlderThrough?: (messageId: string) => Promise<unknown>
  /** The session is a task's: what it has from its chat is folded. */
  isTask?: boolean
  messages: readonly TranscriptMessage[]
  onLoadOlder: () => void
  sessionId: SessionId
  /** A replay draws on a stage of its own. */
  stage?: Stage
  /** Turns that are drawn however far from the view they are. */
  wantedTurns?: readonly string[]
}

/** A session as a conversation. Its rows are items of the message scroller around it. */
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
  // What is looked for may stand in there.
  if (!isHistoryOpen && turns.slice(0, inherited).some(({ id }) => wantedTurns.includes(id))) setHistoryOpen(true)
  const returning = useReturningTurn(turns, loadOlderThrough)
  const pieces = useDrawnTurns(
    inherited ? turns.slice(inherited) : turns,
    returning === undefined ? wantedTurns : [...wantedTurns, returning],
  )
  useWholeCopies({ hasOlder, loadThrough: loadOlderThrough, turns })
  const newest = turns.at(-1)?.turn
  const left = !isRunning && !hasCard && newest && leftOpen(newest)
  const draw = ({ id, turn, ...around }: PlacedTurn) => {
    const isLast = turn === newest
    return (
      <DrawnOrPlain key={id} text={() => turnWords(turn)} version={turn.phase}>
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
                Each page that lands has a sentinel of its own: above a short one the reader is near at once. Folded turns take no room,
                so that the whole chat would come above them.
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
              {pieces.map((piece) => ('turn' in piece ? draw(piece) : <Gap {...piece} key={`gap:${piece.id}`} />))}
              {left && <LeftOpenRow how={left} key={newest.id} />}
            </RepliedFileVersionsContext>
          </FilePiecesContext>
        </LiveChatContext>
      </TranscriptActionsContext>
    </StageContext>
  )
}

/** It takes in the column's own space above it, as the turns' heights do. The browser is never to hold the view by it. */
const Gap = ({ height, id }: TurnGap) => <div className="-mt-2.5 shrink-0 [overflow-anchor:none]" data-turn-gap={id} style={{ height }} />
