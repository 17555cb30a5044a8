import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { resolveChat, sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { type SessionId, StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { SYNTHETIC_MODEL_ID } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { type NotePart, saveNote } from '../../base/turns/session-notes.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'
import { isWorking, type WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import { countOnItsWay } from './on-its-way.ts'
import { modelURIFor, wakeModel } from './wake-model.ts'
import { failureOf } from '../step/request-failure.ts'

export type Wake = {
  chatId: ChatId
  /** The chat's own when absent. */
  sessionId?: SessionId
  /** The news, or what reads it once the wake goes; the wake is dropped when there is none any more. */
  part: NotePart | (() => NotePart | undefined)
  workspaceRef: WorkspaceActorRef
  /** How long it gathers news before it goes. */
  debounceMs?: number
  /** Wakes of one chat under one key go as one. */
  key?: string
  /** Joins the news that waits with a newcomer's; nothing drops the newcomer. Without it the newcomer's takes the place. */
  merge?: (waiting: NotePart, newcomer: NotePart) => NotePart | undefined
  /** It never reaches a turn that is under way. */
  restingOnly?: boolean
  beforeNote?: (part: NotePart) => Promise<unknown>
  /** While it says no, the wake does not count as on its way. */
  stillNews?: () => boolean
}

/** A wake that gathers news, or that is held until its session rests: then it has no timer. */
type Waiting = { wake: Wake; timer?: NodeJS.Timeout | undefined; release: () => void; settled: PromiseWithResolvers<void> }

const capture = captureFor('wakes')
const waiting = new Map<string, Waiting>()
/** The keys that are held, by session. */
const held = new Map<SessionId, Set<string>>()
/** The deliveries under way. A stop makes them quiet: no turn begins. */
const delivering = new Set<{ chatId: ChatId; isQuiet: boolean }>()
let stopListening: (() => void) | undefined
let isQuitting = false
let unnamed = 0

/**
 * Starts a turn in which the agent reads news that nobody typed. Settles once the wake was delivered or
 * dropped. One that goes at once rejects with its failure; one that waits may carry the news of many, and
 * reports it.
 */
export function enqueueWake(wake: Wake): Promise<void> {
  const { chatId, debounceMs, key, restingOnly } = wake
  const id = key === undefined ? `${chatId} ${++unnamed}` : `${chatId} key ${key}`
  const entry = waiting.get(id)
  if (entry) {
    const part = entry.timer && mergedPart(entry.wake, wake)
    if (!part) return entry.settled.promise
    entry.wake = { ...wake, part }
    wait(id, entry)
    return entry.settled.promise
  }
  if (isQuitting || (!debounceMs && !restingOnly)) return deliver(wake)
  const made: Waiting = { wake, release: () => {}, settled: Promise.withResolvers() }
  waiting.set(id, made)
  wait(id, made)
  return made.settled.promise
}

/**
 * For the end of the app: writes what waits as notes, which the agent reads in its next turn. From then on
 * a wake writes its note and starts nothing.
 */
export async function writeWaitingWakes(): Promise<void> {
  isQuitting = true
  stopListening?.()
  stopListening = undefined
  held.clear()
  const entries = Array.from(waiting.values())
  waiting.clear()
  await Promise.all(entries.map((entry) => finish(entry, () => deliver(entry.wake))))
}

/** For the person's stop of a chat: what was about to begin a turn there is read in the next one. */
export async function writeWakesOf(chatId: ChatId): Promise<void> {
  for (const delivery of delivering) if (delivery.chatId === chatId) delivery.isQuiet = true
  // One that reads its news only as it goes sees then whether its session was stopped.
  const entries = Array.from(waiting).filter(([, { wake }]) => wake.chatId === chatId && typeof wake.part !== 'function')
  for (const [id] of entries) waiting.delete(id)
  await Promise.all(entries.map(([, entry]) => finish(entry, () => deliver(entry.wake, { isQuiet: true }))))
}

export type HeldWake = { readonly isQuiet: boolean; release: () => void }

/** Counts a wake whose news is yet to be gathered, until it is released. Where it is quiet by then, the news is a note alone. */
export function holdWake(chatId: ChatId): HeldWake {
  const uncount = countOnItsWay(chatId)
  const wake = {
    chatId,
    isQuiet: false,
    release: () => {
      delivering.delete(wake)
      uncount()
    },
  }
  delivering.add(wake)
  return wake
}

/** For a workspace that opens after another was closed in this process. */
export function acceptWakes(): void {
  isQuitting = false
}

function wait(id: string, entry: Waiting) {
  const { chatId, debounceMs, stillNews } = entry.wake
  const before = entry.release
  entry.release = countOnItsWay(chatId, { stillNews })
  before()
  clearTimeout(entry.timer)
  entry.timer = setTimeout(() => void go(id, entry), debounceMs ?? 0).unref()
}

async function go(id: string, entry: Waiting) {
  // It was written meanwhile.
  if (waiting.get(id) !== entry) return undefined
  entry.timer = undefined
  const { wake } = entry
  let model: Result<AIGatewayModel, unknown> | undefined
  const of = wake.restingOnly && sessionFor(wake)
  if (of) {
    if (isWorking(wake.workspaceRef, of.chatId, of.sessionId)) return hold(id, entry, of.sessionId)
    // The person may write while the model is looked up, and the note must not fall into that turn.
    if (wake.stillNews?.() !== false) model = await lookUp(of)
    if (waiting.get(id) !== entry) return undefined
    if (isWorking(wake.workspaceRef, of.chatId, of.sessionId)) return hold(id, entry, of.sessionId)
  }
  waiting.delete(id)
  return finish(entry, () => deliver(wake, { model }))
}

async function finish({ release, settled, wake }: Waiting, work: () => Promise<void>) {
  try {
    await work()
  } catch (error) {
    capture(error, { chatId: wake.chatId })
  }
  release()
  settled.resolve()
}

/** Leaves the wake until the session's turn is over; it then gathers news once more. */
function hold(id: string, { release }: Waiting, sessionId: SessionId) {
  held.set(sessionId, (held.get(sessionId) ?? new Set()).add(id))
  stopListening ??= publisher.subscribe('session.done', (ended) => {
    const ids = held.get(ended.sessionId) ?? []
    held.delete(ended.sessionId)
    for (const each of ids) {
      const entry = waiting.get(each)
      if (entry) wait(each, entry)
    }
  })
  release()
}

/** `model`: where it was looked up before. `isQuiet`: no turn begins. */
async function deliver(
  wake: Wake,
  { isQuiet = false, model: found }: { isQuiet?: boolean; model?: Result<AIGatewayModel, unknown> | undefined } = {},
): Promise<void> {
  const of = sessionFor(wake)
  const part = of && partOf(wake)
  if (!part) return
  const { chatId, sessionId } = of
  const delivery = { chatId, isQuiet }
  delivering.add(delivery)
  const release = countOnItsWay(chatId)
  const isOver = () => delivery.isQuiet || isQuitting || !sessionFor(wake)
  try {
    if (wake.beforeNote) await wake.beforeNote(part)
    const message = await saveNote(chatId, sessionId, part)
    if (isOver()) return
    const model = found ?? (await lookUp(of))
    if (isOver()) return
    if (!model.ok) {
      await saveFailedTurn(chatId, sessionId, model.error)
      throw model.error
    }
    wake.workspaceRef.send({ type: 'addMessage', id: chatId, message, model: model.value, saved: true, sessionId })
  } finally {
    delivering.delete(delivery)
    release()
  }
}

/** Nothing for a chat that is gone or on its way out, or that nobody ever wrote in. */
function sessionFor(wake: Wake): OfSession | undefined {
  const chatId = wake.workspaceRef.isBeingTrashed(wake.chatId) ? undefined : resolveChat(wake.chatId)
  const sessionId = chatId && (wake.sessionId ?? sessionOfChat(chatId))
  return sessionId && { chatId, sessionId }
}

async function lookUp(of: OfSession): Promise<Result<AIGatewayModel, unknown>> {
  try {
    return ok(await wakeModel(await modelURIFor(of)))
  } catch (error) {
    return fail(error)
  }
}

const partOf = ({ part }: Wake) => (typeof part === 'function' ? part() : part)

function mergedPart(before: Wake, newcomer: Wake): Wake['part'] | undefined {
  if (!newcomer.merge) return newcomer.part
  const [waits, comes] = [partOf(before), partOf(newcomer)]
  return waits && comes ? newcomer.merge(waits, comes) : comes
}

/** Says in the transcript why nothing answered, with the offer to try again. */
async function saveFailedTurn(chatId: ChatId, sessionId: SessionId, error: unknown): Promise<void> {
  const now = new Date()
  const failure = failureOf(error).error
  const metadata = {
    createdAt: now,
    error: failure.kind === 'api-key' ? failure : { ...failure, kind: 'unknown' as const },
    finishedAt: now,
    finishReason: 'error',
    modelId: SYNTHETIC_MODEL_ID,
    providerId: 'system',
    sessionId,
    synthetic: true,
  }
  const saved = await ChatWrites.saveMessageWithParts({ id: StoreId.newMessageId(), role: 'assistant', metadata, parts: [] }, chatId)
  if (!saved.ok) capture(saved.error, { chatId, sessionId })
}
