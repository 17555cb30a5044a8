import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import type { AnswerReference, AskAnswer, AskRecord } from '../../agent-tools/asks/ask-record.ts'
import { CLOCK_SKEW_MS } from '../../agent-tools/asks/ask-states.ts'
import { recordChanged } from '../../chats/record-changes.ts'
import { host } from '../../host.ts'
import type { DeviceId } from '../../ids/device-id.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import { ChatOrder } from '../../ids/chat-order.ts'
import type { MessageId, PartId, SessionId } from '../../ids/store-id.ts'
import type { SessionMessage, SessionMessageRecord } from '../../session-message/message.ts'
import type { SessionMessagePart } from '../../session-message/part.ts'
import { isCommitMessage, isCommitPart, isToolPart } from '../../session-message/predicates.ts'
import type { FoldedChat, Rollover, Stop } from '../fold/folded-chat.ts'
import { isArriving } from '../format/arriving-parts.ts'
import { readBlob } from '../format/blobs.ts'
import { partOnThisComputer } from '../parts/part-paths.ts'
import { asCutOff, foldedPart, isFinishedCall, partAnywhere, type PartIds } from './current-part.ts'
import type { Lacking } from './followed-fold.ts'
import { KeptReplies, missingOf, type KeptReply, type UnwrittenReply } from './kept-replies.ts'
import { LiveTurns, type LiveTurn } from './live-turns.ts'
import {
  answerWriting,
  askWriting,
  messageWriting,
  partWriting,
  retractWriting,
  rolloverWriting,
  sitesWriting,
  stopWriting,
} from './log-records.ts'
import { BEING_DELETED, OpenChat, throwFirst, type Writing } from './open-chat.ts'
import type { SessionStart } from './pending.ts'
import { saveSessionRow } from './save-row.ts'
import { stopHolds, type SessionRow, type SettingChange } from './session-row.ts'
import { cutOffIn, isLeftUnanswered } from './sweep.ts'

export type ChatRecordsOptions = {
  /** The app's version, which new logs name. */
  app: string
  /** The device id under which this process writes. */
  device: DeviceId
  /** Returns a chat's record folder. */
  dirOf: (chatId: ChatId) => string
  /** Whether to flush important records to disk before their write resolves. */
  fsync?: boolean
  /** A folder of the computer's own for what the chats' disk doesn't have yet of replies. Without it, that is lost if the app crashes. */
  keepIn?: string
  /** How many idle chats stay in memory. */
  keepUnpinned?: number
  now?: () => Date
  /** Called with errors that no caller is waiting for. */
  onError?: (error: unknown) => void
  /** The workspace's folder. Paths in it are saved relative to it. */
  workspaceRoot?: string
}

const KEEP_UNPINNED = 12

/** The state of a chat: its records, including pending writes, and its running turns. */
export type ChatRead = {
  chat: FoldedChat
  live: ReadonlyMap<SessionId, LiveTurn>
  /** Reads a blob that a part refers to. */
  load: (blob: string) => Promise<Uint8Array>
}

/** Access to a session's running turn. Its parts stay in memory until they are complete. */
type LiveTurnHandle = {
  setMessage: (message: SessionMessageRecord) => void
  setPart: (part: SessionMessagePart) => void
  /** Writes the part and removes it from the turn. No read can miss it in between. */
  settle: (part: SessionMessagePart) => Promise<void>
  forget: (partId: PartId) => void
  /** Ends the turn, or one message of it. What was still arriving is written as cut off. */
  clear: (messageId?: MessageId) => Promise<void>
}

type Entry = {
  open?: OpenChat
  /** Resolves once the chat has been read. */
  ready?: Promise<OpenChat>
  /** How many operations are waiting for the chat to be read. */
  waiting: number
  /** How many callers need the chat to stay in memory. */
  pins: number
  lastUsed: number
  /** Set when the chat is being deleted, and never reset. */
  isBeingDeleted?: true
}

/**
 * All reading and writing of the workspace's chats goes through this class. Operations on a chat run one at a time, in the order of the
 * calls. Every read includes earlier writes, even before they are on disk. Writes only to this device's files, but reads those of all
 * devices.
 */
export class ChatRecords {
  readonly device: DeviceId
  readonly #options: Required<Omit<ChatRecordsOptions, 'keepIn' | 'workspaceRoot'>> & Pick<ChatRecordsOptions, 'workspaceRoot'>
  readonly #chats = new Map<ChatId, Entry>()
  readonly #orders = new Map<ChatId, ChatOrder>()
  readonly #live = new LiveTurns((chatId, message) => {
    recordChanged(chatId, 'session', { live: true, message: { ...message, removed: false } })
    this.#kept.follow(chatId, message.sessionId)
  })
  readonly #kept: KeptReplies
  /** The sessions with a running turn, which waits for disks that refuse. Each has the signal that stops it. */
  readonly #turns = new Map<SessionId, AbortSignal>()
  /**
   * Chats in which replies that an earlier process left unfinished have been closed. This happens only once, when a chat is first read.
   * Later unfinished replies belong to this process.
   */
  readonly #swept = new Set<ChatId>()
  /** Chats that are being closed. Their logs can't be opened again until that is done. */
  readonly #leaving = new Map<ChatId, Promise<void>>()
  /** Chats that are being deleted, each with the number of callers that are deleting it. */
  readonly #refused = new Map<ChatId, number>()
  #uses = 0
  #isDisposed = false

  constructor(options: ChatRecordsOptions) {
    const defaults = { fsync: true, keepUnpinned: KEEP_UNPINNED, now: () => new Date(), onError: () => {} }
    this.#options = { ...defaults, ...options }
    this.device = options.device
    const { dirOf, onError } = this.#options
    this.#kept = new KeptReplies({ dirOf, folder: options.keepIn, onError, unwritten: (...of) => this.#unwritten(...of) })
  }

  /** Reads the chat, including all writes requested before. */
  read(chatId: ChatId): Promise<ChatRead> {
    return this.#on(chatId, (chat) => ({
      chat: chat.now(),
      live: this.#live.of(chatId),
      load: (blob) => readBlob(chat.dir, blob),
    }))
  }

  /** What is missing of the chat now, with the devices that wrote it. */
  lacking(chatId: ChatId): Promise<Lacking[]> {
    return this.#on(chatId, (chat) => chat.lacking())
  }

  /** Creates a session, unless the chat already has it. */
  startSession(chatId: ChatId, start: SessionStart): Promise<void> {
    return this.#on(chatId, (chat) => {
      if (chat.isStarting(start.id)) return chat.started(start.id)
      return chat.hasSession(start.id) ? undefined : chat.start(start, this.#options.now())
    })
  }

  /** Writes a message with its parts. Readers see either all of it or nothing. */
  appendMessageWithParts(chatId: ChatId, message: SessionMessage): Promise<void> {
    return this.#on(chatId, (chat) => {
      const { id, metadata, parts } = message
      const strays = parts.filter((part) => part.metadata.messageId !== id || part.metadata.sessionId !== metadata.sessionId)
      if (strays.length) throw new Error(`Parts ${strays.map((part) => part.metadata.id).join(', ')} are not message ${id}'s`)
      const at = this.#moment(chat)
      // Write the message last. If the disk becomes full in between, nobody sees half a message, because parts without a message are
      // ignored.
      const records = [...parts.map((part) => this.#part(chat, part, at)), messageWriting(message, at)]
      return this.#write(chat, metadata.sessionId, records, { isCommit: isCommitMessage(message) || parts.some(isCommitPart) })
    })
  }

  appendMessage(chatId: ChatId, message: SessionMessageRecord): Promise<void> {
    return this.#on(chatId, (chat) => this.#writeReply(chat, message.metadata.sessionId, { messages: [message], parts: [] }))
  }

  /** Deletes messages for good. Their ids are never reused. */
  async retract(chatId: ChatId, sessionId: SessionId, messageIds: readonly MessageId[]): Promise<void> {
    if (!messageIds.length) return
    await this.#on(chatId, (chat) => {
      const record = retractWriting(Array.from(messageIds), this.#moment(chat))
      return this.#write(chat, sessionId, [record], { removed: true })
    })
  }

  /** Records where the context window was reset. */
  rollover(chatId: ChatId, sessionId: SessionId, after: MessageId, usableTokens?: number, windows?: Rollover['windows']): Promise<void> {
    const value = { after, ...(usableTokens !== undefined && { usableTokens }), ...(windows && { windows }) }
    return this.#on(chatId, (chat) => this.#write(chat, sessionId, [rolloverWriting(value, this.#moment(chat))]))
  }

  /**
   * Records who stopped the session's turn and when they asked for it. If several callers report the same stop, it is only written once.
   */
  stopped(chatId: ChatId, sessionId: SessionId, by: Stop['by'], asked?: Date): Promise<void> {
    return this.#on(chatId, (chat) => {
      const session = chat.session(sessionId)
      const { stopped } = session ?? {}
      const isKnown = session && stopped?.by === by && (stopHolds(stopped, session) || (asked !== undefined && stopped.at >= asked))
      if (isKnown) return undefined
      const now = this.#options.now().getTime()
      const at = this.orderOf(chatId).placeOf(asked?.getTime() ?? now, now)
      return this.#write(chat, sessionId, [stopWriting({ at, by })])
    })
  }

  /** Records all hosts that the session's browser has visited. */
  sites(chatId: ChatId, sessionId: SessionId, visited: readonly string[]): Promise<void> {
    return this.#on(chatId, (chat) => this.#write(chat, sessionId, [sitesWriting(Array.from(visited), this.#moment(chat))]))
  }

  /** Writes the current state of an ask. Only the computer that raised it may do this. */
  ask(chatId: ChatId, sessionId: SessionId, ask: AskRecord): Promise<void> {
    return this.#on(chatId, (chat) => this.#write(chat, sessionId, [askWriting(ask, this.#moment(chat))]))
  }

  /** Answers an ask of any computer. Returns the time and device that identify the answer. */
  answer(chatId: ChatId, sessionId: SessionId, { ask, given }: Pick<AskAnswer, 'ask' | 'given'>): Promise<AnswerReference> {
    return this.#on(chatId, async (chat) => {
      const now = this.#options.now()
      // Answers are told apart by their moments.
      const at = this.orderOf(chatId).nextAlone(now.getTime())
      const identity = { at, device: this.device }
      const isDatedAhead = at.getTime() - now.getTime() > CLOCK_SKEW_MS
      await chat.write(sessionId, [answerWriting({ ask, given, ...identity, ...(isDatedAhead && { givenAt: now }) })])
      return identity
    })
  }

  /** Changes one of a session's settings. Writes nothing if it already has this value. */
  setting(chatId: ChatId, sessionId: SessionId, change: SettingChange): Promise<void> {
    return this.#on(chatId, (chat) => {
      const standing = chat.pendingIn(sessionId)?.settings.get(change.field)?.value ?? chat.foldedSession(sessionId)?.settings[change.field]
      if (standing && deepEqual(standing.value, change.value)) return undefined
      const at = this.orderOf(chatId).nextAlone(this.#options.now().getTime())
      return chat.set({ t: 'set', ...change, at, device: this.device, session: sessionId })
    })
  }

  /** Saves a session: its header the first time, and after that whatever has changed. */
  saveSession(chatId: ChatId, row: SessionRow, startedAs?: string): Promise<void> {
    return saveSessionRow(this, chatId, row, startedAs)
  }

  /**
   * Changes a part, whether it is in memory or on disk. `updater` gets the latest version. Its result is visible to the next call
   * immediately, so simultaneous updates build on each other. Returns nothing if the chat has no such part.
   */
  updatePart(
    chatId: ChatId,
    ids: PartIds,
    updater: (part: SessionMessagePart) => SessionMessagePart,
  ): Promise<SessionMessagePart | undefined> {
    return this.#on(chatId, async (chat) => {
      const current = this.#currentPart(chat, ids) ?? partAnywhere(chat.foldedSession(ids.sessionId), ids.partId)
      const part = current && updater(current)
      if (!part || part === current) return current
      if (!isArriving(part)) {
        await this.#writeReply(chat, ids.sessionId, { parts: [part] })
        return part
      }
      if (isFinishedCall(current)) return current
      this.#live.setPart(chatId, ids.sessionId, part)
      return part
    })
  }

  /** The running turn of a session. */
  live(chatId: ChatId, sessionId: SessionId): LiveTurnHandle {
    const isOver = () => this.#isDisposed || this.#refused.has(chatId)
    return {
      setMessage: (message) => {
        if (!isOver()) this.#live.setMessage(chatId, sessionId, message)
      },
      setPart: (part) => {
        if (!isOver() && !this.#isPast(chatId, sessionId, part)) this.#live.setPart(chatId, sessionId, part)
      },
      settle: (part) => this.#on(chatId, (chat) => this.#writeReply(chat, sessionId, { parts: [part] })),
      forget: (partId) => this.#live.forget(chatId, sessionId, partId, { tell: true }),
      clear: async (messageId) => {
        if (!this.#live.has(chatId, sessionId)) return
        await this.#on(chatId, (chat) => this.#cutOff(chat, sessionId, messageId))
        this.#trim()
      },
    }
  }

  /** Whether the call in this part has already finished. An interim output that arrives late must not show it as running again. */
  #isPast(chatId: ChatId, sessionId: SessionId, part: SessionMessagePart) {
    const chat = isToolPart(part) ? this.#chats.get(chatId)?.open : undefined
    const { id: partId, messageId } = part.metadata
    return chat !== undefined && isFinishedCall(this.#currentPart(chat, { sessionId, messageId, partId }))
  }

  /** Writing a part removes it from the turn. If it is in both places, the one in the turn is newer. */
  #currentPart(chat: OpenChat, ids: PartIds): SessionMessagePart | undefined {
    const live = this.#live.part(chat.id, ids.sessionId, ids.partId)
    const written = chat.pendingIn(ids.sessionId)?.parts.get(ids.partId)?.value
    return live ?? written ?? foldedPart(chat.foldedSession(ids.sessionId), ids)
  }

  /** Queues all parts of the turn for writing at once, so that no read misses them and one failure doesn't affect the others. */
  async #cutOff(chat: OpenChat, sessionId: SessionId, messageId: MessageId | undefined) {
    const now = this.#options.now()
    const { message, parts } = this.#live.end(chat.id, sessionId, messageId)
    const messages = message ? [message] : []
    await this.#writeReply(chat, sessionId, { messages, parts: parts.flatMap((part) => asCutOff(part, now) ?? []) })
  }

  /** What the chat's disk doesn't have yet of a session's messages, in the form in which it would be written if the app ended now. */
  #unwritten(chatId: ChatId, sessionId: SessionId): UnwrittenReply {
    const pending = this.#chats.get(chatId)?.open?.pendingIn(sessionId)
    const live = this.#live.of(chatId).get(sessionId)
    const arriving = Array.from(live?.parts.values() ?? []).flatMap((part) => asCutOff(part, this.#options.now()) ?? [])
    return {
      messages: Array.from(pending?.messages.values() ?? [], ({ value }) => value),
      parts: [...Array.from(pending?.parts.values() ?? [], ({ value }) => value), ...arriving],
    }
  }

  /**
   * Reads what other devices have added to a chat. Returns whether the chat was in memory. If it wasn't, its next use will read everything
   * anyway.
   */
  async catchUp(chatId: ChatId): Promise<boolean> {
    const entry = this.#isDisposed ? undefined : this.#chats.get(chatId)
    // Wait for a read that is under way, because it may have read a file before it grew.
    const chat = entry?.open ?? (await entry?.ready?.catch(() => undefined))
    if (!chat) return false
    await chat.catchUp()
    return true
  }

  /** The chats in memory with files that couldn't be read. `catchUp` tries these again. */
  lackingFiles(): ChatId[] {
    return Array.from(this.#chats).flatMap(([id, { open }]) => (open?.lacksFiles ? [id] : []))
  }

  /** The chat as it is in memory. Waits if it is just being read. Undefined if it hasn't been used recently. */
  async inMemory(chatId: ChatId): Promise<FoldedChat | undefined> {
    const chat = await this.#chats.get(chatId)?.ready?.catch(() => undefined)
    return chat?.now()
  }

  /** Resolves once the chat's pending writes are on disk. */
  async landed(chatId: ChatId): Promise<void> {
    const chat = await this.#chats.get(chatId)?.ready?.catch(() => undefined)
    await chat?.landed()
    // Close the files, because some systems can't move a folder that contains open ones.
    if (this.#refused.has(chatId)) await chat?.close().catch(this.#options.onError)
  }

  /**
   * Call this when a session's turn begins: what a disk refuses of it is then waited for until the signal aborts. Keeps the chat in memory.
   * Returns a function to call when the turn has ended.
   */
  beginTurn(chatId: ChatId, sessionId: SessionId, until: AbortSignal): () => void {
    this.#turns.set(sessionId, until)
    const unpin = this.pin(chatId)
    return () => {
      if (this.#turns.get(sessionId) === until) this.#turns.delete(sessionId)
      unpin()
    }
  }

  /**
   * Refuses all operations on a chat that is being deleted, until the returned function is called. Await `landed` before moving the chat's
   * folder, because a pending write could create it again.
   */
  refuse(chatId: ChatId): () => void {
    this.#refused.set(chatId, (this.#refused.get(chatId) ?? 0) + 1)
    const entry = this.#chats.get(chatId)
    if (entry) entry.isBeingDeleted = true
    entry?.open?.giveUp({ isBeingDeleted: true })
    this.#live.drop(chatId)
    let isRefused = true
    return () => {
      if (!isRefused) return
      isRefused = false
      const others = (this.#refused.get(chatId) ?? 1) - 1
      if (others) this.#refused.set(chatId, others)
      else {
        this.#refused.delete(chatId)
        // If the chat still exists, its next use reads it again.
        this.#letGo(chatId)
        void this.#kept.forgetDeleted(chatId).catch(this.#options.onError)
      }
    }
  }

  /** Keeps a chat in memory until the returned function is called. */
  pin(chatId: ChatId): () => void {
    const entry = this.#entryOf(chatId)
    entry.pins++
    let isPinned = true
    return () => {
      if (!isPinned) return
      isPinned = false
      entry.pins--
      this.#trim()
    }
  }

  /** Finishes and flushes all writes, then closes everything for good. */
  async dispose(): Promise<void> {
    this.#isDisposed = true
    const entries = Array.from(this.#chats.values())
    await this.#kept.end()
    for (const { open } of entries) open?.giveUp()
    this.#live.dropAll()
    this.#chats.clear()
    await Promise.all(this.#leaving.values())
    const closed: PromiseSettledResult<void>[] = await Promise.allSettled(
      entries.map(async ({ ready }) => {
        const chat = await ready?.catch(() => undefined)
        await chat?.landed({ all: true })
        await chat?.close()
      }),
    )
    throwFirst(closed)
  }

  /** Runs one operation on a chat when its turn comes. Runs synchronously if the chat is in memory and nothing is waiting. */
  #on<Answer>(chatId: ChatId, body: (chat: OpenChat) => Answer | Promise<Answer>): Promise<Answer> {
    if (this.#isDisposed) return Promise.reject(new Error('The chat records are closed'))
    if (this.#refused.has(chatId)) return Promise.reject(new Error(BEING_DELETED))
    const entry = this.#entryOf(chatId)
    entry.lastUsed = ++this.#uses
    const run = async (chat: OpenChat) => {
      if (entry.isBeingDeleted) throw new Error(BEING_DELETED)
      return body(chat)
    }
    if (entry.open && !entry.waiting) return run(entry.open)
    const ready = entry.ready ?? this.#load(chatId, entry)
    entry.waiting++
    return ready.then(
      (chat) => {
        entry.waiting--
        return run(chat)
      },
      (error: unknown) => {
        entry.waiting--
        throw error
      },
    )
  }

  #entryOf(chatId: ChatId): Entry {
    const entry = this.#chats.get(chatId) ?? { waiting: 0, pins: 0, lastUsed: 0 }
    this.#chats.set(chatId, entry)
    return entry
  }

  #load(chatId: ChatId, entry: Entry): Promise<OpenChat> {
    const ready = this.#fold(chatId, entry)
    entry.ready = ready
    ready.catch(() => {
      if (entry.ready === ready) entry.ready = undefined
    })
    return ready
  }

  async #fold(chatId: ChatId, entry: Entry): Promise<OpenChat> {
    const { app, dirOf, fsync, onError, workspaceRoot } = this.#options
    const readPart = (part: SessionMessagePart) => (workspaceRoot === undefined ? part : partOnThisComputer(part, workspaceRoot))
    const chat = new OpenChat({
      id: chatId,
      dir: dirOf(chatId),
      app,
      device: this.device,
      fsync,
      onError,
      order: this.orderOf(chatId),
      readPart,
    })
    await this.#leaving.get(chatId)
    await chat.load()
    const left = this.#swept.has(chatId) ? [] : await this.#kept.left(chatId)
    entry.open = chat
    if (entry.isBeingDeleted) chat.giveUp({ isBeingDeleted: true })
    else if (!this.#swept.has(chatId)) this.#sweep(chat, left)
    this.#trim()
    return chat
  }

  /**
   * Closes replies and calls that an earlier process on this device left unfinished. This process hasn't started any work in the chat yet,
   * so everything unfinished was interrupted.
   */
  #sweep(chat: OpenChat, left: readonly KeptReply[]) {
    this.#swept.add(chat.id)
    const now = this.#options.now()
    const cutOff: SessionId[] = []
    let isUnanswered = false
    const writes = left.map(({ sessionId, ...reply }) => {
      this.#kept.follow(chat.id, sessionId)
      return this.#writeReply(chat, sessionId, missingOf(chat.foldedSession(sessionId), reply, now))
    })
    for (const session of chat.now().sessions) {
      const found = cutOffIn(session, this.device, now)
      isUnanswered ||= !session.parent && isLeftUnanswered(session, this.device)
      if (!found) continue
      cutOff.push(session.id)
      writes.push(this.#writeReply(chat, session.id, found))
    }
    const reported = writes.map((write) => write.catch(this.#options.onError))
    if (!cutOff.length && !isUnanswered) return
    void Promise.all(reported).then(() => host.publisher.publish('sessions.cutOff', { id: chat.id, sessionIds: cutOff }))
  }

  /**
   * Writes messages and parts of a session. What their disk refuses stays in the chat, and is written as soon as the disk takes it. Only a
   * running turn waits for that.
   */
  async #writeReply(
    chat: OpenChat,
    sessionId: SessionId,
    { messages = [], parts }: Partial<UnwrittenReply> & Pick<UnwrittenReply, 'parts'>,
  ) {
    if (!messages.length && !parts.length) return
    const at = this.#moment(chat)
    const records = [...parts.map((part) => this.#part(chat, part, at)), ...messages.map((message) => messageWriting(message, at))]
    this.#kept.follow(chat.id, sessionId)
    await this.#write(chat, sessionId, records, { isCommit: parts.some(isCommitPart) || messages.some(isCommitMessage), stays: true })
  }

  #write(chat: OpenChat, sessionId: SessionId, records: readonly Writing[], options: Parameters<OpenChat['write']>[2] = {}): Promise<void> {
    return chat.write(sessionId, records, { ...options, turn: this.#turns.get(sessionId) })
  }

  #part(chat: OpenChat, part: SessionMessagePart, at: Date) {
    const { workspaceRoot } = this.#options
    const onPending = ({ metadata }: SessionMessagePart) => this.#live.forget(chat.id, metadata.sessionId, metadata.id)
    return partWriting(part, { at, chat, onPending, workspaceRoot })
  }

  #moment({ id }: OpenChat): Date {
    return this.orderOf(id).next(this.#options.now().getTime())
  }

  /** The order of a chat, as far as it has been read. It is kept for as long as the process runs. */
  orderOf(chatId: ChatId): ChatOrder {
    const order = this.#orders.get(chatId) ?? new ChatOrder()
    this.#orders.set(chatId, order)
    return order
  }

  /** Closes the chats that haven't been used for longest. Their next use reads them again. */
  #trim() {
    const idle = Array.from(this.#chats).filter(([chatId, { open, pins, ready, waiting }]) => {
      if (pins || waiting || this.#live.has(chatId) || this.#refused.has(chatId)) return false
      return open ? open.isIdle : !ready
    })
    const byUse = idle.toSorted(([, one], [, other]) => other.lastUsed - one.lastUsed)
    for (const [chatId] of byUse.slice(this.#options.keepUnpinned)) this.#letGo(chatId)
  }

  #letGo(chatId: ChatId) {
    const chat = this.#chats.get(chatId)?.open
    this.#chats.delete(chatId)
    if (!chat) return
    const before = this.#leaving.get(chatId)
    const left = Promise.all([before, chat.close().catch(this.#options.onError)]).then(() => {
      if (this.#leaving.get(chatId) === left) this.#leaving.delete(chatId)
    })
    this.#leaving.set(chatId, left)
  }
}
