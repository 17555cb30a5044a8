import type { ChatListEvent, ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { QueryClient } from '@tanstack/react-query'
import { chatListState, show, takeChatListEvent } from './chat-list-state.ts'

const READ_AGAIN_FIRST_MS = 1_000
const READ_AGAIN_MAX_MS = 30_000

type Read = (signal: AbortSignal) => Promise<AsyncIterable<ChatListEvent>>

/** Keeps the window's list current while anything uses it. Never resolves: each new list goes straight into the query. */
export async function followChatList(client: QueryClient, read: Read, signal: AbortSignal): Promise<readonly ChatListRow[]> {
  const state = chatListState(client)
  let failures = 0
  for (;;) {
    let isMissed = false
    try {
      for await (const event of await read(signal)) {
        signal.throwIfAborted()
        if (!takeChatListEvent(state, event)) {
          isMissed = true
          break
        }
        failures = 0
        show(client)
      }
    } catch (error) {
      // The main process has ended the stream or couldn't read the list, so read it again.
      if (signal.aborted) throw error
    }
    signal.throwIfAborted()
    if (!isMissed) await waitToReadAgain(++failures, signal)
  }
}

/** Pauses before the list is read again, longer after each failure in a row. */
function waitToReadAgain(failures: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const stop = () => {
      clearTimeout(timer)
      const reason: unknown = signal.reason
      reject(reason instanceof Error ? reason : new Error('The chat list was no longer wanted'))
    }
    const end = () => {
      signal.removeEventListener('abort', stop)
      resolve()
    }
    const timer = setTimeout(end, Math.min(READ_AGAIN_FIRST_MS * 2 ** (failures - 1), READ_AGAIN_MAX_MS))
    if (signal.aborted) stop()
    else signal.addEventListener('abort', stop, { once: true })
  })
}
