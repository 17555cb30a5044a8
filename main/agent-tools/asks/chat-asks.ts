import { isDeepStrictEqual } from 'node:util'
import type {
  AnswerReference,
  AskAnswerInput,
  Asker,
  AskRecord,
  PermissionAskRecord,
  QuestionAskRecord,
  SignInAskRecord,
} from '@tesselwick/workspace/lib/agent-tools/asks/ask-record.ts'
import type { AskRecords, AskState } from '@tesselwick/workspace/lib/agent-tools/asks/ask-state.ts'
import { askStates, movedPastOf } from '@tesselwick/workspace/lib/agent-tools/asks/ask-states.ts'
import { chatDigest } from '@tesselwick/workspace/lib/chat-list/digest.ts'
import { cacheByChatGeneration } from '@tesselwick/workspace/lib/chats/by-generation.ts'
import { resolveChat, sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { newMessageIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { nextUlid } from '@tesselwick/workspace/lib/ids/mint.ts'
import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { FoldedSession } from '@tesselwick/workspace/lib/records/fold/folded-chat.ts'
import { historyOf } from '@tesselwick/workspace/lib/records/fold/session-history.ts'
import type { ChatRecords } from '@tesselwick/workspace/lib/records/write/chat-records.ts'
import { chatRecords } from '@tesselwick/workspace/lib/records/write/this-chat-records.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { publisher } from '../../base/publisher.ts'
import { OwnAsks, unanswered } from './own-asks.ts'
import {
  closedStage,
  joinedAsk,
  newPermissionAsk,
  newQuestionAsk,
  newSignInAsk,
  withoutApps,
  type PermissionWanted,
  type QuestionWanted,
  type SignInWanted,
} from './raise-asks.ts'

const NO_ASKS: AskRecords = { asks: [], answers: [] }

/** Reads a chat's asks, cached until the chat changes. */
type ReadOnce = (chatId: ChatId, sessionId: SessionId) => Promise<AskRecords | undefined>

/**
 * The asks of the workspace's chats, as this computer reads and writes them. They are kept in the log of each chat's own session. A
 * computer writes only the records of its own asks, one change per chat at a time, each from a fresh reading. Answers may come from any
 * computer.
 */
export class ChatAsks {
  readonly device: DeviceId
  readonly #records: ChatRecords
  readonly #now: () => Date
  readonly #readOnce: ReadOnce
  readonly #noted: OwnAsks
  readonly #answering = new Set<Promise<AnswerReference>>()

  constructor(records: ChatRecords, { now = () => new Date(), readOnce }: { now?: () => Date; readOnce?: ReadOnce } = {}) {
    this.device = records.device
    this.#records = records
    this.#now = now
    this.#noted = new OwnAsks(records.device)
    const cached = cacheByChatGeneration<AskRecords>()
    this.#readOnce = readOnce ?? ((chatId, sessionId) => cached(chatId, sessionId, () => this.askRecords(chatId)))
  }

  /** Returns a chat's asks and answers, or none if the chat can't be read. */
  async askRecords(chatId: ChatId): Promise<AskRecords> {
    const session = await this.#session(chatId)
    if (!session?.asks?.length) return NO_ASKS
    return { asks: Array.from(session.asks), answers: Array.from(session.answers ?? []), movedPast: movedPastOf(session) }
  }

  async #session(chatId: ChatId): Promise<FoldedSession | undefined> {
    const sessionId = sessionOfChat(chatId)
    if (!sessionId) return undefined
    try {
      return (await this.#records.read(chatId)).chat.sessions.find(({ id }) => id === sessionId)
    } catch {
      return undefined
    }
  }

  /** What dates a new card. It comes after everything else in the chat, so that no earlier message counts as written past it. */
  async #ownCard(chatId: ChatId) {
    await this.#session(chatId)
    const now = this.#records.orderOf(chatId).nextAlone(this.#now().getTime())
    return { device: this.device, now, since: newMessageIn(chatId) }
  }

  /** Returns the current state of a chat's asks, oldest first. */
  async chatAskStates(chatId: ChatId): Promise<AskState[]> {
    return this.#statesOf(chatId, await this.askRecords(chatId))
  }

  /** Like `chatAskStates`, for passes over every chat: reads a chat again only if its records have changed. */
  async chatAskStatesOf(chatId: ChatId): Promise<AskState[]> {
    const sessionId = sessionOfChat(chatId)
    if (!sessionId) return []
    return this.#statesOf(chatId, (await this.#readOnce(chatId, sessionId)) ?? NO_ASKS)
  }

  #statesOf(chatId: ChatId, records: AskRecords): AskState[] {
    return askStates({ ...this.#noted.over(chatId, records), now: this.#now() })
  }

  /** Whether this computer raised the ask, and therefore carries out its answer. */
  isOwn(chatId: ChatId, { device, id }: AskRecord): boolean {
    return device === this.device && this.#noted.of(chatId, id) !== undefined
  }

  /** The tabs in which this computer's unfinished asks have the person do something, in all chats. */
  pagesAskedFor(): { askId: string; chatId: ChatId; tab: string }[] {
    return this.#noted
      .all()
      .flatMap(({ ask, chat }) =>
        ask.kind === 'permission' && ask.on === 'page' ? [{ askId: ask.id, chatId: chat, tab: ask.target }] : [],
      )
  }

  /** Asks for a folder, an app or a tab, and returns the ask's id. Sessions that ask for the same thing share one ask. */
  recordAsk(wanted: PermissionWanted): Promise<string> {
    const { asker, kind, target } = wanted
    const id = nextUlid()
    if (!sessionOfChat(asker.chatId)) return Promise.resolve(id)
    return this.#inTurn(asker.chatId, async () => {
      const now = this.#now()
      const found = (await this.#own(asker.chatId)).find(
        (state): state is AskState<PermissionAskRecord> =>
          state.live && state.ask.kind === 'permission' && state.ask.on === kind && state.ask.target === target,
      )
      const written = found ? joinedAsk(found, wanted, now) : newPermissionAsk(wanted, { id, device: this.device, now })
      if (written) await this.#write(asker.chatId, written)
      return found?.ask.id ?? id
    })
  }

  /**
   * Puts a card of questions to the person, unless one of an earlier turn that asks exactly the same is still up. The questions of one turn form one set,
   * answered together.
   */
  async recordQuestion(wanted: QuestionWanted): Promise<void> {
    const { asker, card, held } = wanted
    if (!card.length) return
    await this.#inTurn(asker.chatId, async () => {
      const own = await this.#own(asker.chatId)
      const isUp = ({ ask, live, pending }: AskState) =>
        live && !pending && ask.kind === 'question' && !ask.held && ask.stage.is === 'open' && isDeepStrictEqual(ask.card, card)
      if (own.some(isUp)) return
      const sameTurn = held ? own.find(isHeldQuestion)?.ask : undefined
      const set = sameTurn && (sameTurn.set ?? sameTurn.id)
      await this.#write(
        asker.chatId,
        newQuestionAsk(wanted, { ...(await this.#ownCard(asker.chatId)), ...(set && { set }) }),
        asker.sessionId,
      )
    })
  }

  /** Lets the person answer the questions of a turn once that turn has ended. */
  async releaseQuestions(chatId: ChatId, sessionId: SessionId): Promise<void> {
    if (sessionOfChat(chatId) !== sessionId) return
    await this.#inTurn(chatId, async () => {
      for (const { ask } of (await this.#own(chatId)).filter(isHeldQuestion)) {
        const { held: _, ...released } = ask
        await this.#write(chatId, released)
      }
    })
  }

  /** Leaves up all questions that the person hadn't `read` when they began a message. Call this before it is written. */
  keepUnread(chatId: ChatId, read: readonly string[], message: MessageId): Promise<void> {
    return this.#inTurn(chatId, async () => {
      for (const { ask, live } of await this.#own(chatId))
        if (live && ask.kind === 'question' && !read.includes(ask.id)) await this.#write(chatId, { ...ask, since: message })
    })
  }

  /** Puts up a card for apps, and removes those apps from this computer's earlier cards. */
  async recordSignIn(wanted: SignInWanted): Promise<void> {
    const { apps, asker } = wanted
    if (!apps.length) return
    const slugs = new Set(apps.map(({ slug }) => slug))
    await this.#inTurn(asker.chatId, async () => {
      const card = await this.#ownCard(asker.chatId)
      for (const { ask, live } of await this.#own(asker.chatId)) {
        if (live && ask.kind === 'sign-in' && ask.apps.some(({ slug }) => slugs.has(slug)))
          await this.#write(asker.chatId, withoutApps(ask, slugs, card.now))
      }
      await this.#write(asker.chatId, newSignInAsk(wanted, card), asker.sessionId)
    })
  }

  /**
   * Handles what the person did for an app outside any card, such as saving a key. If the chat had asked for the app, it asks once more, so
   * that the app's new connection settles that card and wakes the chat.
   */
  async waitInChat(slug: string, chatId: ChatId): Promise<void> {
    const all = await this.chatAskStates(chatId)
    const cards = all.flatMap(({ ask, live }) => (ask.kind === 'sign-in' && ask.device === this.device ? [{ ask, live }] : []))
    const withApp = cards.filter(({ ask }) => ask.apps.some((app) => app.slug === slug))
    const newest = withApp.at(-1)?.ask
    const app = newest?.apps.find((one) => one.slug === slug)
    const asker = newest?.askers[0]
    if (!newest || !app || !asker || withApp.some(({ live }) => live)) return
    await this.recordSignIn({
      apps: [{ name: app.name, slug }],
      asker: { chatId, sessionId: asker.sessionId, messageId: newest.messageId, partId: newest.partId },
      id: nextUlid(),
    })
  }

  /** Changes one of this computer's asks. `change` gets the current ask and returns the whole new one, or nothing to leave it unchanged. */
  changeAsk(chatId: ChatId, askId: string, change: (state: AskState) => AskRecord | undefined): Promise<AskRecord | undefined> {
    return this.#inTurn(chatId, async () => {
      const state = (await this.#own(chatId)).find(({ ask }) => ask.id === askId)
      const changed = state && change(state)
      if (changed) await this.#write(chatId, changed)
      return changed
    })
  }

  /** Detaches sessions from the asks that they wait on, as a stop does, so that no answer wakes them any more. */
  async stopAskers(chatId: ChatId, picks: (ask: AskRecord, asker: Asker) => boolean): Promise<void> {
    const stopped = (await this.chatAskStates(chatId)).flatMap(({ ask, askers, live }) => {
      const picked = live ? askers.filter((asker) => picks(ask, asker)) : []
      return picked.length ? [{ ask: ask.id, askers: picked.map(({ at, sessionId }) => ({ at, sessionId })) }] : []
    })
    await Promise.all(stopped.map(({ ask, askers }) => this.appendAnswer(chatId, ask, { kind: 'stopped', askers })))
  }

  /** Closes the asks that the chat, or one session of it, waits on. */
  closeAsksOf(chatId: ChatId, sessionId?: SessionId): Promise<void> {
    return this.stopAskers(chatId, (_, asker) => !sessionId || asker.sessionId === sessionId)
  }

  /** Removes a card for a folder, an app or a page that this computer never put up. A yes to it would let somebody else in. */
  async dropUnasked(chatId: ChatId, { ask, live }: AskState): Promise<boolean> {
    if (!live || ask.kind !== 'permission') return false
    const stage = closedStage({ kind: 'left' }, { now: this.#now(), woken: true })
    await this.#records.ask(chatId, ownSession(chatId), { ...ask, stage })
    return true
  }

  /**
   * Takes over a question or sign-in that this computer has no note of, when the person answers it here. Earlier answers to it are ignored,
   * since nobody can vouch for them.
   */
  async adopt(chatId: ChatId, ask: AskRecord): Promise<void> {
    if (ask.device !== this.device || this.isOwn(chatId, ask)) return
    const { answers } = await this.askRecords(chatId)
    const spent = answers.flatMap(({ ask: id, at, device }) => (id === ask.id ? [{ at, device }] : []))
    await this.#noted.note(chatId, { ...ask, spent })
  }

  /**
   * Asks anew, as this computer's own, what it asked under a former device id. Nobody else would ever act on the answers. An earlier yes
   * doesn't count, because it was for another computer's folders and apps.
   */
  async takeOverFormer(): Promise<void> {
    for (const { asks, device, noted } of this.#noted.former()) {
      for (const { ask, chat } of noted) {
        await this.#inTurn(chat, async () => {
          const { answers, asks: recorded } = await this.askRecords(chat)
          const isStanding = ask.stage.is !== 'closed' && recorded.some((one) => one.id === ask.id && one.device === device)
          const spent = answers.flatMap(({ ask: id, at, device: by }) => (id === ask.id ? [{ at, device: by }] : []))
          if (isStanding) await this.#write(chat, { ...unanswered(ask), device: this.device, ...(ask.kind === 'permission' && { spent }) })
        })
        await asks.forget((_, id) => id === ask.id)
      }
    }
  }

  /** Drops the notes about chats that are gone. */
  forgetGoneChats(): Promise<void> {
    return this.#noted.forget((chat) => !resolveChat(chat))
  }

  /** Writes this computer's answer to an ask, whichever computer raised it. */
  async appendAnswer(chatId: ChatId, askId: string, given: AskAnswerInput): Promise<AnswerReference> {
    const written = this.#records.answer(chatId, ownSession(chatId), { ask: askId, given })
    this.#answering.add(written)
    try {
      return await written
    } finally {
      this.#answering.delete(written)
    }
  }

  /** Resolves once every answer that was given so far is on its disk, or was refused. Readers see it before that. */
  async answersWritten(): Promise<void> {
    await Promise.allSettled(this.#answering)
  }

  /** Changes the call that put a card up. `change` returns the same call to leave it unchanged. */
  async updateCall(chatId: ChatId, ask: QuestionAskRecord | SignInAskRecord, change: (part: SessionMessagePart) => SessionMessagePart) {
    const sessionId = ask.askers[0]?.sessionId
    if (sessionId) await this.#records.updatePart(chatId, { sessionId, messageId: ask.messageId, partId: ask.partId }, change)
  }

  /** Returns a session's messages as the model reads them, or none if they can't be read. */
  async history(chatId: ChatId, sessionId: SessionId): Promise<readonly SessionMessage[]> {
    try {
      return historyOf((await this.#records.read(chatId)).chat, sessionId)
    } catch {
      return []
    }
  }

  async #own(chatId: ChatId) {
    return (await this.chatAskStates(chatId)).filter(({ ask }) => this.isOwn(chatId, ask))
  }

  async #write(chatId: ChatId, ask: AskRecord, sessionId = ownSession(chatId)): Promise<void> {
    await this.#noted.note(chatId, ask)
    await this.#records.ask(chatId, sessionId, ask)
    publisher.publish('chat.asksChanged', { id: chatId })
    const isWaiting = ask.stage.is === 'open' && !(ask.kind === 'question' && ask.held)
    if (isWaiting) await this.#returnToInbox(chatId)
    if (ask.stage.is === 'closed' && ask.stage.woken) await this.#noted.forget((_, id) => id === ask.id)
  }

  /** The person would hardly find a card in an archived chat. */
  async #returnToInbox(chatId: ChatId): Promise<void> {
    const isArchived = (await this.#session(chatId))?.settings.archived?.value === true
    if (isArchived) await this.#records.setting(chatId, ownSession(chatId), { field: 'archived', value: false })
  }

  #inTurn<Answer>(chatId: ChatId, task: () => Promise<Answer>): Promise<Answer> {
    return inTurn(`asks ${this.device} ${chatId}`, task)
  }
}

const isHeldQuestion = (state: AskState): state is AskState<QuestionAskRecord> =>
  state.live && state.ask.kind === 'question' && state.ask.held === true

function ownSession(chatId: ChatId): SessionId {
  const sessionId = sessionOfChat(chatId)
  if (!sessionId) throw new Error(`Chat ${chatId} has no session`)
  return sessionId
}

let current: { asks: ChatAsks; records: ChatRecords } | undefined

/** The asks of the open workspace. */
export function chatAsks(): ChatAsks {
  const records = chatRecords()
  if (current?.records !== records) {
    // The chat list also reads every chat at launch, so both share one reading.
    const readOnce: ReadOnce = async (chatId, sessionId) => (await chatDigest(chatId, sessionId))?.asks
    current = { asks: new ChatAsks(records, { readOnce }), records }
  }
  return current.asks
}
