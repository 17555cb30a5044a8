import { createContext, useContext, type ComponentType, type ReactNode } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId, PartId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SentChip } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import type { ActivityRow } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'

/** The part of a reply that draws a card. */
export type CardAddress = {
  cardOf: 'chat' | 'project' | 'memory' | 'instructions'
  /** The chat. */
  id: ChatId
  messageId: MessageId
  partId: PartId
  sessionId: SessionId
}
import type { TaskReadProps } from '../task-facts.ts'

/** What other rooms draw inside a turn. Each is optional: its place stays empty without it. */
export type TurnPieces = {
  /** What the calls of an activity put up to see, under its row. */
  WorkCards?: ComponentType<{ chatId?: string; isLive: boolean; row: ActivityRow }>
  /** The page that a session works on, as it looks. Without it, the page itself tells. */
  PagePicture?: ComponentType<{ sessionId: SessionId }>
  /** What the person was looking at when they sent a message. */
  SentChips?: ComponentType<{ chatId: string; chips: readonly SentChip[] }>
  /**
   * A skill that a sent message names. It is mounted only for messages that name one, so that only they ask for the list of skills.
   * A `slash` name is plain words until a skill that can be called so answers to it.
   */
  SentSkill?: ComponentType<{ kind: 'skill' | 'slash'; name: string }>
  /** Takes back what the replies changed in files; stands in their footer. */
  UndoReplyFiles?: ComponentType<{ chatId: string; messages: readonly TranscriptMessage[] }>
  /** Takes back what a card tells that a turn changed, and counts what went back and what did not. */
  undoCard?: (card: CardAddress) => Promise<{ undone: number; skipped: number }>
  /** A project's name, within a line. */
  ProjectName?: ComponentType<{ id: string | null; isUndone: boolean }>
  /** What a chat is called now; its children where that is not known. */
  ChatName?: ComponentType<{ chat: string; children: ReactNode }>
  RatingCard?: ComponentType<{ chatId: string; part: DataPart<'ratingCard'> }>
  /** How a task of the chat stands. Without it, the records around the transcript tell. */
  TaskRead?: ComponentType<TaskReadProps>
  /** Opens the screen of a task. */
  openTask?: (sessionId: string) => void
}
export const TurnPiecesContext = createContext<TurnPieces>({})
export const useTurnPieces = (): TurnPieces => useContext(TurnPiecesContext)

/** The task whose page stands beside the chat. */
export const ShownTaskContext = createContext<string | undefined>(undefined)

/** The turns whose Worked rows find in chat has opened, by their ids. */
export const FoldsOpenedByFind = createContext<ReadonlySet<string>>(new Set())
