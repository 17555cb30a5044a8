import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'

/** Where a new chat is written: in a tab of the window, or in a small window over it. */
export type DraftPlace = {
  /** The draft that is written there became another one, or none. */
  follow: (draftId: string | null) => void
  /** The chat takes the place of the words that started it. */
  open: (chatId: ChatId, draftId: string) => void
  /** Its first message could not be written: the words are there again. */
  giveBack: (chatId: ChatId, draftId: string) => void
}
