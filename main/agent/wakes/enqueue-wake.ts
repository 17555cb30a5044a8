import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { resolveChat, sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { newMessageIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import { noteRefusal, untilTaken } from '@tesselwick/workspace/lib/files/refusing-disks.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { SYNTHETIC_MODEL_ID, type SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { type NotePart, saveNote } from '../../base/turns/session-notes.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { isWorking, type WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import { countOnItsWay } from './on-its-way.ts'
import { modelURIFor, wakeModel } from './wake-model.ts'

export type Wake = {
  chatId: ChatId
  /** Defaults to the chat's own session. */
  sessionId?: SessionId
  /** The news, or a function that reads it when the wake is sent. If that returns nothing, the wake is dropped. */
  part: NotePart | (() => NotePart | undefined)
  workspaceRef: WorkspaceActorRef
  /** How long to gather news before the wake is sent. */
  debounceMs?: number
  /** Wakes of one chat with the same key are sent as one. */
  key?: string
  /**
   * Joins waiting news with newer news. If it returns nothing, the newer news is dropped. Without this function, newer news replaces the
   * waiting one.
   */
  merge?: (waiting: NotePart, newcomer: NotePart) => NotePart | undefined
  /** Whether to hold the wake while the session is in a turn. */
  restingOnly?: boolean
  beforeNote?: (part: NotePart) => Promise<unknown>
  /** While this returns false, the wake doesn't count as pending. */
  stillNews?: () => boolean
}

/** A wake that is gathering news or is held until its session rests. A held wake has no timer. */
type Waiting = { wake: Wake; timer?: NodeJS.Timeout | undefined; release: () => void; settled: PromiseWithResolvers<void> }

const capture = captureFor('wakes')
const waiting = new Map<string, Waiting>()
const held = new Map<SessionId, Set<string>>()
/** Wakes that are being delivered. A stop makes them quiet, so that they don't start a turn. */
const delivering = new Set<{ chatId: ChatId; isQuiet: boolean }>()
/** Sessions whose noted news starts a turn once the person has said with which connection the chat continues. Each can be forgotten. */
const untilAllowed = new Map<SessionId, () => void>()
let stopListening: (() => void) | undefined
let isQuitting = false
let unnamed = 0

/**
 * Starts a turn in which the agent reads news that the person didn't type. Settles once the wake was delivered or dropped. A wake that is
 * sent at once rejects if it fails. A delayed one may carry the news of several callers, so it reports its failure instead.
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
 * When the app quits, writes all waiting wakes as notes, which the agents read in their next turns. From then on, new wakes only write
 * their notes and start nothing.
 */
export async function writeWaitingWakes(): Promise<void> {
  isQuitting = true
  stopListening?.()
  stopListening = undefined
  held.clear()
  for (const forget of untilAllowed.values()) forget()
  const entries = Array.from(waiting.values())
  waiting.clear()
  await Promise.all(entries.map((entry) => finish(entry, () => deliver(entry.wake))))
}

/** When the person stops a chat, writes its waiting wakes as notes for the next turn instead of starting one. */
export async function writeWakesOf(chatId: ChatId): Promise<void> {
  for (const delivery of delivering) if (delivery.chatId === chatId) delivery.isQuiet = true
  // Wakes that read their news only when they are sent will notice the stop by themselves.
  const entries = Array.from(waiting).filter(([, { wake }]) => wake.chatId === chatId && typeof wake.part !== 'function')
  for (const [id] of entries) waiting.delete(id)
  await Promise.all(entries.map(([, entry]) => finish(entry, () => deliver(entry.wake, { isQuiet: true }))))
}

export type HeldWake = { readonly isQuiet: boolean; release: () => void }

/**
 * Counts a wake as pending while its news is still being gathered, until it is released. If it is quiet by then, the news should only be
 * written as a note.
 */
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

/** Allows wakes again, for a workspace that opens after another was closed in the same process. */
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
  // The wake was written as a note meanwhile.
  if (waiting.get(id) !== entry) return undefined
  entry.timer = undefined
  const { wake } = entry
  let model: Result<AIGatewayModel, unknown> | undefined
  const of = wake.restingOnly && sessionFor(wake)
  if (of) {
    if (isWorking(wake.workspaceRef, of.chatId, of.sessionId)) return hold(id, entry, of.sessionId)
    // The person may write while the model is looked up. The note must not end up in that turn.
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
    // Whoever waits for this wake brings its news again after the next start.
    if (isQuitting) return release()
  }
  release()
  settled.resolve()
}

/** Holds the wake until the session's turn is over. It then gathers news once more. */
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

/** `model` is passed if it was already looked up. With `isQuiet`, no turn starts. */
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
    const message = await saveNews(of, part)
    if (isOver()) return
    const model = found ?? (await lookUp(of))
    if (isOver()) return
    if (!model.ok && model.error instanceof TypedError.MayNotContinue) return startOnceAllowed(wake, of, message)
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

/** Writes news into its session. If the disk refuses it, nobody else has it, so this waits until the disk takes it. */
async function saveNews({ chatId, sessionId }: OfSession, part: NotePart): Promise<SessionMessage> {
  const { dataDir } = workspaceLayout(getWorkspaceConfig().rootDir)
  for (;;) {
    try {
      return await saveNote(chatId, sessionId, part)
    } catch (error) {
      if (isQuitting || !noteRefusal(dataDir, error)) throw error
      await untilTaken(dataDir)
    }
  }
}

/** Starts the turn for news that is noted already, as soon as its chat may continue. If another turn ends before, it has read the note. */
function startOnceAllowed({ workspaceRef }: Wake, of: OfSession, message: SessionMessage): void {
  const { chatId, sessionId } = of
  untilAllowed.get(sessionId)?.()
  const delivery = { chatId, isQuiet: false }
  delivering.add(delivery)
  const start = async () => {
    const model = await lookUp(of)
    if (!model.ok || untilAllowed.get(sessionId) !== forget) return
    forget()
    const isGone = !resolveChat(chatId) || workspaceRef.isBeingTrashed(chatId)
    if (!delivery.isQuiet && !isGone && !isWorking(workspaceRef, chatId, sessionId))
      workspaceRef.send({ type: 'addMessage', id: chatId, message, model: model.value, saved: true, sessionId })
  }
  const stops = [
    publisher.subscribe('provider-config.updated', () => void start()),
    publisher.subscribe('session.done', (ended) => {
      if (ended.sessionId === sessionId) forget()
    }),
  ]
  const forget = () => {
    untilAllowed.delete(sessionId)
    delivering.delete(delivery)
    for (const stop of stops) stop()
  }
  untilAllowed.set(sessionId, forget)
}

/** Returns the session to wake. Returns nothing for a chat that is gone, is being deleted, or was never written to. */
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

/** Shows in the chat why nobody answered, with an offer to try again. */
async function saveFailedTurn(chatId: ChatId, sessionId: SessionId, error: unknown): Promise<void> {
  const { failureOf } = await import('../step/request-failure.ts')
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
  const saved = await ChatWrites.saveMessageWithParts({ id: newMessageIn(chatId), role: 'assistant', metadata, parts: [] }, chatId)
  if (!saved.ok) capture(saved.error, { chatId, sessionId })
}
