import { createContext, useContext, type ComponentType, type ReactNode } from 'react'
import type { SentChip } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import type { ActivityRow } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'

/** What other rooms draw inside a turn. Each is optional: its place stays empty without it. */
export type TurnPieces = {
  /** What the calls of an activity put up to see, under its row. */
  WorkCards?: ComponentType<{ chatId?: string; isLive: boolean; row: ActivityRow }>
  /** What the person was looking at when they sent a message. */
  SentChips?: ComponentType<{ chatId: string; chips: readonly SentChip[] }>
  /**
   * A skill that a sent message names. It is mounted only for messages that name one, so that only they ask for the list of skills.
   * A `slash` name is plain words until a skill that can be called so answers to it.
   */
  SentSkill?: ComponentType<{ kind: 'skill' | 'slash'; name: string }>
  /** Takes back what the replies changed in files; stands in their footer. */
  UndoReplyFiles?: ComponentType<{ chatId: string; messages: readonly TranscriptMessage[] }>
  /** What a chat is called now; its children where that is not known. */
  ChatName?: ComponentType<{ chat: string; children: ReactNode }>
  RatingCard?: ComponentType<{ chatId: string; part: DataPart<'ratingCard'> }>
  /** Opens the screen of a task. */
  openTask?: (sessionId: string) => void
}
export const TurnPiecesContext = createContext<TurnPieces>({})
export const useTurnPieces = (): TurnPieces => useContext(TurnPiecesContext)

/** The turns whose Worked rows find in chat has opened, by their ids. */
export const FoldsOpenedByFind = createContext<ReadonlySet<string>>(new Set())
