import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { untilAborted, withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { newMessageIn, newPartIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import { recordChanged } from '@tesselwick/workspace/lib/chats/record-changes.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { nextUlid } from '@tesselwick/workspace/lib/ids/mint.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { chatRecords } from '@tesselwick/workspace/lib/records/write/this-chat-records.ts'
import { SYNTHETIC_MODEL_ID, type SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { DataPart, PartMetadata, SessionMessagePart, ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart, isTypedByUser } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { StopReason } from '@tesselwick/workspace/lib/session-message/stopped-call.ts'
import type { StopNotice } from '@tesselwick/workspace/lib/topics.ts'
import type { OfSession, TurnHook } from '../../base/turns/turn-hook.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { outsideCalls } from '../../base/turns/call-context.ts'
import { publisher } from '../../base/publisher.ts'
import { journalOf } from '../../shell/changes/journal.ts'
import type { TurnStages } from '../contracts.ts'
import { abortReasonOf, REQUEST_ABORT_BACKSTOP_MS, type AbortReason } from '../step/abort-reason.ts'
import { CAPACITY_WAIT_FACTOR, getErrorAction, MAX_ATTEMPT_COUNT, MAX_CAPACITY_WAITS, retryWait } from '../step/error-action.ts'
import type { SettledStep } from '../step/run-step.ts'
import {
  isOpenCall,
  nextToolCallBatch,
  runToolCall,
  saveStoppedToolCallPart,
  toolCallActorId,
  withoutFinishedToolCall,
  type ToolCallQueue,
  type ToolOfCall,
} from '../step/tool-calls.ts'
import { MAX_OUTPUT_LIMIT_RUN, outputLimitRun } from '../step/turn-note.ts'
import { abortedOrAfter } from './abortable.ts'

/** How many steps a session takes before it waits for the person. */
const UNATTENDED_STEPS = 500
/** How many steps a chat's tasks take together before they wait for the person. */
const UNATTENDED_TASK_STEPS = 2500
/** After this, a stopped run ends no matter what it waits for. One second is for its last writes, and one more for a slow disk. */
export const STOP_FAILSAFE_MS = REQUEST_ABORT_BACKSTOP_MS + 2000
/** How long stopped calls may take to wind down before the session's next run can begin. */
const CALLS_GRACE_MS = 1000
/** How many of the latest answered messages a run remembers, in case one is announced late. */
const HEARD_KEPT = 16

export type SessionActorInput = OfSession & {
  model: AIGatewayModel
  stages: TurnStages
  /** If empty, the run answers the session as it is stored. */
  queuedMessages: readonly Omit<Arrival, 'model'>[]
  maxStepCount?: number
  /** All waits between attempts are multiples of this. */
  baseLLMRetryDelayMs: number
  /** How long a reply may be silent. */
  llmRequestChunkTimeoutMs: number
  onDone: (done: SessionDone) => void
}

/** A message on its way to a session, with the model that will answer it. */
export type Arrival = { message: SessionMessage; model: AIGatewayModel; saved: boolean }
export type SessionDone = {
  actorId: string
  chatId: OfSession['chatId']
  error?: Error
  /** Messages that came too late for this run and were not stopped. The session's next run answers them. */
  leftOver: readonly Arrival[]
  /** Set if another run over the stored session was requested, with the model for it. */
  runAgain?: AIGatewayModel
}

const capture = captureFor('agent-session')

/**
 * One run of one chat session. It answers the messages that it is given, step by step, until nothing is left to do, a failure ends it, or
 * somebody stops it. Its methods are the events that it accepts. The run itself is a single loop, so a session never has two requests at
 * once.
 */
export class SessionActor {
  readonly id = `session:${nextUlid()}`
  readonly chatId: OfSession['chatId']
  readonly sessionId: OfSession['sessionId']
  readonly #input: SessionActorInput
  /** Messages that no step has taken up yet. */
  #queued: Queued[]
  /** Messages that arrived after the run began to end. */
  #late: Arrival[] = []
  /** Messages that a stop left unanswered. They are still written to the log. */
  readonly #held: Queued[] = []
  #runAgain: AIGatewayModel | undefined
  #model: AIGatewayModel
  #calls: ToolCallQueue = { runningToolCallActorIds: [], toolCallQueue: [] }
  #stopNotice: StopNotice | undefined
  #error: Error | undefined
  #state: 'running' | 'ending' | 'ended' = 'running'
  /** `#stop` aborts the whole run, `#interruption` only what it is currently doing. */
  readonly #stop = new AbortController()
  #interruption = new AbortController()
  /** Whether the run is waiting between two attempts at a request. */
  #isWaiting = false
  #failsafe: NodeJS.Timeout | undefined
  #lastStep: SettledStep | undefined
  #journal: string | undefined
  /** The latest messages that this run's requests told the model of. */
  heard: readonly MessageId[] = []
  readonly #over = Promise.withResolvers<void>()
  /** Settles once the run is over. */
  readonly ended = this.#over.promise

  constructor(input: SessionActorInput) {
    this.#input = input
    this.chatId = input.chatId
    this.sessionId = input.sessionId
    this.#model = input.model
    this.#queued = input.queuedMessages.map((arrival) => ({ ...arrival, services: false }))
  }

  /** Readers use these to see whether there is a run and whether it is working. */
  get tags(): string[] {
    if (this.#state === 'ended') return []
    return this.#stopNotice ? ['alive', 'stopping', 'working'] : ['alive', 'working']
  }

  start(): void {
    this.#tellTags()
    // A call can begin the turn, such as one that starts a task, but the turn is no part of it.
    void outsideCalls(() => this.#run())
  }

  /** Gives the run a message for its next step. With `interrupt`, that step begins at once. */
  take({ interrupt = false, ...arrival }: Arrival & { interrupt?: boolean }): void {
    const { message, model, saved } = arrival
    if (!this.#isTaking) return void this.#late.push(arrival)
    // A request that was sent after the message was written has already told the model of it.
    if (this.heard.includes(message.id)) return undefined
    this.#choose(model)
    this.#queued.push({ message, saved, services: true })
    this.#input.stages.messageArrived?.(this.sessionId)
    if (interrupt) this.#interruption.abort('message' satisfies AbortReason)
    return undefined
  }

  turnToWaitingMessage(): boolean {
    const isWaiting = this.#isTaking && this.#queued.some(({ message, services }) => services && isTypedByUser(message))
    if (!isWaiting || this.#interruption.signal.aborted) return false
    this.#interruption.abort('message' satisfies AbortReason)
    return true
  }

  /**
   * Requests an answer to the session as it is stored. A run that is under way already does that, so repeated requests lead to one answer.
   */
  requestRun(model: AIGatewayModel): void {
    if (this.#isTaking) this.#choose(model)
    else this.#runAgain = model
  }

  /** Uses this model for the next request. If the run is waiting for another model's provider, stops the wait. */
  #choose(model: AIGatewayModel) {
    const isAnother = model.uri !== this.#model.uri
    this.#model = model
    if (isAnother && this.#isWaiting) this.#interruption.abort('message' satisfies AbortReason)
  }

  /** Whether the run still accepts messages. Once it is ending, the session's next run takes them. */
  get #isTaking(): boolean {
    return this.#state === 'running' && !this.#stopNotice
  }

  /** Marks the run as ending. A run that the failsafe has already ended stays ended. */
  #leave() {
    if (this.#state === 'running') this.#state = 'ending'
  }

  /** Ends the run. Waiting messages stay in the log unanswered. Only the first stop counts. */
  stop(notice: StopNotice, reason: AbortReason): void {
    if (this.#state === 'ended') return
    this.#held.push(...this.#queued, ...this.#late.map((late) => ({ ...late, services: false })))
    this.#queued = []
    this.#late = []
    this.#runAgain = undefined
    if (this.#stopNotice) return
    this.#stopNotice = notice
    this.heard = []
    this.#failsafe = setTimeout(() => this.#end(), STOP_FAILSAFE_MS)
    this.#stop.abort(reason)
    this.#tellTags()
  }

  readonly #report = (error: unknown) => capture(error, { chatId: this.chatId, sessionId: this.sessionId })

  async #run() {
    let endTurn = () => {}
    try {
      endTurn = chatRecords().beginTurn(this.chatId, this.sessionId, this.#stop.signal)
      await this.#hooks('begins', this.#of)
      this.#journal = journalOf(this.sessionId)
      await this.#takeSteps()
    } catch (error) {
      // Don't answer the waiting messages now: they would fail in the same way.
      this.#held.push(...this.#queued.splice(0))
      this.#stop.abort('unknown' satisfies AbortReason)
      this.#error = error instanceof Error ? error : new Error(String(error))
      this.#report(error)
      this.#leave()
      if (this.#lastStep) {
        const { recordBrokenOffTurn } = await import('../step/run-step.ts')
        await recordBrokenOffTurn(this.#lastStep.message, this.chatId, error).catch(this.#report)
      }
    }
    this.#leave()
    try {
      await this.#finish()
    } catch (error) {
      this.#report(error)
    }
    endTurn()
    this.#end()
  }

  /**
   * Takes one step after another. Returns in the same tick in which the run turns out to be over, so that no message can arrive in between.
   */
  async #takeSteps(): Promise<void> {
    const { baseLLMRetryDelayMs, stages } = this.#input
    /** Failed attempts at the same step, and waits for room on the platform. */
    let failed = 0
    let waits = 0
    let correction: string | undefined
    let wasJudged = false

    // If the run is stopped before its first step, that step only records the stop.
    if (this.#stop.signal.aborted && this.#state === 'running') await this.#step(undefined)
    while (!this.#stop.signal.aborted) {
      let known: number
      let limit: StepLimit | undefined
      do {
        known = this.#queued.length
        if (!failed && !waits) limit = await this.#reachedLimit()
        // If the person wrote meanwhile, a new count has begun.
      } while (this.#queued.length > known)
      if (limit && !this.#stop.signal.aborted) {
        this.#leave()
        // The next run would stop here as well.
        this.#held.push(...this.#queued.splice(0))
        return this.#noteMaxSteps(limit)
      }
      if (this.#queued.length) {
        wasJudged = false
        // The correction only asks about links. New messages come first.
        correction = undefined
      }
      const step = await this.#step(correction)
      if (this.#stop.signal.aborted) return
      const action = getErrorAction(step.message)

      if (action.type !== 'continue') {
        if (this.#interruption.signal.aborted) {
          failed = waits = 0
          continue
        }
        if (action.type === 'error') this.#error = action.error
        const mayAsk = action.type === 'retry' ? ++failed < MAX_ATTEMPT_COUNT : action.type === 'wait' && ++waits <= MAX_CAPACITY_WAITS
        if (!mayAsk) {
          this.#leave()
          return
        }
        const asked = step.message.metadata.error?.retryAfterMs
        const wait = action.type === 'wait' ? CAPACITY_WAIT_FACTOR * baseLLMRetryDelayMs : retryWait(failed, baseLLMRetryDelayMs, asked)
        this.#isWaiting = true
        await this.#tellWait(step, wait)
        await abortedOrAfter(this.#signal, wait)
        this.#isWaiting = false
        if (this.#stop.signal.aborted) await this.#tellStopped(step)
        if (this.#interruption.signal.aborted) failed = waits = 0
        continue
      }

      failed = waits = 0
      correction = undefined
      await this.#runCalls(step)
      if (this.#stop.signal.aborted) return
      if (this.#hasMore) continue
      const messages = await this.#messages()
      const isAsking = stages.waitsForPerson?.(messages.find(({ id }) => id === step.message.id)?.parts ?? [])
      if (step.message.metadata.finishReason === 'length' && !isAsking) {
        const run = outputLimitRun(messages)
        if (run < MAX_OUTPUT_LIMIT_RUN) continue
        await this.#noteOnLastStep({ type: 'data-outputLimit', data: { continuations: run - 1 } })
      } else if (await stages.shouldContinue({ messages })) {
        continue
      } else if (!wasJudged && !madeCalls(step)) {
        wasJudged = true
        correction = await stages.endOfTurnNote?.({ ...this.#of, messages })
        if (correction) continue
      }
      if (!this.#hasMore) {
        this.#leave()
        return
      }
    }
  }

  get #of(): OfSession {
    return { chatId: this.chatId, sessionId: this.sessionId }
  }

  get #hasMore(): boolean {
    return this.#queued.length > 0
  }

  get #signal(): AbortSignal {
    return AbortSignal.any([this.#stop.signal, this.#interruption.signal])
  }

  async #step(correction: string | undefined): Promise<SettledStep> {
    const { llmRequestChunkTimeoutMs: chunkTimeoutMs, stages } = this.#input
    // What talks to models is a large part of the app's code, and no window should wait for it.
    const { runStep } = await import('../step/run-step.ts')
    while (this.#queued.some(isUnsettled)) await this.#settle(this.#queued)
    this.#queued = []
    this.#interruption = new AbortController()
    const step = await runStep({
      ...this.#of,
      chunkTimeoutMs,
      model: this.#model,
      signal: this.#signal,
      stages,
      ...(correction && { correction }),
    })
    this.#lastStep = step
    if (!this.#stopNotice) this.heard = Array.from(step.heard).toSorted().slice(-HEARD_KEPT)
    this.#queued = this.#queued.filter(({ message }) => !step.heard.has(message.id))
    return step
  }

  /** Shows readers that the turn is waiting, and until when. */
  async #tellWait({ message }: SettledStep, wait: number) {
    const metadata = { ...message.metadata, retryAt: new Date(Date.now() + wait) }
    const saved = await ChatWrites.saveMessage({ ...message, metadata }, this.chatId)
    if (!saved.ok) capture(saved.error, { chatId: this.chatId, sessionId: this.sessionId })
  }

  /** Records that the turn ended because it was stopped, not because of what it was waiting for. */
  async #tellStopped({ message }: SettledStep) {
    const error = { kind: 'aborted' as const, message: 'Aborted', reason: abortReasonOf(this.#stop.signal) }
    const saved = await ChatWrites.saveMessage({ ...message, metadata: { ...message.metadata, error } }, this.chatId)
    if (!saved.ok) capture(saved.error, { chatId: this.chatId, sessionId: this.sessionId })
  }

  /** Runs a reply's calls in order until they are done or the run is cut off. */
  async #runCalls({ message, parts }: SettledStep) {
    const { agent } = this.#input.stages
    const toolOf: ToolOfCall = ({ type }) => {
      const name = type.slice('tool-'.length)
      return Object.hasOwn(agent.agentTools, name) ? agent.agentTools[name] : undefined
    }
    const signal = this.#signal
    this.#calls = { runningToolCallActorIds: [], toolCallQueue: parts.filter(isToolPart).filter(isToRun) }
    while (this.#calls.toolCallQueue.length && !signal.aborted) {
      const batch = nextToolCallBatch(this.#calls.toolCallQueue, toolOf)
      this.#calls = { ...this.#calls, runningToolCallActorIds: batch.map(toolCallActorId) }
      const calls = batch.map(async (part) => {
        await runToolCall({ ...this.#of, model: this.#model, part, signal, tool: toolOf(part) })
        this.#calls = withoutFinishedToolCall(this.#calls, toolCallActorId(part))
      })
      const finished = Promise.all(calls)
      await untilAborted(finished, signal, () => {})
      if (!signal.aborted) {
        await this.#leaveOutWaiting(message.id)
        continue
      }
      await this.#stopCalls(this.#calls.toolCallQueue, signal.reason as AbortReason)
      finished.catch(this.#report)
      await withinTimeout(Promise.allSettled(calls), CALLS_GRACE_MS)
    }
    if (signal.aborted) await this.#stopCalls(this.#calls.toolCallQueue, signal.reason as AbortReason)
    await this.#hooks('callsEnd', this.#of)
  }

  /** Ends the waiting calls that would act before the person has answered what the reply has just asked them. */
  async #leaveOutWaiting(reply: MessageId) {
    const { waitsForPerson } = this.#input.stages
    const { toolCallQueue } = this.#calls
    if (!waitsForPerson || !toolCallQueue.length) return
    const parts = await this.#partsOf(reply)
    const waiting = toolCallQueue.filter((call) => waitsForPerson(parts, call))
    await this.#stopCalls(waiting, 'question')
    this.#calls = { ...this.#calls, toolCallQueue: toolCallQueue.filter((call) => !waiting.includes(call)) }
  }

  async #partsOf(message: MessageId): Promise<readonly SessionMessagePart[]> {
    const read = await ChatReads.transcript({ ...this.#of, inherited: false, only: new Set([message]) })
    return read.ok ? (read.value[0]?.parts ?? []) : []
  }

  async #stopCalls(calls: readonly ToolPart[], reason: StopReason) {
    await Promise.all(calls.map((part) => saveStoppedToolCallPart({ chatId: this.chatId, part, reason })))
  }

  /** Writes each message to the log, and whether it joined a turn that was under way, which its sender could only guess. */
  async #settle(messages: readonly Queued[]) {
    for (const queued of messages.filter(isUnsettled)) {
      const { joinedMidTurn: _, ...metadata } = queued.message.metadata
      queued.message = { ...queued.message, metadata: { ...metadata, ...(queued.services && { joinedMidTurn: true }) } }
      const { parts: __, ...record } = queued.message
      const write = queued.saved
        ? ChatWrites.saveMessage(record, this.chatId)
        : ChatWrites.saveMessageWithParts(queued.message, this.chatId)
      const written = await write
      if (!written.ok) throw written.error
      queued.saved = true
    }
  }

  async #messages(): Promise<readonly SessionMessage[]> {
    const read = await ChatReads.history(this.#of)
    if (!read.ok) throw read.error
    return read.value
  }

  /** Returns the limit that the steps since the person last did something have reached. */
  async #reachedLimit(): Promise<StepLimit | undefined> {
    const { maxStepCount = UNATTENDED_STEPS } = this.#input
    const read = await ChatReads.unattendedSteps(this.#of)
    if (!read.ok) throw read.error
    const { ofTasks = 0, own } = read.value
    if (own >= maxStepCount) return { maxStepCount }
    return ofTasks >= UNATTENDED_TASK_STEPS ? { maxStepCount: UNATTENDED_TASK_STEPS, ofTasks: true } : undefined
  }

  /** Records that the step limit ended the run, which the model reads in the next turn. */
  async #noteMaxSteps(limit: StepLimit) {
    const id = newMessageIn(this.chatId)
    const now = new Date()
    const part = this.#note({ type: 'data-maxSteps', data: limit }, id, now)
    const metadata = {
      createdAt: now,
      finishedAt: now,
      finishReason: 'max-steps',
      modelId: SYNTHETIC_MODEL_ID,
      providerId: 'system',
      sessionId: this.sessionId,
      synthetic: true,
    }
    const saved = await ChatWrites.saveMessageWithParts({ id, role: 'assistant', metadata, parts: [part] }, this.chatId)
    if (!saved.ok) throw saved.error
  }

  async #noteOnLastStep(note: Pick<DataPart<'outputLimit'>, 'data' | 'type'>) {
    if (!this.#lastStep) return
    const saved = await ChatWrites.savePart(this.#note(note, this.#lastStep.message.id), this.chatId)
    if (!saved.ok) throw saved.error
  }

  #note(
    note: Pick<DataPart<'maxSteps' | 'outputLimit'>, 'data' | 'type'>,
    messageId: MessageId,
    createdAt = new Date(),
  ): SessionMessagePart {
    const metadata: PartMetadata = { id: newPartIn(this.chatId), createdAt, messageId, sessionId: this.sessionId }
    return { ...note, metadata } as SessionMessagePart
  }

  /** Makes the run's last writes, however it ended. */
  async #finish() {
    const { signal } = this.#stop
    const last = this.#lastStep?.message.id
    const open = last ? (await this.#partsOf(last)).filter(isToolPart).filter(isOpenCall) : []
    const writes = [
      this.#stopCalls(open, signal.aborted ? (signal.reason as AbortReason) : 'unknown'),
      this.#settle(this.#held.filter(({ saved }) => !saved)),
    ]
    // A failed write must not keep the hooks from learning that the turn ended.
    await Promise.all(writes.map((write) => write.catch(this.#report)))
    if (!this.#input.stages.hooks?.length) return
    const history = await ChatReads.transcript({ ...this.#of, inherited: false, live: false })
    await this.#hooks('ends', {
      ...this.#of,
      messages: history.ok ? history.value : [],
      ...(last && { lastStep: last }),
      ...(this.#stopNotice && { notice: this.#stopNotice }),
      ...(this.#journal !== undefined && { journal: this.#journal }),
    })
  }

  async #hooks<Moment extends keyof TurnHook>(moment: Moment, turn: Parameters<NonNullable<TurnHook[Moment]>>[0]) {
    for (const hook of this.#input.stages.hooks ?? []) {
      try {
        await (hook[moment] as ((given: typeof turn) => unknown) | undefined)?.(turn)
      } catch (error) {
        this.#report(error)
      }
    }
  }

  /** Announces that the run is over. From then on, the session can have another. */
  #end() {
    if (this.#state === 'ended') return
    this.#state = 'ended'
    clearTimeout(this.#failsafe)
    const { chatId, sessionId } = this
    publisher.publish('session.done', { id: chatId, sessionId, ...(this.#stopNotice && { notice: this.#stopNotice }) })
    recordChanged(chatId, 'agent')
    this.#over.resolve()
    const waiting = this.#queued.map(({ message, saved }) => ({ message, model: this.#model, saved }))
    this.#input.onDone({
      actorId: this.id,
      chatId,
      leftOver: [...waiting, ...this.#late],
      ...(this.#runAgain && { runAgain: this.#runAgain }),
      ...(this.#error && { error: this.#error }),
    })
  }

  #tellTags() {
    recordChanged(this.chatId, 'agent')
  }
}

type StepLimit = DataPart<'maxSteps'>['data']

/** A message that waits for a step. `services` is set if it arrived in the middle of the turn. */
type Queued = { message: SessionMessage; saved: boolean; services: boolean }

const isUnsettled = ({ services, message, saved }: Queued) => !saved || (message.metadata.joinedMidTurn ?? false) !== services
const isToRun = ({ providerExecuted, state }: ToolPart) => !providerExecuted && state === 'input-available'
const madeCalls = ({ parts }: SettledStep) => parts.some((part) => isToolPart(part) && !part.providerExecuted)
