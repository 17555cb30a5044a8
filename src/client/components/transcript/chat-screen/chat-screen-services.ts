import { createContext, type ComponentType } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import type { DraftPath } from '../../../../shared/drafts.ts'
import type { PromptInputProps } from '../../composer/prompt-input.tsx'
import type { TakenAsks } from '../sending/use-conversation-sends.ts'

/** What a chat's screen takes from other rooms. Each is optional: without it the control that needs it is left out. */
export type ChatScreenServices = {
  /** What the composer's menus offer: skills, apps and commands. */
  menu?: Pick<PromptInputProps, 'actions' | 'apps' | 'commands' | 'skills'>
  /** Places in files that the person marked for this chat, as they stand over the composer and as they go with its next message. */
  MarkedAsks?: ComponentType<{ chatId: ChatId }>
  hasMarkedAsks?: (chatId: ChatId) => boolean
  takeMarkedAsks?: (chatId: ChatId) => TakenAsks | undefined
  /** What stands beside the chat and goes with the next message, over the composer. `attached` lies in its box. */
  BesideReply?: ComponentType<{
    attached: readonly DraftPath[]
    chatId: ChatId
    onAttach: (items: readonly DraftPath[]) => void
  }>
  /** A message has gone, with what stood beside it. */
  onSent?: (chatId: ChatId, viewing: ViewContext | undefined) => void
  /** Messages that the chat suggests to send next. */
  nextSteps?: (chatId: ChatId) => readonly string[]
  /** The task whose page stands beside the chat. */
  shownTask?: (chatId: ChatId) => string | undefined
}
export const ChatScreenServicesContext = createContext<ChatScreenServices>({})
