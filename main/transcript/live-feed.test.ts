/*
 * Runs the transcript feed and the message procedures against a chat held in memory. Each write to
 * that chat is stored and then announced through the real publisher, so the feed hears of it and
 * reads the chat again through the fake reads. Most tests connect over a message port and fold the
 * events into a held page with the same functions that a window uses. Two tests call
 * `transcriptFeed` directly instead, because they need to decide exactly when the next event is
 * pulled. The last test mixes random changes, pauses and reconnects, and compares what the readers
 * end up with.
 */
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { seededRandom } from '@tesselwick/shared/seeded-random.ts'
import { createORPCClient } from '@orpc/client'
import { RPCLink } from '@orpc/client/message-port'
import type { RouterClient } from '@orpc/server'
import { RPCHandler } from '@orpc/server/message-port'
import { fail, ok } from '@tesselwick/shared/result.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { TranscriptFeedEvent, TranscriptPage } from '@tesselwick/workspace/lib/transcript/feed.ts'
import { applyFeedEvent, applyOlder, missesEvent } from '@tesselwick/workspace/lib/transcript/held-page.ts'
import { call, createSession, text } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { TypedError } from '@tesselwick/workspace/lib/typed-error.ts'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { publisher } from '../base/publisher.ts'
import type { ProcedureContext } from '../base/procedures.ts'
import { transcriptFeed } from './live-feed.ts'
import { createMessageProcedures } from './procedures.ts'
import type { TranscriptReads } from './transcript-reads.ts'

/**
 * All chats here share this id and one publisher, so a feed that outlives its test would also be
 * called for the next test's changes. Close every stream that a test opens.
 */
const id = ChatIdSchema.parse('2026-05-04-plan-x7')

/** A chat in memory that is read like the records: reads return copies after a short delay. */
function createChat() {
  const session = createSession()
  const stored = new Map<MessageId, SessionMessage>()
  const chat = {
    ...session,
    attended: 0,
    /** Called in the middle of each read. */
    onRead: (): void => {},
    failures: 0,
    // Order comes from the ids and not from when a message was put, so a message that is stored
    // late still takes its place among the earlier ones.
    messages: () => [...stored.values()].toSorted((one, other) => (one.id < other.id ? -1 : 1)),
    put(message: SessionMessage) {
      // Store first and publish second: a listener may read as soon as it is told, and must then
      // find the new state. The clone keeps later edits by the test out of the store.
      stored.set(message.id, structuredClone(message))
      told(message.id, false, message.metadata.sessionId)
    },
    remove(gone: MessageId) {
      stored.delete(gone)
      told(gone, true)
    },
  }
  // Without a session id the change counts as this chat's own, as in `remove`. `put` passes the
  // message's own session instead, which lets a test announce a message that belongs to a parent
  // session.
  const told = (message: MessageId, removed: boolean, sessionId = session.sessionId) =>
    publisher.publish('record.changed', { id, kind: 'session', message: { id: message, removed, sessionId } })
  const reads: TranscriptReads = {
    async transcript({ only }) {
      if (chat.failures > 0) {
        chat.failures--
        return fail(new TypedError.NotFound('No such session'))
      }
      // The copy is made before `onRead` runs, so a change made there is missing from this result
      // and can reach the reader only as a later event.
      const found = structuredClone(chat.messages().filter((message) => only?.has(message.id) ?? true))
      chat.onRead()
      await wait(0)
      return ok(found)
    },
    withCopiesHere: (messages) => messages,
    withVersionNumbers: (_, messages) => messages,
    writtenOnFor: async () => new Map(),
    // The feed may call the returned function twice, once on abort and once in its `finally`
    // block, so the count stops at 0.
    attendChatArrivals() {
      chat.attended++
      return () => void (chat.attended = Math.max(0, chat.attended - 1))
    },
  }
  return { chat, reads, client: connect(reads) }
}

/** The procedures, called through a port like a window does. */
function connect(reads: TranscriptReads) {
  const router = createMessageProcedures(reads)
  const { port1, port2 } = new MessageChannel()
  // The message procedures take only errors, input and signal in their handlers, so an empty
  // context is enough here.
  new RPCHandler(router).upgrade(port1, { context: {} as ProcedureContext })
  port1.start()
  port2.start()
  onTestFinished(() => port1.close())
  return createORPCClient<RouterClient<typeof router>>(new RPCLink({ port: port2 }))
}
type Client = ReturnType<typeof connect>

/** Handles the feed like a window does. */
function createReader(client: Client, sessionId: SessionMessage['metadata']['sessionId'], pause = () => 0) {
  const reader = { held: undefined as TranscriptPage | undefined, events: [] as TranscriptFeedEvent[] }
  // The request for older turns that is under way, if any. `follow` marks it late when an event
  // arrives that the requested page would miss.
  let asked: { before: MessageId; isLate: boolean } | undefined
  let stop = new AbortController()
  let following: Promise<void> = Promise.resolve()
  const follow = async (signal: AbortSignal) => {
    try {
      for await (const event of await client.live.feed({ id, sessionId }, { signal })) {
        if (signal.aborted) return
        if (asked && missesEvent(asked.before, event)) asked.isLate = true
        reader.held = applyFeedEvent(reader.held, event)
        reader.events.push(event)
        if (pause()) await wait(pause())
      }
    } catch (error) {
      // An error after the abort is just the end of a closed stream. Any other error rejects
      // `following`, and `close` hands it to the test.
      if (!signal.aborted) throw error
    }
  }
  const open = () => {
    stop = new AbortController()
    following = follow(stop.signal)
  }
  const close = async () => {
    stop.abort()
    // Wait for the old loop to end, or it could still be running when `reopen` starts the next
    // one.
    await following
  }
  const older = async () => {
    const before = reader.held?.messages[0]?.id
    // Nothing to ask for while another request is under way, before the first event, or when the
    // held page is empty or already complete.
    if (asked || !before || !reader.held?.hasOlder) return
    // `own` refers to the same object as `asked`, so the late mark can still be read after `asked`
    // is cleared for the next request.
    const own = (asked = { before, isLate: false })
    const page = await client.older({ before, id, sessionId })
    asked = undefined
    // A late page is dropped, since it was read without a change that the reader has already
    // handled. `hasOlder` stays true, so a later call asks again.
    if (!own.isLate) reader.held = applyOlder(reader.held, page, before)
  }
  open()
  onTestFinished(close)
  // Adds the methods to `reader` itself. A spread copy would keep the `held` of this moment, while
  // `follow` goes on replacing it on the original.
  return Object.assign(reader, {
    close,
    /** Closes the stream and opens it again with what was already received. */
    async reopen() {
      await close()
      open()
    },
    older,
    async all() {
      while (!reader.held || reader.held.hasOlder) {
        await older()
        // `older` can return at once, for example before the first event, so give the stream time
        // to deliver instead of spinning.
        await wait(1)
      }
      return reader.held.messages
    },
  })
}

test('changes during the first reading arrive after it, with only the new text', async () => {
  const { chat, client } = createChat()
  chat.put(chat.user('Write'))
  const reply = chat.agent([text('One', 'streaming')], { finishedAt: undefined })
  chat.put(reply)
  const say = (words: string) =>
    chat.put({ ...reply, parts: reply.parts.map((part) => (part.type === 'text' ? { ...part, text: words } : part)) })
  chat.onRead = () => {
    // Replaced before writing, because the write causes another read, which would write again
    // without end.
    chat.onRead = () => {}
    say('One two')
  }
  const reader = createReader(client, chat.sessionId)
  const append = (words: string) => ({
    kind: 'change',
    patches: [{ kind: 'append', messageId: reply.id, partId: reply.parts[0].metadata.id, text: words }],
    removed: [],
    upserted: [],
  })
  await vi.waitFor(() => expect(reader.events).toEqual([expect.objectContaining({ kind: 'reset' }), append(' two')]))
  // Both writes happen before the feed can run again, so they fall into one batch and one read.
  // From 'One two' to 'One two three four' only ' three four' is appended.
  say('One two three')
  say('One two three four')
  await vi.waitFor(() => expect(reader.events.slice(2)).toEqual([append(' three four')]))
  expect(chat.attended).toBe(1)
  await reader.close()
  await vi.waitFor(() => expect(chat.attended).toBe(0))
})

test('a slow reader gets the current state in one event', async () => {
  const { chat, reads } = createChat()
  const feed = transcriptFeed({ chatId: id, sessionId: chat.sessionId }, reads)
  await feed.next()
  const written = Array.from({ length: 300 }, (_, at) => chat.user(`Message ${at % 3}`))
  // The 300 writes go to just three ids: number 7, for example, is written to message 1, as 7 % 3
  // is 1. The feed is not pulled meanwhile, so one event has to cover them all.
  for (const [at, message] of written.entries()) chat.put({ ...written[at % 3], parts: message.parts })
  expect((await feed.next()).value).toMatchObject({ kind: 'change', upserted: written.slice(0, 3).map((message) => ({ id: message.id })) })
  const next = feed.next()
  // With nothing changed, the pull stays pending. The same promise is then used for the next
  // event, so no event is lost to the timeout.
  expect(await withinTimeout(next, 20)).toBeUndefined()
  chat.put(chat.user('End'))
  expect((await next).value).toMatchObject({ upserted: [{ parts: [{ text: 'End' }] }] })
  await feed.return()
})

test('if reading changes fails, the reader starts over, and a second failure ends the stream with its reason', async () => {
  const { chat, client } = createChat()
  chat.put(chat.user('One'))
  const reader = createReader(client, chat.sessionId)
  await vi.waitFor(() => expect(reader.events).toHaveLength(1))
  // One failure breaks the read for the change. The reset that follows reads again and succeeds,
  // hence the second 'reset'.
  chat.failures = 1
  chat.put(chat.user('Two'))
  await vi.waitFor(() => expect(reader.events.map(({ kind }) => kind)).toEqual(['reset', 'reset']))
  await reader.close()
  // One failure is enough here, because a new stream begins with the reset, and that has no other
  // read to fall back on.
  chat.failures = 1
  const stream = await client.live.feed({ id, sessionId: chat.sessionId })
  await expect(stream.next()).rejects.toMatchObject({ code: 'NOT_FOUND', message: 'No such session' })
  await vi.waitFor(() => expect(chat.attended).toBe(0))
})

test('a reader from whom everything is removed gets the earlier turns', async () => {
  const { chat, client } = createChat()
  const turns = Array.from({ length: 20 }, (_, at) => chat.user(`Turn ${at}`))
  for (const message of turns) chat.put(message)
  const reader = createReader(client, chat.sessionId)
  await vi.waitFor(() => expect(reader.held?.messages).toHaveLength(12))
  // The reader holds turns 8 to 19. Removing exactly these 12 empties its page, so the feed resets
  // and sends the remaining turns 0 to 7.
  turns.slice(8).forEach((message) => chat.remove(message.id))
  await vi.waitFor(() => expect(reader.held?.messages.map((message) => message.id)).toEqual(turns.slice(0, 8).map((message) => message.id)))
})

test('a task’s reader sees how the message that started the task continues, but no later ones', async () => {
  const { chat, reads } = createChat()
  const parent = createSession()
  const starting = parent.agent([call('bash', { command: 'tesselwick task new' }, { state: 'input-available', output: undefined })])
  chat.put(starting)
  chat.put(chat.user('Compare prices'))
  const feed = transcriptFeed({ chatId: id, sessionId: chat.sessionId }, reads)
  expect((await feed.next()).value).toMatchObject({ messages: [{ parts: [{ status: 'running' }] }, {}] })
  // The feed is paused after its first event, so its extra read of the inherited message already
  // finds this change. The batch that also lists the message then has nothing new to send.
  chat.put({ ...starting, parts: starting.parts.map((part) => ({ ...part, state: 'output-available', output: {} }) as typeof part) })
  expect((await feed.next()).value).toMatchObject({ patches: [{ part: { status: 'done' } }] })
  const next = feed.next()
  // Belongs to the parent session and sorts after `starting`, so neither the session check nor
  // `alsoOf` lets it through.
  chat.put(parent.user('Thanks'))
  expect(await withinTimeout(next, 20)).toBeUndefined()
  chat.put(chat.user('Go on'))
  expect((await next).value).toMatchObject({ upserted: [{ parts: [{ text: 'Go on' }] }] })
  await feed.return()
})

test('an opened step follows its complete message', async () => {
  const { chat, client } = createChat()
  const reply = chat.agent([call('bash', { command: 'ls' }, { state: 'input-available', output: undefined })])
  chat.put(reply)
  const stop = new AbortController()
  const whole = await client.live.whole({ id, messageId: reply.id, sessionId: chat.sessionId }, { signal: stop.signal })
  expect((await whole.next()).value).toEqual(reply)
  const done = {
    ...reply,
    parts: reply.parts.map((part) => ({ ...part, state: 'output-available', output: { output: 'a.md' } })),
  } as SessionMessage
  chat.put(done)
  expect((await whole.next()).value).toEqual(done)
  // A removal is announced like a write. The read that follows finds no message and throws, which
  // ends the stream.
  chat.remove(reply.id)
  await expect(whole.next()).rejects.toMatchObject({ code: 'NOT_FOUND' })
  stop.abort()
})

test.each([1, 2, 3, 4, 5, 6])('late, slow, interrupted and scrolling readers all end with what a new one gets (%i)', async (seed) => {
  const random = seededRandom(seed)
  const pick = <Item>(items: readonly Item[]): Item => items[Math.floor(random() * items.length)]
  const { chat, client } = createChat()
  // Some past messages arrive later, for example from another computer.
  const arriving: SessionMessage[] = []
  for (let turn = 0; turn < 60; turn++) {
    for (const message of [chat.user(`Turn ${turn}`), chat.agent([call('bash', { command: 'ls' }), text(`Reply ${turn}`)])]) {
      // Ids are given when a message is made, so one of the roughly 12 held back from 120 later
      // lands in the middle of the chat.
      if (random() < 0.1) arriving.push(message)
      else chat.put(message)
    }
  }
  const edited = (message: SessionMessage): SessionMessage => ({
    ...message,
    parts: message.parts.map((part) => (part.type === 'text' ? { ...part, text: `${part.text} more` } : part)),
  })
  // Steps are picked evenly, so the repeated entry makes 2 of 7 steps edit the last message.
  const steps: (() => void)[] = [
    () => chat.put(edited(chat.messages().at(-1)!)),
    () => chat.put(edited(chat.messages().at(-1)!)),
    () => chat.put(edited(pick(chat.messages()))),
    () => chat.put(chat.user('Go on')),
    () => chat.put(chat.agent([text('And', 'streaming')])),
    () => chat.remove(pick(chat.messages()).id),
    () => {
      const message = arriving.pop()
      if (message) chat.put(message)
    },
  ]
  // `pause` is asked twice per event and both draws must be under 0.5, so the second reader waits
  // 3 ms after about a quarter of its events.
  const readers = [createReader(client, chat.sessionId), createReader(client, chat.sessionId, () => (random() < 0.5 ? 3 : 0))]
  for (let step = 0; step < 300; step++) {
    pick(steps)()
    if (random() < 0.3) await wait(random() * 3)
    // Not awaited, so that the chat can change while the page is on its way.
    if (random() < 0.1) void pick(readers).older()
    if (random() < 0.02) await pick(readers).reopen()
    if (step === 150) readers.push(createReader(client, chat.sessionId))
  }
  const fresh = await createReader(client, chat.sessionId).all()
  // Check the new reader against the store first, as the others are then compared with it.
  expect(fresh.map((message) => message.id)).toEqual(chat.messages().map((message) => message.id))
  // Retried, because a reader can hold a complete page and still have events to come.
  for (const reader of readers) await vi.waitFor(async () => expect(await reader.all()).toEqual(fresh))
})
