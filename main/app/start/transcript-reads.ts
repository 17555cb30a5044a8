import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { readDeviceName } from '@tesselwick/workspace/lib/files/device-file.ts'
import { thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { attendChatArrivals } from '@tesselwick/workspace/lib/records/arrivals/follow-arrivals.ts'
import type { WrittenOn } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import type { TranscriptReads } from '../../transcript/transcript-reads.ts'
import { getResolvedWorkspace } from '../workspaces/run.ts'

/** How windows read the open workspace's chats. */
export const transcriptReads: TranscriptReads = {
  transcript: (of) => ChatReads.transcript(of),
  // Kept copies of files and their versions come with the room that keeps them.
  withCopiesHere: (messages) => messages,
  withVersionNumbers: (_, messages) => messages,
  async writtenOnFor(chatId, messages) {
    const writers = await ChatReads.writers({ chatId })
    const written = new Map<string, WrittenOn>()
    if (!writers.ok) return written
    const { devicesDir } = workspaceLayout(getResolvedWorkspace().path)
    const names = new Map<DeviceId, Promise<string | undefined>>()
    for (const { id, role } of messages) {
      const device = role === 'user' ? writers.value.get(id) : undefined
      if (!device) continue
      const naming = names.get(device) ?? readDeviceName({ device, devicesDir })
      names.set(device, naming)
      const name = await naming
      if (name !== undefined) written.set(id, { device, here: device === thisDevice(), name })
    }
    return written
  },
  attendChatArrivals,
}
