import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useLackingParts } from './use-lacking-parts.ts'

const WHY = {
  late: 'hasn’t arrived yet',
  newer: 'needs a newer version of the app',
  unreadable: 'can’t be read right now',
}

/** Says what is missing of the chat and from which computer, until it is there. */
export function LackingParts({ chatId }: { chatId: ChatId }) {
  return useLackingParts(chatId).map(({ device, on, why }) => (
    <p className="px-6 py-1.5 text-center text-xs text-muted-foreground" key={device}>
      Part of this chat, written on {on}, {WHY[why]}.
    </p>
  ))
}
