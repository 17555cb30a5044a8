import { hashKey, queryOptions, skipToken, type QueryClient } from '@tanstack/react-query'
import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { TranscriptFeedEvent, TranscriptPage } from '@tesselwick/workspace/lib/transcript/feed.ts'
import { applyFeedEvent, applyOlder, missesEvent } from '@tesselwick/workspace/lib/transcript/held-page.ts'

export type FeedInput = { id: string; sessionId: SessionId }
export type FeedProcedures = {
  feed: (input: FeedInput, options: { signal: AbortSignal }) => Promise<AsyncIterable<TranscriptFeedEvent>>
  older: (input: FeedInput & { before: MessageId; through?: string }) => Promise<TranscriptPage>
}
/**
 * A page of older turns that is loading. `isStale` says that something above the loaded messages has changed since, which the page may not
 * include.
 */
type PendingPage = { before?: MessageId; isStale: boolean; settled: Promise<void> }

const keyOf = (input: FeedInput | undefined) => ['transcript-feed', input?.id, input?.sessionId]

/** How long to wait before a transcript that couldn't be read is requested again. */
const READ_AGAIN_MS = 2_000

/** Keeps sessions' transcripts in the window's query cache. One feed updates a session for all its views. */
export function createTranscriptFeed({ feed, older }: FeedProcedures) {
  const pending = new WeakMap<QueryClient, Map<string, PendingPage>>()
  const pendingIn = (client: QueryClient) => {
    const known = pending.get(client) ?? new Map<string, PendingPage>()
    pending.set(client, known)
    return known
  }

  const transcriptFeedOptions = (input: FeedInput | undefined) =>
    queryOptions({
      queryKey: keyOf(input),
      queryFn: input
        ? async ({ client, signal }): Promise<TranscriptPage> => {
            const key = keyOf(input)
            let page: TranscriptPage | undefined
            for await (const event of await feed(input, { signal })) {
              signal.throwIfAborted()
              const awaited = pendingIn(client).get(hashKey(key))
              if (awaited?.before !== undefined && missesEvent(awaited.before, event)) awaited.isStale = true
              page = applyFeedEvent(client.getQueryData<TranscriptPage>(key), event)
              client.setQueryData(key, page)
            }
            signal.throwIfAborted()
            // The cached transcript may have gained older pages in the meantime.
            const held = client.getQueryData<TranscriptPage>(key) ?? page
            if (!page || !held) throw new Error('The transcript’s feed closed before it sent anything.')
            return held
          }
        : skipToken,
      retry: 1,
      // The chat may only have been locked for a moment.
      refetchInterval: ({ state }) => (state.status === 'error' ? READ_AGAIN_MS : false),
      // The feed reports every change, and comparing whole transcripts would get slower with every word.
      structuralSharing: false,
      refetchOnReconnect: false,
      refetchOnWindowFocus: false,
    })

  /**
   * Loads the turns before the oldest loaded message. A second call while a page is loading waits for that page. With `through`, loads a
   * long page on the way to that message.
   */
  function olderPage(client: QueryClient, input: FeedInput, through?: string): Promise<void> {
    const key = keyOf(input)
    const pages = pendingIn(client)
    const known = pages.get(hashKey(key))
    if (known) return known.settled
    const held = () => client.getQueryData<TranscriptPage>(key)
    const page: PendingPage = { isStale: false, settled: Promise.resolve() }
    const load = async () => {
      do {
        const now = held()
        const before = now?.hasOlder ? now.messages.at(0)?.id : undefined
        if (before === undefined) return
        page.before = before
        page.isStale = false
        const answer = await pageBefore(before, { input, page, through })
        if (!page.isStale) client.setQueryData<TranscriptPage>(key, (current) => applyOlder(current, answer, before))
      } while (page.isStale)
    }
    page.settled = load().finally(() => pages.delete(hashKey(key)))
    pages.set(hashKey(key), page)
    return page.settled
  }

  /** With `through`, fetches page after page on the way to that message. They are drawn together, since each drawing takes up all turns. */
  async function pageBefore(
    before: MessageId,
    { input, page, through }: { input: FeedInput; page: PendingPage; through: string | undefined },
  ): Promise<TranscriptPage> {
    if (through === undefined) return older({ ...input, before })
    const found: TranscriptPage = { hasOlder: true, messages: [] }
    for (let from = before; ;) {
      const { hasOlder, messages } = await older({ ...input, before: from, through })
      const first = messages.at(0)?.id
      // The message has been deleted, so these are the session's last turns.
      if (found.messages.length && first !== undefined && first >= from) return found
      found.hasOlder = hasOlder
      found.messages.unshift(...messages)
      if (!hasOlder || first === undefined || page.isStale || messages.some(({ id }) => id === through)) return found
      from = first
    }
  }

  /** Loads older pages until a message is included. Resolves to false if the session has no such message. */
  async function loadThrough(client: QueryClient, input: FeedInput, messageId: string): Promise<boolean> {
    for (;;) {
      const page = client.getQueryData<TranscriptPage>(keyOf(input))
      if (page?.messages.some(({ id }) => id === messageId)) return true
      if (!page?.hasOlder || !page.messages.length) return false
      await olderPage(client, input, messageId)
    }
  }

  return { loadThrough, olderPage, transcriptFeedOptions }
}
