/*
 * Passes reads of transcripts, file versions and arrivals on to the modules that do them, and
 * works out one thing itself: which device each user message was written on.
 */
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import { attendChatArrivals } from '@tesselwick/workspace/lib/records/arrivals/follow-arrivals.ts'
import type { WrittenOn } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { computerName } from '../../agent-tools/asks/drawn-asks.ts'
import { withCopiesHere, withVersionNumbers } from '../../file-versions/version-records.ts'
import type { TranscriptReads } from '../../transcript/transcript-reads.ts'

/** Reads the open workspace's chats for windows. */
export const transcriptReads: TranscriptReads = {
  transcript: (of) => ChatReads.transcript(of),
  withCopiesHere,
  withVersionNumbers,
  // The map stays empty if there is no user message or the writers can't be read, so a failed read
  // looks like unknown writers.
  async writtenOnFor(chatId, messages) {
    const written = new Map<string, WrittenOn>()
    if (!messages.some(({ role }) => role === 'user')) return written
    const writers = await ChatReads.writers({ chatId })
    if (!writers.ok) return written
    const here = thisDevice()
    // Cached only for this call, because a computer's name may arrive later.
    const names = new Map<string, string>()
    // Goes one message at a time so that the cache helps: fifty messages from two devices look up
    // two names.
    for (const { id, role } of messages) {
      const device = role === 'user' ? writers.value.get(id) : undefined
      if (!device) continue
      const name = names.get(device) ?? (await computerName(device, here))
      names.set(device, name)
      written.set(id, { device, here: device === here, name })
    }
    return written
  },
  attendChatArrivals,
}
