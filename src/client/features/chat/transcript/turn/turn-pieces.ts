import { createContext, useContext, type ComponentType, type ReactNode } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId, PartId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SentChip } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import type { ActivityRow } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'

/** Identifies a card by the part of a reply that draws it. */
export type CardAddress = {
  cardOf: 'chat' | 'project' | 'memory' | 'instructions'
  id: ChatId
  messageId: MessageId
  partId: PartId
  sessionId: SessionId
}
import type { TaskReadProps } from '../task-facts.ts'

/** What other folders draw inside a turn. Each is optional: without it, its place stays empty. */
export type TurnPieces = {
  /** Shown under an activity's row: what its calls are showing. */
  WorkCards?: ComponentType<{ chatId?: string; isLive: boolean; row: ActivityRow }>
  /** A picture of the page that a session is working on. By default, it comes from the live page. */
  PagePicture?: ComponentType<{ sessionId: SessionId }>
  /** What the person was looking at when they sent a message. */
  SentChips?: ComponentType<{ chatId: string; chips: readonly SentChip[] }>
  /**
   * A skill named in a sent message. It is mounted only for messages that name one, so that only those load the list of skills. A `slash`
   * name stays plain text unless it matches a skill that can be called that way.
   */
  SentSkill?: ComponentType<{ kind: 'skill' | 'slash'; name: string }>
  /** Shown while questions are folded away with a turn's work: the answers that came after another one. */
  OvertakenAnswers?: ComponentType<{ chatId: ChatId; questions: readonly string[] }>
  /** Shown in the replies' footer: undoes what they changed in files. */
  UndoReplyFiles?: ComponentType<{ chatId: string; messages: readonly TranscriptMessage[] }>
  /** Undoes the changes that a card lists. Returns how many were undone and how many weren't. */
  undoCard?: (card: CardAddress) => Promise<{ undone: number; skipped: number }>
  ProjectName?: ComponentType<{ id: string | null; isUndone: boolean }>
  /** A chat's current name, or `children` if it isn't known. */
  ChatName?: ComponentType<{ chat: string; children: ReactNode }>
  RatingCard?: ComponentType<{ chatId: string; part: DataPart<'ratingCard'> }>
  /** Loads the state of a task. Without it, the records around the transcript are used. */
  TaskRead?: ComponentType<TaskReadProps>
  openTask?: (sessionId: string) => void
}
export const TurnPiecesContext = createContext<TurnPieces>({})
export const useTurnPieces = (): TurnPieces => useContext(TurnPiecesContext)

/** The task whose page is open beside the chat. */
export const ShownTaskContext = createContext<string | undefined>(undefined)

/** The ids of the turns whose Worked rows were opened by the search. */
export const FoldsOpenedByFind = createContext<ReadonlySet<string>>(new Set())
