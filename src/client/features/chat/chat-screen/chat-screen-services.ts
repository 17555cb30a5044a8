import { createContext, type ComponentType } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import type { DraftPath } from '../../../../shared/drafts.ts'
import type { PromptInputProps } from '../composer/prompt-input.tsx'
import type { TakenComments } from '../transcript/sending/use-conversation-sends.ts'

/** What a chat's screen uses from other folders. Each is optional: without it, its control is left out. */
export type ChatScreenServices = {
  /** The entries of the composer's menus: skills, apps and commands. */
  menu?: Pick<PromptInputProps, 'actions' | 'apps' | 'commands' | 'skills'>
  /** Places in files that the person has marked for this chat: shown above the composer, and sent with the next message. */
  MarkedComments?: ComponentType<{ chatId: ChatId }>
  hasMarkedAsks?: (chatId: ChatId) => boolean
  takeMarkedAsks?: (chatId: ChatId) => TakenComments | undefined
  /**
   * Shown above the composer: what is open beside the chat and will be sent with the next message. `attached` lists the files that are
   * already in the box.
   */
  BesideReply?: ComponentType<{
    attached: readonly DraftPath[]
    chatId: ChatId
    onAttach: (items: readonly DraftPath[]) => void
  }>
  /** Called after a message was sent, with what was open beside the chat. */
  onSent?: (chatId: ChatId, viewing: ViewContext | undefined) => void
  /** Messages that the chat suggests sending next. */
  nextSteps?: (chatId: ChatId) => readonly string[]
  /** The task whose page is open beside the chat. */
  shownTask?: (chatId: ChatId) => string | undefined
}
export const ChatScreenServicesContext = createContext<ChatScreenServices>({})
