/*
 * Checks that the page a reader builds from feed events equals what a new reader would get. The
 * first tests cover where lastTurnsOf cuts a page and which patches whatMoved chooses. The next
 * ones call reset before update, since an update is compared with what was sent before, and watch
 * object identity and traffic. The rehearsal joins both sides: changes to a stored list pass
 * through a projection and a queue into applyFeedEvent, while pages of older turns arrive in
 * between.
 */
import { seededRandom } from '@tesselwick/shared/seeded-random.ts'
import { describe, expect, test } from 'vitest'
import { StoreId, type MessageId } from '../ids/store-id.ts'
import type { SessionMessage } from '../session-message/message.ts'
import type { TextPart, ToolPart } from '../session-message/part.ts'
import { lastTurnsOf, TranscriptProjection, TURNS_PER_PAGE, whatMoved, type TranscriptFeedEvent, type TranscriptPage } from './feed.ts'
import { applyFeedEvent, applyOlder, missesEvent } from './held-page.ts'
import { call, createSession, text, transcriptOf } from './transcript.fixture.ts'
import { transcriptMessage } from './transcript-message.ts'

/**
 * The context message is at index 0 and opens no turn, so the question of turn n is messages[1 +
 * 2n] and its reply follows. The indexes in the tests rely on this.
 */
function chatOf(turns: number) {
  const session = createSession()
  session.context([text('You are an agent')])
  for (let at = 0; at < turns; at++) {
    session.user(`Question ${at}`)
    session.agent([call('bash', { command: 'ls' }), text(`Answer ${at}`)])
  }
  return session
}

describe('a page of turns', () => {
  test('goes back to the message that opened its oldest turn, and says whether there is more', () => {
    // 14 turns make 29 messages. The page takes the 12 newest turns and starts at index 5, so the
    // page above it is indexes 1 to 4, without the context message.
    const { messages } = chatOf(TURNS_PER_PAGE + 2)
    const page = lastTurnsOf(messages)
    expect(page).toMatchObject({ hasOlder: true, messages: { length: TURNS_PER_PAGE * 2 } })
    const above = lastTurnsOf(messages, { before: page.messages[0].id })
    expect(above.messages.map(({ id }) => id)).toEqual(messages.slice(1, 5).map(({ id }) => id))
  })

  // Each opener from the end up to the wanted message moves the goal 12 turns further. Turn 590 is
  // the 10th from the end, so the page stops at 10 + 12 = 22 turns. Turn 10 is out of reach,
  // because the goal is capped at 20 * 12 = 240.
  test.each([
    ['near', 590, 22],
    ['far', 10, 20 * TURNS_PER_PAGE],
  ])('on the way to a %s turn reaches a little above it, and is never endless', (_, turn, turns) => {
    const { messages } = chatOf(600)
    const page = lastTurnsOf(messages, { through: messages[1 + turn * 2].id })
    expect(page).toMatchObject({ hasOlder: true, messages: { length: turns * 2 } })
  })

  test('before the first message, or above what is never drawn, is empty', () => {
    const { messages } = chatOf(1)
    expect(lastTurnsOf(messages, { before: messages[0].id })).toEqual({ hasOlder: false, messages: [] })
    // hasOlder only says that stored messages lie above the page. Here that is just the context
    // message, so the next page comes back empty.
    expect(lastTurnsOf(messages, { turns: 1 }).hasOlder).toBe(true)
    expect(lastTurnsOf(messages, { before: messages[1].id })).toEqual({ hasOlder: false, messages: [] })
    expect(lastTurnsOf(messages, { before: StoreId.newMessageId() }).messages).toHaveLength(2)
  })
})

describe('what moved in a reply', () => {
  const { agent } = createSession()
  const before = agent([call('choose', {}, { state: 'input-streaming' }), text('One', 'streaming')])
  const [card, words] = before.parts as [ToolPart, TextPart]
  const moved = (next: Partial<SessionMessage>) => whatMoved(transcriptMessage(before), transcriptMessage({ ...before, ...next })!)

  test('is only the new words while a text grows', () => {
    const append = { kind: 'append', messageId: before.id, partId: words.metadata.id, text: ' two' }
    expect(moved({ parts: [card, { ...words, text: 'One two' }] })).toEqual([append])
    expect(moved({ parts: [card, { ...words }] })).toEqual([])
  })

  test('is the part when a text is finished or written anew, and the message when anything else differs', () => {
    const done = { ...words, state: 'done' as const }
    expect(moved({ parts: [card, done] })).toEqual([{ kind: 'part', messageId: before.id, part: done }])
    expect(moved({ parts: [card, { ...words, text: 'Two' }] })).toMatchObject([{ kind: 'part' }])
    // The text has grown here too, but an append can't carry the new endedAt, so the part is sent.
    const ended = { ...words, text: 'One two', metadata: { ...words.metadata, endedAt: new Date(0) } }
    expect(moved({ parts: [card, ended] })).toEqual([{ kind: 'part', messageId: before.id, part: ended }])
    expect(moved({ parts: [{ ...card, state: 'input-available' }, words] })).toBe('whole')
    // No patch can take a part away, so fewer parts need the whole message.
    expect(moved({ parts: [card] })).toBe('whole')
    expect(moved({ metadata: { ...before.metadata, finishedAt: new Date(0) } })).toBe('whole')
    expect(moved({ metadata: { ...before.metadata, createdAt: new Date(before.metadata.createdAt) } })).toEqual([])
  })
})

test('words that arrive leave every other message the same object, and bring nothing but themselves', () => {
  const { agent, messages } = createSession()
  // Replies without questions between them don't use up the page's 12 turns, so the reader holds
  // all 200 messages.
  for (let at = 0; at < 199; at++) agent(`Message ${at}`)
  let reply = agent([text('', 'streaming')])
  const projection = new TranscriptProjection()
  const first = applyFeedEvent(undefined, projection.reset(messages))
  let page = first
  for (let at = 0; at < 50; at++) {
    const [part] = reply.parts as [TextPart]
    reply = { ...reply, parts: [{ ...part, text: `${part.text}word ` }] }
    const event = projection.update({ changed: [reply], removed: [] })!
    expect(event).toMatchObject({ patches: [{ kind: 'append', text: 'word ' }], removed: [], upserted: [] })
    page = applyFeedEvent(page, event)
  }
  expect(page.messages.filter((message, at) => message === first.messages[at])).toHaveLength(199)
  expect(page.messages.at(-1)).toEqual(transcriptMessage(reply))
  // A new projection sends everything again. The clone is equal but another object, so this shows
  // that applyReset keeps the held one.
  const again = applyFeedEvent(page, new TranscriptProjection().reset([...messages.slice(0, -1), structuredClone(reply)]))
  expect(again.messages.every((message, at) => message === page.messages[at])).toBe(true)
})

test('a message above the page always goes whole, since a page of older turns may hold another version of it', () => {
  const { messages } = chatOf(TURNS_PER_PAGE + 2)
  const projection = new TranscriptProjection()
  projection.reset(messages)
  const [call, words] = messages[2].parts as [ToolPart, TextPart]
  // The second round is the one that matters. If the first version had been remembered, ' and
  // more' after ' and' would go out as an append of ' more'.
  for (const more of [' and', ' and more']) {
    const changed = [{ ...messages[2], parts: [call, { ...words, text: words.text + more }] }]
    expect(projection.update({ changed, removed: [] })).toMatchObject({ patches: [], upserted: [{ id: messages[2].id }] })
  }
})

test('a page that is written by hand travels in proportion to its length', () => {
  const { agent } = createSession()
  const projection = new TranscriptProjection()
  const write = (content: string, state: ToolPart['state'] = 'input-streaming') =>
    call('write_file', { filePath: 'a.html', content }, { state })
  let reply = agent([write('')])
  projection.reset([reply])
  let sent = 0
  const source = '<p>Some words of a page</p>\n'.repeat(7500)
  const grow = (part: ReturnType<typeof write>) => {
    // The metadata of the first part is kept, because whatMoved compares part ids and asks for the
    // whole message if they differ.
    reply = { ...reply, parts: [{ ...reply.parts[0], ...part, metadata: reply.parts[0].metadata } as ToolPart] }
    const event = projection.update({ changed: [reply], removed: [] })
    sent += event ? JSON.stringify(event).length : 0
    return event
  }
  for (let length = 0; length < source.length; length += 40) grow(write(source.slice(0, length)))
  // The source has 210,000 characters and arrives in 5,250 steps, so the limit of 8.4 million
  // allows 1,600 per event on average. Sending all the text so far at each step would come to
  // about 551 million.
  expect(sent).toBeLessThan(source.length * 40)
  expect(grow(write(source, 'input-available'))).toMatchObject({ patches: [{ part: { shows: { source } } }] })
})

/**
 * One chat that continues while several readers join, lag behind, lose their streams and request older turns. Every answer takes a while,
 * so requests and events overlap.
 */
function rehearse(seed: number) {
  // Every choice comes from this one sequence, so an added or moved call of below changes the
  // later choices of the same seed.
  const random = seededRandom(seed)
  const below = (count: number) => Math.floor(random() * count)
  // Ids made ahead of time, so that a message stored later can sort above ones that readers
  // already have.
  const spareIds = [StoreId.newMessageId(), StoreId.newMessageId()]
  const session = chatOf(below(30))
  let stored = [...session.messages]
  const touched: { changed: Set<MessageId>; removed: Set<MessageId> }[] = []
  // Keeps an id in only one of a reader's two sets, so that the last thing that happened counts. A
  // message changed and then removed before a send is only reported as removed.
  const tell = (id: MessageId, isRemoved: boolean) => {
    for (const { changed, removed } of touched) {
      ;(isRemoved ? changed : removed).delete(id)
      ;(isRemoved ? removed : changed).add(id)
    }
  }
  const put = (message: SessionMessage) => {
    stored = [...stored.filter(({ id }) => id !== message.id), message].toSorted((a, b) => (a.id < b.id ? -1 : 1))
    tell(message.id, false)
  }

  const happen = () => {
    // A 9 without spare ids, or a 10 with three messages or fewer, falls through to the last
    // branch, which reverses the parts.
    const what = below(12)
    // Usually the newest message changes, and sometimes another.
    const message = stored[below(3) ? stored.length - 1 : below(stored.length)]
    if (what < 5) {
      const parts = message.parts.map((part) => (part.type === 'text' ? { ...part, text: `${part.text} and ${below(100)}` } : part))
      put({ ...message, parts })
    } else if (what < 7) {
      if (below(3) === 0) spareIds.push(StoreId.newMessageId())
      put(
        below(2)
          ? session.user(`Question ${below(1000)}`)
          : session.agent([text('So', 'streaming'), call('bash', {}, { state: 'input-available' })]),
      )
    } else if (what === 7) put({ ...message, parts: [...message.parts, ...session.agent([text('More', 'streaming')]).parts] })
    else if (what === 8) put({ ...message, parts: message.parts.slice(0, -1) })
    else if (what === 9 && spareIds.length)
      put({ ...session.user('From another computer'), id: spareIds.splice(below(spareIds.length), 1)[0] })
    else if (what === 10 && stored.length > 3) {
      stored = stored.filter(({ id }) => id !== message.id)
      tell(message.id, true)
    } else put({ ...message, parts: message.parts.toReversed() })
  }

  const createReader = () => {
    let projection = new TranscriptProjection()
    const news = { changed: new Set<MessageId>(), removed: new Set<MessageId>() }
    touched.push(news)
    let wire: TranscriptFeedEvent[] = []
    let page: TranscriptPage | undefined
    let older: { before: MessageId; answer?: TranscriptPage; isStale: boolean } | undefined

    // A lost stream: events still on the wire are dropped. The reset is made from all of stored,
    // so the collected news can go as well. The page and a pending request stay, and the request
    // turns stale when the reset is received.
    const open = () => {
      projection = new TranscriptProjection()
      news.changed.clear()
      news.removed.clear()
      wire = [projection.reset(stored)]
    }
    const send = () => {
      const changed = stored.filter(({ id }) => news.changed.has(id))
      const event = projection.update({ changed, removed: [...news.removed] })
      news.changed.clear()
      news.removed.clear()
      if (event) wire.push(event)
      if (projection.isEmptied) wire.push(projection.reset(stored))
    }
    const receive = () => {
      const event = wire.shift()
      if (!event) return
      page = applyFeedEvent(page, event)
      // Marked whether or not the answer exists yet, since it may have been read before the change
      // that this event reports.
      if (older && missesEvent(older.before, event)) older.isStale = true
    }
    const ask = () => {
      if (!older && page?.hasOlder && page.messages.length) older = { before: page.messages[0].id, isStale: false }
    }
    const answer = () => {
      if (older) older.answer ??= lastTurnsOf(stored, { before: older.before, turns: 3 })
    }
    const land = () => {
      if (!older?.answer) return
      if (!older.isStale) page = applyOlder(page, older.answer, older.before)
      older = undefined
    }
    open()
    return {
      // Of 11 equal choices, 3 send and 4 receive. A stream is lost in about 1 of 440 steps.
      step: () => [send, send, send, receive, receive, receive, receive, ask, answer, land, () => below(40) === 0 && open()][below(11)](),
      /** Lets everything arrive, and scrolls up to the chat's first message. */
      settle: () => {
        // The first round runs even without older turns, to deliver what is outstanding. Events
        // are received before a pending page lands, so an outdated one is already marked and gets
        // discarded. The limit ends the loop if the top is never reached.
        for (let tries = 0; tries === 0 || (page?.hasOlder && tries < 1000); tries++) {
          send()
          while (wire.length) receive()
          ask()
          answer()
          land()
        }
        return page?.messages
      },
    }
  }

  const readers = [createReader(), createReader()]
  const length = 10 + below(200)
  for (let at = 0; at < length; at++) {
    happen()
    if (at === length >> 1) readers.push(createReader())
    for (const reader of readers) for (let each = 0; each < 3; each++) reader.step()
  }
  return { whole: transcriptOf(stored), read: readers.map((reader) => reader.settle()) }
}

test.each(Array.from({ length: 60 }, (_, seed) => seed))('late, slow and broken readers end with what a new one gets (chat %i)', (seed) => {
  const { read, whole } = rehearse(seed)
  for (const messages of read) expect(messages).toEqual(whole)
})
