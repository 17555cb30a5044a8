import { refreshChatRow } from '@tesselwick/workspace/lib/chat-list/live/reading.ts'
import type { ChatListPosition } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { z } from 'zod'
import { distinct, liveRead, type Subscribe } from '../../base/live-read.ts'
import { procedure, toProcedureError } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { suggestedMessages } from './next-message.ts'
import { retitleAsAsked } from './titles/titles.ts'

const ofChat = z.object({ id: ChatIdSchema })

/** Procedures for a chat at rest, below `workspace.chats`. */
export const chatsAtRest = {
  /**
   * Gives the chat a new name. Returns the new title and the chat's place in the list, or an empty object if there is nothing to name it
   * from yet.
   */
  retitle: procedure.input(ofChat).handler(async ({ errors, input: { id } }): Promise<{ title?: string; listed?: ChatListPosition }> => {
    const title = await retitleAsAsked(id).catch((error: unknown) => {
      throw toProcedureError(error, errors)
    })
    if (title === undefined) return {}
    const listed = await refreshChatRow(id)
    return { title, ...(listed && { listed }) }
  }),
  nextMessage: {
    /** The messages suggested under the chat's last reply, the likeliest first. */
    live: procedure.input(ofChat).handler(async function* ({ input: { id }, signal }) {
      const changes: Subscribe = (onChange) => publisher.subscribe('chat.nextMessage', (change) => change.id === id && onChange())
      yield* distinct(liveRead({ changes: [changes], read: () => suggestedMessages(id).slice(), signal }))
    }),
  },
}
