/*
 * Serves a scripted set of RPC handlers inside the page for one chat, and returns the controls by
 * which a test drives it. News flows out through streams: a control such as `work` or `wrote`
 * tells a stream, and every subscription that follows it wakes and yields. Requests flow in
 * through handlers that note their name and, for messages and answers, what was given, in arrays
 * that the test reads. The feed's first event, the paging and the search all start from the
 * session's one `messages` array.
 */
import { ORPCError, os } from '@orpc/server'
import type { DrawnAsk } from '@tesselwick/workspace/lib/agent-tools/asks/drawn-ask.ts'
import type { FilledIn } from '@tesselwick/workspace/lib/agent-tools/asks/filled-in.ts'
import type { ChatListEvent, ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { lastTurnsOf, TranscriptProjection, type TranscriptFeedEvent } from '@tesselwick/workspace/lib/transcript/feed.ts'
import { turnWords } from '@tesselwick/workspace/lib/transcript/step-lines.ts'
import { transcriptOf, type createSession } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { turnsOf } from '@tesselwick/workspace/lib/transcript/turns/turns.ts'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'

// A main process for chat scenes, which the test controls.

/** Values for subscribers: either only the newest, or all in order. */
function createStream<Value>(first: Value[], { keepsAll = false } = {}) {
  // With `keepsAll` this is the whole history, so a late subscriber replays it from the start;
  // otherwise a new value replaces the old. After a first value a and a told b, it holds [a, b] or
  // just [b].
  let told = first
  const wakes = new Set<() => void>()
  return {
    tell: (value: Value) => {
      told = keepsAll ? [...told, value] : [value]
      // Waking only resolves a promise, and a follower reads `told` after the present code has
      // finished. Two values told in one go therefore reach a newest-only follower as the second
      // alone, but a `keepsAll` follower as both.
      for (const wake of Array.from(wakes)) wake()
    },
    latest: () => told.at(-1),
    async *follow(signal: AbortSignal | undefined): AsyncGenerator<Value, void, void> {
      let seen: Value | undefined
      let at = 0
      while (!signal?.aborted) {
        const next = keepsAll ? told[at] : told[0]
        // A newest-only stream still holds the value just yielded, so without the comparison by
        // identity this loop would yield it forever. Undefined means that there is nothing to read
        // yet, which also makes a stream without values wait until it is aborted.
        if (next !== undefined && next !== seen) {
          at++
          seen = next
          yield next
          continue
        }
        // Nothing is awaited between the look at `told` and the adding of `wake`, so no value can
        // slip in unnoticed between them. An abort uses the same `wake`, and the loop's condition
        // then ends the generator.
        await new Promise<void>((resolve) => {
          const wake = () => {
            wakes.delete(wake)
            signal?.removeEventListener('abort', wake)
            resolve()
          }
          wakes.add(wake)
          signal?.addEventListener('abort', wake)
        })
      }
    },
  }
}

type Create = { prompt: string; modelURI: string; viewing?: { question?: unknown }; fromDraft?: string; read?: string[] }

/** Installs the main process. Import the code that calls it only afterwards. */
export function openScriptedMain(session: ReturnType<typeof createSession>, chat: Pick<ChatListRow, 'id'> & Partial<ChatListRow>) {
  const { messages, sessionId } = session
  const projection = new TranscriptProjection()
  // The reset comes first and every later change is kept behind it, so a reader who subscribes
  // late still builds the same transcript.
  const feed = createStream<TranscriptFeedEvent>([projection.reset(messages)], { keepsAll: true })
  const asks = createStream<DrawnAsk[]>([[]])
  const status = createStream<{ chatId: string; sessionActors: { sessionId: string; tags: string[] }[] }>([
    { chatId: chat.id, sessionActors: [] },
  ])
  const row = {
    sessionId,
    title: 'Chat',
    archived: false,
    unread: false,
    unreadByUser: false,
    holds: { apps: [], files: [], sites: [] },
    ...chat,
  }
  const rows = createStream<ChatListEvent>([{ kind: 'snapshot', epoch: 'a', rev: 1, rows: [row as unknown as ChatListRow] }], {
    keepsAll: true,
  })
  const creates: Create[] = []
  const answers: { id: string; answer: unknown }[] = []
  const calls: string[] = []
  /** How the session of a chat is found that isn't in the list. */
  const lookup = { answer: (): { sessionId?: string } => ({ sessionId }) }
  /** Prompts whose message is refused, and asks whose next answer is refused. */
  const refused = new Set<string>()

  // The name is noted before the work runs, so a call that is refused appears in `calls` too.
  const answer = (name: string, work: (input: never) => unknown = () => undefined) =>
    os.handler(async ({ input }) => {
      calls.push(name)
      return work(input as never)
    })
  // Each subscription runs its own `follow`, with its own place in the stream, so several can read
  // one stream without taking values from each other.
  const live = <Value>(stream: { follow: (signal: AbortSignal | undefined) => AsyncGenerator<Value, void, void> }) =>
    os.handler(({ signal }) => stream.follow(signal))
  // Serves both kinds of ask: a question brings an `answer`, a permission a `decision`. Deleting
  // the id from `refused` makes only the next attempt fail; that one records nothing and leaves
  // the ask open, so it can be answered again.
  const settle = ({ askId, ...given }: { askId: string; answer?: unknown; decision?: string }) => {
    if (refused.delete(askId)) throw new ORPCError('UNKNOWN', { message: 'The disk is full.' })
    answers.push({ id: askId, answer: given.answer ?? given.decision })
    asks.tell((asks.latest() ?? []).filter(({ id }) => id !== askId))
  }
  const none = createStream<never>([])
  const lacking = createStream<{ device: string; on: string; why: 'late' | 'newer' | 'unreadable' }[]>([[]])
  const filledIn = createStream<FilledIn[]>([[]])
  /** Why the transcript can't be read. */
  const broken = { why: '' }
  async function* readFeed(signal: AbortSignal | undefined) {
    for await (const event of feed.follow(signal)) {
      // Looked at only when an event is about to go out. Setting `broken.why` doesn't end a feed
      // that is waiting; it fails at the next event, or at once for a new subscriber, who starts
      // with the reset.
      if (broken.why) throw new ORPCError('UNKNOWN', { message: broken.why })
      yield event
    }
  }

  const router = {
    features: { live: { getAll: live(createStream([{}])) } },
    gateway: {
      models: {
        live: { list: live(createStream([{ connections: [], errors: [], models: [], routes: {}, signedOut: [], waiting: ['one'] }])) },
      },
    },
    // It stays unknown whether a connection is switched off, so no notice about the model appears.
    providerConfig: { live: { list: live(createStream([[]])), disabled: live(createStream([])) } },
    preferences: {
      setDefaultModelURI: answer('setDefaultModelURI'),
      live: { defaultModelURI: live(createStream(['ours/auto?provider=openai&providerConfigId=one'])) },
    },
    workspace: {
      agent: { run: answer('run'), stop: answer('stop'), live: { status: live(status) } },
      asks: {
        answerPermission: answer('answerPermission', settle),
        answerQuestion: answer('answerQuestion', settle),
        fillIn: answer('fillIn', ({ filled }: { filled: FilledIn[] }) => {
          // A new entry replaces the one for the same question. With entries for p and q held,
          // filling in q again keeps p and puts the new q behind it.
          const others = (filledIn.latest() ?? []).filter(({ question }) => filled.every((each) => each.question !== question))
          filledIn.tell([...others, ...filled])
        }),
        live: { filledIn: live(filledIn), open: live(asks) },
      },
      chats: {
        archive: answer('archive', () => ({ at: { epoch: 'a', rev: 2 } })),
        undoableReplies: os.handler(() => []),
        unarchive: answer('unarchive', () => ({ at: { epoch: 'a', rev: 3 } })),
        read: answer('read', () => ({})),
        session: answer('session', () => lookup.answer()),
        setModel: answer('setModel', () => ({})),
        live: { lacking: live(lacking), model: live(createStream([null])), rows: live(rows) },
        backgroundProcesses: {
          list: answer('list', () => []),
          ended: answer('ended', () => []),
          stop: answer('stop'),
          stopAll: answer('stopAll'),
          events: { changed: live(none) },
        },
      },
      message: {
        create: answer('create', (input: Create) => {
          // Recorded before the refusal, so a refused prompt counts among `creates`. Unlike an
          // ask, a prompt stays refused however often it is sent.
          creates.push(input)
          if (refused.has(input.prompt)) throw new ORPCError('UNKNOWN', { message: 'The disk is full.' })
          return { sessionId }
        }),
        older: answer('older', ({ before, through }: { before: MessageId; through?: string }) =>
          lastTurnsOf(messages, { before, through }),
        ),
        search: answer('search', ({ query }: { query: string }) =>
          turnsOf(transcriptOf(messages), { isRunning: false, sessionId }).flatMap((turn) => {
            const { folded, shown } = turnWords(turn)
            // Counts matches by the pieces between them: "go on, go" split at "go" gives three
            // pieces, so two matches. The line break between texts keeps the end of one and the
            // start of the next from forming a word together.
            const count = (texts: string[]) => texts.join('\n').toLowerCase().split(query.toLowerCase()).length - 1
            const matches = { shown: count(shown), folded: count(folded) }
            // The empty array makes `flatMap` drop a turn without matches.
            return matches.shown || matches.folded ? { id: turn.id, ...matches } : []
          }),
        ),
        live: { feed: os.handler(({ signal }) => readFeed(signal)), whole: live(none) },
      },
    },
  }

  serveInPage(router)

  return {
    answers,
    asks: asks.tell,
    broken,
    calls,
    creates,
    lacks: lacking.tell,
    lookup,
    // Takes a prompt or the id of an ask, since both handlers look in the same set.
    refuse: (prompt: string) => void refused.add(prompt),
    /** Sets whether the chat's own agent is working. */
    work: (isWorking: boolean) =>
      status.tell({ chatId: chat.id, sessionActors: isWorking ? [{ sessionId, tags: ['alive', 'working'] }] : [] }),
    /** Tells the window what has been written to the session since. */
    wrote: (...changed: typeof messages) => {
      // The projection may find that nothing changed for the reader, and then no event is told.
      const event = projection.update({ changed, removed: [] })
      if (event) feed.tell(event)
    },
    /** Removes messages from the session. */
    remove: (...removed: MessageId[]) => {
      // Replaces the contents and keeps the array, because the paging and search handlers hold
      // this same one. A new array would leave them with the removed messages.
      messages.splice(0, Infinity, ...messages.filter(({ id }) => !removed.includes(id)))
      const event = projection.update({ changed: [], removed })
      if (event) feed.tell(event)
    },
  }
}
