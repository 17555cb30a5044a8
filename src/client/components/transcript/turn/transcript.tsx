import { useMemo, useState } from 'react'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { turnsOf, type TurnCache } from '@tesselwick/workspace/lib/transcript/turns/turns.ts'
import { LiveChatContext } from '../../../hooks/use-host-paths.ts'
import { shareEqualDeep } from '../../../lib/share-equal-deep.ts'
import { AgentFilesBlock } from '../../file-cards/index.ts'
import { FilePiecesContext, type FilePieces } from '../../markdown/contexts.ts'
import type { ChatSeparator } from '../notes/separator.tsx'
import { Stage, StageContext } from '../reveal/stage.ts'
import { TranscriptActionsContext, useStableActions, type TranscriptActions } from './actions-context.ts'
import { EarlierInTheChat, OlderTurns } from './older-turns.tsx'
import { inheritedCount, placeTurns, type PlacedTurn } from './transcript-layout.ts'
import { TurnView } from './turn-view.tsx'
import { useDrawnTurns, type TurnGap } from './use-drawn-turns.ts'

const FILE_PIECES: FilePieces = { FilesFence: AgentFilesBlock }

export type TranscriptProps = TranscriptActions & {
  chatId: string
  hasOlder: boolean
  /** A card over the reply box waits for the person's answer. */
  hasCard?: boolean
  isLoadingOlder: boolean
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
  const { chatId, hasCard = false, hasOlder, isLoadingOlder, isTask = false, messages, onLoadOlder, sessionId } = props
  const [own] = useState(() => new Stage())
  const actions = useStableActions(props)
  const turns = usePlacedTurns(props)
  const history = isTask ? turns.findIndex(({ turn }) => !turn.inherited) : 0
  const inherited = history < 0 ? turns.length : history
  const pieces = useDrawnTurns(turns.slice(inherited), props.wantedTurns)
  const draw = ({ turn, ...place }: PlacedTurn) => {
    const isLast = turn === turns.at(-1)?.turn
    return (
      <TurnView {...place} chatId={chatId} hasCard={isLast && hasCard} isLast={isLast} key={turn.id} sessionId={sessionId} turn={turn} />
    )
  }
  return (
    <StageContext value={props.stage ?? own}>
      <TranscriptActionsContext value={actions}>
        <LiveChatContext value={chatId}>
          <FilePiecesContext value={FILE_PIECES}>
            {/* Each page that lands has a sentinel of its own: above a short one the reader is near at once. */}
            {hasOlder && <OlderTurns isLoading={isLoadingOlder} key={turns.at(0)?.turn.id} onNear={onLoadOlder} />}
            {inherited > 0 && (
              <EarlierInTheChat count={inheritedCount(messages, sessionId)}>{turns.slice(0, inherited).map(draw)}</EarlierInTheChat>
            )}
            {pieces.map((piece) => ('turn' in piece ? draw(piece) : <Gap {...piece} key={`gap:${piece.id}`} />))}
          </FilePiecesContext>
        </LiveChatContext>
      </TranscriptActionsContext>
    </StageContext>
  )
}

/** It takes in the column's own space above it, as the turns' heights do. The browser is never to hold the view by it. */
const Gap = ({ height, id }: TurnGap) => <div className="-mt-2.5 shrink-0 [overflow-anchor:none]" data-turn-gap={id} style={{ height }} />

/** A piece of a reply makes one turn anew; all others stay the objects they were, with what stands around them. */
function usePlacedTurns({ hasOlder, isRunning, messages, sessionId }: TranscriptProps): PlacedTurn[] {
  const [cache] = useState<TurnCache>(() => new Map())
  const [separators] = useState(() => new Map<string, ChatSeparator>())
  return useMemo(
    () =>
      placeTurns(turnsOf(messages, { isRunning, sessionId }, cache), { hasOlder }).map(({ separator, ...place }) => {
        if (!separator) return place
        const kept = shareEqualDeep(separators.get(place.turn.id), separator)
        separators.set(place.turn.id, kept)
        return { ...place, separator: kept }
      }),
    [cache, hasOlder, isRunning, messages, separators, sessionId],
  )
}
