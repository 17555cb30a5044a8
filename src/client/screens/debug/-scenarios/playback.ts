/*
 * Turns the acts of a script into a list of frames that can be shown one after the other. Each
 * visible change first replaces `messages` with a new list, and `record` then keeps that list in a
 * frame with a mark. Parts land in the last message, which must be an assistant step, so a step is
 * opened before them, either per act or once for a group. A part keeps its id through its states,
 * which lets `put` replace it instead of adding another. The activity, the last separate call, the
 * running flag and the clock carry over from act to act.
 */
import { StoreId, type PartId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { SYNTHETIC_MODEL_ID, type MessageMetadata, type SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { DataPart, PartMetadata, SessionMessagePart, ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isDataPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { describeParts, type Act, type CallAct, type ScenarioNote } from './acts.ts'
import { callDetail } from './call-detail.ts'
import type { Frame, Mark } from './frame.ts'
import { growingChunks, wordCount } from './growing-chunks.ts'

const AGENT_NAME = 'Tesselwick'
/** The player's clock advances by this much each time that it is read. */
const TICK_MS = 700

/** What stays the same in all states of a call. */
type Seat = { toolCallId: string; metadata: PartMetadata }
/**
 * `finished` covers success and failure; the call's `error` decides which one it becomes.
 */
export type CallPhase = 'streaming' | 'queued' | 'running' | 'finished'

/** A call in one of its states. A queued call has no start time, which is the only difference from a running one. */
export function toolPart(
  { error, input, output, streamed, type }: Omit<CallAct, 'kind'>,
  { metadata, toolCallId }: Seat,
  phase: CallPhase,
  time = metadata.createdAt,
): ToolPart {
  const call = { type, toolCallId }
  switch (phase) {
    case 'streaming':
      // Without a partial input the key is left out altogether, so `input` reads as undefined in
      // this state.
      return { ...call, metadata, state: 'input-streaming', ...(streamed && { input: streamed }) }
    case 'queued':
      return { ...call, metadata, state: 'input-available', input }
    case 'running':
      return { ...call, metadata: { ...metadata, startedAt: time }, state: 'input-available', input }
    case 'finished': {
      const finished = { ...call, metadata: { ...metadata, startedAt: time, endedAt: time }, input }
      // The comparison with `undefined` makes an empty error text count as a failure too.
      return error === undefined
        ? { ...finished, state: 'output-available', output }
        : { ...finished, state: 'output-error', errorText: error }
    }
  }
}

type PlaybackOptions = {
  /** How many words arrive at once. Takes precedence over the script. */
  chunkWords?: number
  /**
   * Pass an id if others must know it beforehand, as with tasks whose frames are looked up by
   * session.
   */
  sessionId?: SessionId
  /** The time of the first message, in milliseconds. */
  start?: number
}

/** Plays the acts of a scripted chat, and creates a frame for every visible change. */
export class Playback {
  readonly frames: Frame[] = []
  readonly sessionId: SessionId
  /** Never modify this list, because frames keep references to it. */
  messages: readonly SessionMessage[] = []

  /**
   * Copied into each frame. A user message sets it, and `endTurn` clears it.
   */
  private running = false
  /**
   * Merged into the calls that follow, until prose or a user message clears it. Reasoning leaves
   * it in place.
   */
  private activity = ''
  /**
   * The call to which facts refer. Calls of a batch don't set it.
   */
  private lastCall: PartId | undefined
  private readonly chunkWords: number | undefined
  private now: number

  constructor({ chunkWords, sessionId = StoreId.newSessionId(), start = Date.now() }: PlaybackOptions = {}) {
    this.chunkWords = chunkWords
    this.sessionId = sessionId
    this.now = start
  }

  /** With `ownStep`, anything added to a reply starts a new step first. */
  act = (act: Act, ownStep: boolean): void => {
    switch (act.kind) {
      case 'activity':
        this.activity = act.title
        return
      case 'batch':
        return this.playBatch(act.calls, ownStep)
      case 'call':
        return this.playCall(act, ownStep)
      case 'context':
        this.append('session-context', { agentName: AGENT_NAME, realRole: act.realRole }, (placed) => [
          { metadata: placed(), state: 'done', text: act.text, type: 'text' },
        ])
        return this.record({ kind: 'context', detail: act.realRole })
      // Opens a step even within a group, where `ownStep` is false.
      case 'empty-step':
        this.beginStep()
        return this.record({ kind: 'empty-step' })
      case 'facts': {
        if (!this.lastCall) return
        // Given facts replace the empty defaults, but `settled` and `step` come last and can't be
        // overridden. No step is opened, so the facts join the current reply.
        const seen = { apps: [], counts: [], files: [], hosts: [], ...act.facts }
        this.put({ type: 'data-stepFacts', data: { ...seen, settled: true, step: this.lastCall }, metadata: this.partMetadata() })
        return this.record({ kind: 'notes', detail: 'facts' })
      }
      case 'fail': {
        if (ownStep) this.beginStep()
        const step = this.openStep('an error needs an open assistant step to land on')
        const { error, model } = act
        // The error stays on the step, which also keeps `beginStep` from later marking that step
        // as ended by its calls.
        this.replaceLast({
          ...step,
          metadata: { ...step.metadata, ...(model && { aiGatewayModel: model }), error, finishReason: 'error' },
        })
        return this.endTurn({ phase: 'failed', detail: error.kind })
      }
      case 'max-steps':
        // Appended directly and not through `beginStep`, so the reply before it isn't given a
        // finish reason.
        this.append(
          'assistant',
          { finishReason: 'max-steps', modelId: SYNTHETIC_MODEL_ID, providerId: 'system', synthetic: true },
          (placed) => [{ type: 'data-maxSteps', data: { maxStepCount: act.maxStepCount }, metadata: placed() }],
        )
        return this.endTurn({ phase: 'capped' })
      case 'notes':
        if (ownStep) this.beginStep()
        // Several notes are put one by one but share a single frame.
        for (const part of act.parts) this.put(placedNote(part, this.partMetadata()))
        return this.record({ kind: 'notes', detail: describeParts(act.parts) })
      case 'pause':
        // Repeats the current messages in a new frame, so time passes in the player without a
        // change.
        return this.record({ kind: 'pause' })
      case 'prose':
        this.activity = ''
        return this.stream('text', act.text, act.chunkCount, ownStep)
      case 'reasoning':
        return this.stream('reasoning', act.text, undefined, ownStep)
      case 'same-step':
        this.beginStep()
        // The inner acts get `false`, so they share the step that was just opened.
        for (const inner of act.acts) this.act(inner, false)
        return
      case 'stop':
        return this.endTurn({ phase: 'stopped' })
      case 'user': {
        const { parts = [], text } = act
        this.activity = ''
        this.append('user', {}, (placed) => [
          ...(text ? [{ metadata: placed(), state: 'done', text, type: 'text' } as const] : []),
          ...parts.map((part) => placedNote(part, placed())),
        ])
        // Set before recording, so the frame of the user message already shows the agent at work.
        // Spreading a length of 0 below adds no `detail`.
        this.running = true
        return this.record({ kind: 'user', ...(parts.length && { detail: describeParts(parts) }) })
      }
    }
  }

  private playCall(given: CallAct, ownStep: boolean) {
    if (ownStep) this.beginStep()
    const call = this.stamp(given)
    // One seat serves all phases of the call. A new one per phase would add parts instead of
    // changing the state of one.
    const seat = this.newSeat()
    this.lastCall = seat.metadata.id
    this.put(toolPart(call, seat, 'streaming'))
    this.recordCall(call, 'streaming')
    this.run(call, seat)
  }

  private playBatch(given: readonly CallAct[], ownStep: boolean) {
    if (ownStep) this.beginStep()
    // All calls are queued before the first one runs, hence the two loops. Each then runs to its
    // end before the next starts.
    const seated = given.map((each) => {
      const call = this.stamp(each)
      const seat = this.newSeat()
      this.put(toolPart(call, seat, 'queued'))
      this.recordCall(call, 'queued')
      return { call, seat }
    })
    for (const { call, seat } of seated) this.run(call, seat)
  }

  private run(call: CallAct, seat: Seat) {
    // The part is put before the frame is recorded, because a frame holds the messages as they are
    // at that moment.
    this.put(toolPart(call, seat, 'running', this.time()))
    this.recordCall(call, 'running')
    this.put(toolPart(call, seat, 'finished', this.time()))
    this.recordCall(call, call.error === undefined ? 'done' : 'failed')
  }

  private stream(type: 'reasoning' | 'text', text: string, asked: number | undefined, ownStep: boolean) {
    if (ownStep) this.beginStep()
    const kind = type === 'text' ? 'prose' : 'reasoning'
    // Created once, so that each longer piece replaces the one before it.
    const metadata = this.partMetadata()
    // With 12 words and 5 at once this gives 3 pieces. If neither number is given, `growingChunks`
    // uses its own default.
    const count = this.chunkWords ? Math.ceil(wordCount(text) / this.chunkWords) : asked
    for (const chunk of growingChunks(text, count)) {
      this.put({ metadata, state: 'streaming', text: chunk, type })
      this.record({ kind, phase: 'streaming' })
    }
    // The last piece already had the complete text. This state adds the end time, and for prose it
    // lets the reply count as finished.
    this.put({ metadata: { ...metadata, endedAt: this.time() }, state: 'done', text, type })
    this.record({ kind, phase: 'done' })
  }

  /** Adds to a call the work to which it belongs. */
  private stamp(call: CallAct): CallAct {
    if (!this.activity) return call
    const { activity } = this
    // The activity comes first, so one in the call's own input wins.
    return { ...call, input: { activity, ...call.input }, ...(call.streamed && { streamed: { activity, ...call.streamed } }) }
  }

  /** Starts a new reply. The previous one ended with its calls. */
  private beginStep() {
    const last = this.messages.at(-1)
    // A reply that already finished with its text, or that failed, keeps its metadata.
    if (last?.role === 'assistant' && !last.metadata.finishedAt && !last.metadata.error)
      this.replaceLast({ ...last, metadata: { ...last.metadata, finishReason: 'tool-calls', finishedAt: this.time() } })
    this.append('assistant', {}, () => [])
  }

  private append(
    role: SessionMessage['role'],
    more: Partial<MessageMetadata>,
    partsOf: (placed: () => PartMetadata) => SessionMessagePart[],
  ) {
    const id = StoreId.newMessageId()
    const { sessionId } = this
    // Read once, so a message and the parts created with it have the same time.
    const createdAt = this.time()
    // `partsOf` is a function because its parts need the id of a message that is only being
    // created here.
    const parts = partsOf(() => ({ id: StoreId.newPartId(), createdAt, messageId: id, sessionId }))
    this.messages = [...this.messages, { id, role, metadata: { createdAt, sessionId, ...more }, parts }]
  }

  /** Adds a part to the current step, or replaces its earlier state. */
  private put(part: SessionMessagePart) {
    const step = this.openStep()
    const at = step.parts.findIndex(({ metadata }) => metadata.id === part.metadata.id)
    const parts = at < 0 ? [...step.parts, part] : step.parts.with(at, part)
    // The end is worked out anew with each part. If a call follows finished prose in the same
    // step, the reply is open again and loses its `finishedAt`.
    const { finishedAt: _, ...metadata } = step.metadata
    this.replaceLast({ ...step, parts, metadata: isSaid(parts) ? { ...metadata, finishedAt: this.time() } : metadata })
  }

  private openStep(rule = 'a part needs an open assistant step to land in'): SessionMessage {
    const last = this.messages.at(-1)
    if (last?.role !== 'assistant') throw new Error(rule)
    return last
  }

  private replaceLast(message: SessionMessage) {
    // `with` copies the list, which leaves earlier frames untouched. It throws on an empty list,
    // so callers make sure that there is a last message.
    this.messages = this.messages.with(-1, message)
  }

  private newSeat(): Seat {
    const metadata = this.partMetadata()
    return { toolCallId: `call_${metadata.id}`, metadata }
  }

  private partMetadata(): PartMetadata {
    const { id: messageId } = this.openStep()
    return { id: StoreId.newPartId(), createdAt: this.time(), messageId, sessionId: this.sessionId }
  }

  private time(): Date {
    // Advances before returning: with a `start` of 0, the first reading is 700.
    this.now += TICK_MS
    return new Date(this.now)
  }

  private endTurn(how: Pick<Mark, 'detail' | 'phase'>) {
    this.running = false
    this.record({ kind: 'turn', ...how })
  }

  private recordCall({ input, type }: CallAct, phase: Mark['phase']) {
    // Taken from the full input, so the mark of a streaming call already has its detail while the
    // part may still lack an input.
    const detail = callDetail(input)
    this.record({ kind: 'call', phase, toolType: type, ...(detail !== undefined && { detail }) })
  }

  private record(mark: Mark) {
    this.frames.push({ isAgentRunning: this.running, mark, messages: this.messages })
  }
}

const placedNote = (part: ScenarioNote, metadata: PartMetadata) => ({ ...part, metadata }) as DataPart

/** Whether a reply is complete: its text is finished, and only notes follow. */
function isSaid(parts: readonly SessionMessagePart[]): boolean {
  // Notes are skipped. A call, reasoning or streaming text in last place means that the reply goes
  // on, while a step with nothing but notes counts as complete.
  const last = parts.findLast((part) => !isDataPart(part))
  return !last || (last.type === 'text' && last.state === 'done')
}

/** Plays a whole script. */
export function playScript(script: readonly Act[], options?: PlaybackOptions): readonly Frame[] {
  const playback = new Playback(options)
  // `true` gives each reply act at the top level its own step; `same-step` is the way to group
  // them.
  for (const act of script) playback.act(act, true)
  return playback.frames
}
