/*
 * Checks the transcript feed against a simulated main process that lives in the test. `open`
 * writes a chat, streams its events into a real `QueryClient`, and keeps back each requested older
 * page until the test calls `answer`. A test can therefore place an event before, during or after
 * the reading of a page, and then compare the cached transcript with the session.
 */
import { QueryClient } from '@tanstack/react-query'
import { expect, test, vi } from 'vitest'
import { lastTurnsOf, TranscriptProjection, type TranscriptFeedEvent } from '@tesselwick/workspace/lib/transcript/feed.ts'
import { createSession, text } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { createTranscriptFeed, type FeedProcedures } from './feed-query.ts'

/** A chat with this many turns in a main process, and a window that follows it. */
function open(turns: number) {
  const session = createSession()
  for (let at = 0; at < turns; at++) {
    session.user(`Question ${at}`)
    session.agent(`Answer ${at}`)
  }
  const projection = new TranscriptProjection()
  const events: TranscriptFeedEvent[] = [projection.reset(session.messages)]
  // Does nothing until the generator waits, and is then the resolver of that wait. An event sent
  // while nobody waits isn't lost, because the generator compares its position with
  // `events.length` before it waits.
  let wake = () => {}
  const send = (event: TranscriptFeedEvent) => {
    events.push(event)
    wake()
  }
  const asked: (() => void)[] = []
  const older = vi.fn<FeedProcedures['older']>(async ({ before }) => {
    // The page is read before the wait, so it is a snapshot from the time of the request. A
    // message removed while the page is held back is still in it.
    const page = lastTurnsOf(session.messages, { before })
    await new Promise<void>((resolve) => asked.push(resolve))
    return page
  })
  const feed = createTranscriptFeed({
    older,
    feed: async (_, { signal }) =>
      (async function* () {
        // Without this, an abort would leave the loop waiting for an event that may never come.
        signal.addEventListener('abort', () => wake())
        for (let at = 0; !signal.aborted; at++) {
          while (at >= events.length && !signal.aborted) await new Promise<void>((resolve) => (wake = resolve))
          if (events[at]) yield events[at]
        }
      })(),
  })
  const input = { id: 'chat', sessionId: session.sessionId }
  const client = new QueryClient()
  const options = feed.transcriptFeedOptions(input)
  const following = client.fetchQuery(options).catch(() => undefined)
  const held = () => client.getQueryData(options.queryKey)
  const answer = async () => {
    await vi.waitFor(() => expect(asked).not.toHaveLength(0))
    asked.shift()?.()
  }
  return { ...feed, answer, client, following, held, input, older, projection, send, session }
}

test('a page of older turns arrives between two events, and is requested once', async () => {
  const { answer, client, held, input, older, olderPage, projection, send, session } = open(20)
  await vi.waitFor(() => expect(held()?.messages).toHaveLength(24))
  const loads = [olderPage(client, input), olderPage(client, input)]
  send(projection.update({ changed: [session.agent([text('More', 'streaming')])], removed: [] })!)
  await vi.waitFor(() => expect(held()?.messages).toHaveLength(25))
  await answer()
  await Promise.all(loads)
  expect(older).toHaveBeenCalledTimes(1)
  // Of the 40 messages, 24 came with the feed and 16 with the page. The streamed one makes 41.
  expect(held()).toMatchObject({ hasOlder: false, messages: { length: 41 } })
  await olderPage(client, input)
  expect(older).toHaveBeenCalledTimes(1)
})

test('if something changed while a page was read, the page is requested again', async () => {
  const { answer, client, held, input, older, olderPage, projection, send, session } = open(20)
  await vi.waitFor(() => expect(held()).toBeDefined())
  const load = olderPage(client, input)
  const [gone] = session.messages.splice(1, 1)
  send(projection.update({ changed: [], removed: [gone.id] })!)
  // Gives the feed time to report the removal, so that the page is marked as stale before it is
  // answered.
  await new Promise((resolve) => setTimeout(resolve, 10))
  await answer()
  await answer()
  await load
  expect(older).toHaveBeenCalledTimes(2)
  expect(held()?.messages.map(({ id }) => id)).toEqual(session.messages.map(({ id }) => id))
})

test('a message far up can be reached, but not one of another session', async () => {
  const { answer, client, held, input, loadThrough, session } = open(40)
  await vi.waitFor(() => expect(held()).toBeDefined())
  // Messages 56 to 79 are loaded, and the page before them holds 32 to 55, which includes message
  // 40.
  const reached = loadThrough(client, input, session.messages[40].id)
  await answer()
  expect(await reached).toBe(true)
  expect(held()?.hasOlder).toBe(true)
  const drawn = new Set([held()?.messages.length])
  client.getQueryCache().subscribe(() => drawn.add(held()?.messages.length))
  const missed = loadThrough(client, input, 'elsewhere')
  // The remaining 32 messages take two pages, of 24 and 8.
  await answer()
  await answer()
  expect(await missed).toBe(false)
  // The turns in between are only drawn once, however many pages they have.
  expect(Array.from(drawn)).toEqual([48, 80])
})

test('a feed that ends before it sent anything fails', async () => {
  const { transcriptFeedOptions } = createTranscriptFeed({
    feed: async () => (async function* () {})(),
    older: () => Promise.reject(new Error('Not asked')),
  })
  const { sessionId } = createSession()
  // `retry: false` replaces the single retry in the feed's own options, which would delay the
  // failure.
  const options = { ...transcriptFeedOptions({ id: 'chat', sessionId }), retry: false }
  await expect(new QueryClient().fetchQuery(options)).rejects.toThrow('closed before it sent anything')
})
