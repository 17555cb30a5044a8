import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { chatAsks } from '../../agent-tools/asks/chat-asks.ts'
import { isBusyWith } from '../../agent-tools/asks/open-asks.ts'
import { personsPages } from '../../guests/persons-pages.ts'
import { letWorkersIn } from './service-workers.ts'

/** Leaves the page to the person until they have answered its card or stopped the chat. */
export function leaveWithCard(tab: string, { askId, chatId }: { askId: string; chatId: ChatId }): void {
  personsPages.leave(tab, async () => {
    const isBusy = await isBusyWith(chatId, askId)
    if (!isBusy) letWorkersIn(tab)
    return isBusy
  })
}

/** Call before any page loads. The cards that were up when the app ended are still there. */
export function leaveAsBefore(): void {
  for (const { askId, chatId, tab } of chatAsks().pagesAskedFor()) leaveWithCard(tab, { askId, chatId })
}
