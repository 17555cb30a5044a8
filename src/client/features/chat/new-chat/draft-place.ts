import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'

/** Where a new chat is written: in a tab, or in a small window. */
export type DraftPlace = {
  /** Called when another draft, or none, is now being written there. */
  follow: (draftId: string | null) => void
  /** Called when the draft has been sent, to show its chat. */
  open: (chatId: ChatId, draftId: string) => void
  /** Called when the first message couldn't be saved, to show the draft again. */
  giveBack: (chatId: ChatId, draftId: string) => void
}
