import type { ChatListEvent, ChatListRow, ChatListSnapshot } from '../rows/chat-list-row.ts'
import { foldChatList, listedBefore } from '../rows/fold-chat-list.ts'
import { currentReading, startReading, type Follower, type Reading } from './reading.ts'
import { woken } from './streams.ts'

/** How long the list goes on being read without a reader: a window that loads again finds it as it was. */
const LINGER_MS = 60_000
const lingering = new WeakMap<Reading, NodeJS.Timeout>()

/** The live chat list: all of it, and then what changes. It ends with the reading that it follows. */
export async function* followChatList(signal?: AbortSignal): AsyncGenerator<ChatListEvent, void, void> {
  if (signal?.aborted) return
  const held = currentReading()
  // One that was just stopped is still ending.
  const reading = held && !held.stop.signal.aborted ? held : startReading()
  clearTimeout(lingering.get(reading))
  const follower: Follower = { ...(reading.rev && { owed: 'snapshot' }), wake: () => {} }
  reading.followers.add(follower)
  const end = () => follower.wake()
  signal?.addEventListener('abort', end, { once: true })
  try {
    while (!signal?.aborted) {
      const { failed, owed } = follower
      if (owed) {
        follower.owed = undefined
        yield owed === 'snapshot' ? snapshotOf(reading) : owed
      } else if (failed) throw failed.error
      else if (reading.stop.signal.aborted) return
      else await woken((wake) => (follower.wake = wake))
    }
  } finally {
    signal?.removeEventListener('abort', end)
    reading.followers.delete(follower)
    if (!reading.followers.size) lingering.set(reading, setTimeout(() => reading.stop.abort(), LINGER_MS).unref())
  }
}

const snapshotOf = ({ epoch, rev, rows }: Reading): ChatListSnapshot => ({
  kind: 'snapshot',
  epoch,
  rev,
  rows: Array.from(rows.values()).toSorted(listedBefore),
})

/** The whole list, again each time it moves. */
export async function* liveChatList(signal?: AbortSignal): AsyncGenerator<readonly ChatListRow[], void, void> {
  let held: ReturnType<typeof foldChatList>
  for await (const event of followChatList(signal)) {
    held = foldChatList(held, event)
    if (held) yield held.rows
  }
}
