import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import type { CallToolResult } from '@modelcontextprotocol/server'
import type { Continuation } from '../continuation/plan.ts'
import { fingerprintOf } from '../continuation/request-view.ts'
import type { ControlRequests } from '../driver/control-requests.ts'
import type { Conversation } from '../driver/conversation.ts'
import type { HistoryBlock, HistoryFrame, InputFrame } from '../driver/frames.ts'
import type { ClaudeCodeMessage, RateLimitReport } from '../driver/messages.ts'
import { openConversation } from '../driver/open-conversation.ts'
import { toolResultToMCP } from './content/tool-results.ts'
import { turnContent } from './content/turn-content.ts'
import { claudeCodeEnvironment } from './environment.ts'
import type { PromptMessage } from './prompt.ts'
import { Pushable } from '../driver/pushable.ts'
import { endTurnOnResults, historyFrameTaken } from './read-messages.ts'
import { sessionFolder } from './session-folder.ts'
import type { ClaudeCodeShape, ClaudeCodeTranscript } from './shape.ts'
import { startProcess } from './start-process.ts'
import { mcpServer, SERVER_NAME, TOOL_PREFIX } from './tool-server.ts'
import { transcriptOptions } from './transcript-options.ts'

/** How long a process may neither receive nor send anything. This also ends a process that hangs in the middle of a reply. */
const IDLE_MS = 10 * 60_000
const STDERR_CHUNKS = 20
const END_TURN_REASON = 'The person said more in the meantime.'

type PendingResult = { promise: Promise<CallToolResult>; resolve: (result: CallToolResult) => void }

/**
 * A running Claude Code process and its conversation. It handles one step at a time and continues afterwards. Claude Code remembers the
 * conversation, so the next step only sends what is new.
 */
export class ClaudeCodeSession {
  /** What the process is for. Used to find it again. */
  readonly key: string
  readonly onClose: () => void
  readonly transcript: ClaudeCodeTranscript | undefined
  readonly builtInTools: ReadonlySet<string>
  readonly effort: string | undefined
  readonly modelId: string

  readonly input = new Pushable<InputFrame>()
  /** Ends when Claude Code exits. Read it through `nextMessage`. */
  readonly messages: AsyncIterator<ClaudeCodeMessage, void>
  /** Results that Claude Code is waiting for, or that arrived before it asked, by tool call id. */
  readonly results = new Map<string, PendingResult>()
  /** Settles once the process has ended, or couldn't be started. */
  readonly exited: Promise<void>

  /** Whether Claude Code has started to answer the latest input. */
  replied = false
  /** Ends Claude Code's turn after the tools that it is waiting for, before it calls the model again. */
  endTurnAfterTools = false
  closed = false
  /** Whether the program couldn't be started at all. */
  notStarted = false
  rateLimit: RateLimitReport | undefined

  /** The transcript's entry before the current step's reply. */
  stepBeganAt: string | undefined

  /** Fingerprints of the messages before the last reply. The step that reads a reply updates this field and the next two. */
  seen: readonly string[] = []
  /** The last reply's calls that have no results yet. */
  awaitingToolCallIds: readonly string[] = []
  /** The last reply's fingerprint (`replyPrintOf`), which shows whether another reply has taken its place. */
  replyPrint: string | undefined
  /** Fingerprints of what Claude Code has been told since its turn began. */
  notesGiven: ReadonlySet<string> = new Set()

  private readonly stderrTail: string[] = []
  private readonly conversation: Conversation
  private readonly idleMs: number
  private idleTimer: NodeJS.Timeout | undefined

  constructor(
    key: string,
    shape: ClaudeCodeShape,
    onClose: () => void,
    transcript?: ClaudeCodeTranscript,
    { idleMs = IDLE_MS }: { idleMs?: number } = {},
  ) {
    this.key = key
    this.onClose = onClose
    this.transcript = transcript
    this.builtInTools = new Set(shape.builtInTools)
    this.effort = shape.effort
    this.modelId = shape.modelId
    this.idleMs = idleMs

    const cwd = sessionFolder(shape.configDir)
    mkdirSync(cwd, { recursive: true })
    const exited = Promise.withResolvers<void>()
    this.exited = exited.promise
    this.conversation = openConversation(this.input, {
      executable: shape.executablePath,
      cwd,
      environment: claudeCodeEnvironment(shape.configDir),
      model: shape.modelId,
      effort: shape.effort,
      systemPrompt: shape.systemPrompt,
      builtInTools: shape.builtInTools,
      allowedTools: [`mcp__${SERVER_NAME}`, ...shape.builtInTools],
      toolAliases: Object.fromEntries(shape.tools.map(({ name }) => [name, TOOL_PREFIX + name])),
      transcript: transcriptOptions(transcript),
      server: { name: SERVER_NAME, instance: mcpServer(shape.tools, (id) => this.takeResult(id)) },
      afterTools: () => (this.endTurnAfterTools ? { continue: false, stopReason: END_TURN_REASON } : undefined),
      startProcess: (start) => {
        const started = startProcess(
          start,
          (chunk) => this.keepStderr(chunk),
          () => (this.notStarted = true),
        )
        void started.stopped.then(exited.resolve)
        return started
      },
      onTrouble: (words) => this.keepStderr(`${words}\n`),
    })
    this.messages = { next: () => this.read() }
    this.touch()
  }

  /** The end of Claude Code's standard error. */
  get stderr(): string {
    return this.stderrTail.join('')
  }

  /** Restarts the time after which an idle process is ended. */
  touch(): void {
    clearTimeout(this.idleTimer)
    if (this.closed) return
    this.idleTimer = setTimeout(() => this.close(), this.idleMs)
    this.idleTimer.unref()
  }

  /** Starts a turn. */
  send(content: readonly HistoryBlock[]): void {
    this.touch()
    const uuid = randomUUID()
    this.stepBeganAt = uuid
    this.input.push({ type: 'user', message: { role: 'user', content: [...content] }, parent_tool_use_id: null, uuid })
  }

  /** Continues with what a request adds to the conversation. */
  async continueWith(continuation: Continuation): Promise<void> {
    this.touch()
    this.replied = false
    if (continuation.type === 'turn') {
      this.noteGiven(continuation.messages, true)
      return this.send(turnContent(continuation.messages))
    }
    const { followedBy, results } = continuation
    this.endTurnAfterTools = followedBy.length > 0
    try {
      for (const { output, toolCallId } of results) this.pendingResult(toolCallId).resolve(toolResultToMCP(output))
      if (!followedBy.length) return
      await endTurnOnResults(this)
    } finally {
      this.endTurnAfterTools = false
    }
    this.noteGiven(followedBy, false)
    this.send(turnContent(followedBy))
  }

  /**
   * Sends a history as if Claude Code had been part of that conversation, and starts a turn with its last frame. Each frame must be
   * accepted before the next is sent: Claude Code would otherwise put it after the frame that starts the turn.
   */
  async replay(frames: readonly HistoryFrame[]): Promise<void> {
    for (const frame of frames.slice(0, -1)) {
      this.touch()
      if (frame.role === 'assistant') {
        this.input.push({ type: 'assistant', message: { ...frame }, parent_tool_use_id: null })
        continue
      }
      this.input.push({
        type: 'user',
        message: { ...frame },
        parent_tool_use_id: null,
        shouldQuery: false,
        client_composed: true,
        uuid: randomUUID(),
      })
      await historyFrameTaken(this)
    }
    const last = frames.at(-1)
    if (last?.role !== 'user') throw new Error('The history does not end on the user’s side.')
    this.send(last.content)
  }

  /** Remembers what Claude Code has been told, so that it gets each note only once per turn. */
  noteGiven(messages: readonly PromptMessage[], isNewTurn: boolean): void {
    this.notesGiven = new Set([...(isNewTurn ? [] : this.notesGiven), ...messages.map(fingerprintOf)])
  }

  /** Sends a request that Claude Code answers without calling a model. The answer isn't validated, so callers must do that. */
  control<Name extends keyof ControlRequests>(name: Name, ...input: ControlRequests[Name]): Promise<unknown> {
    this.touch()
    return this.conversation.control(name, ...input)
  }

  usage(): Promise<unknown> {
    return this.control('usage')
  }

  async supportedModels(): Promise<unknown> {
    const started = await this.conversation.started
    return typeof started === 'object' && started && 'models' in started ? started.models : undefined
  }

  async useModel(model: string): Promise<void> {
    await this.control('setModel', model)
  }

  /** `rawMaxTokens` is the current model's context window. */
  contextUsage(): Promise<unknown> {
    return this.control('contextUsage')
  }

  close(): void {
    if (this.closed) return
    this.closed = true
    clearTimeout(this.idleTimer)
    for (const { resolve } of this.results.values()) resolve({ content: [{ type: 'text', text: 'The session ended.' }], isError: true })
    this.results.clear()
    this.input.end()
    this.conversation.close()
    this.onClose()
  }

  private async read(): Promise<IteratorResult<ClaudeCodeMessage, void>> {
    const read = await this.conversation.messages.next()
    this.touch()
    if (read.done) return read
    const { type } = read.value
    if (type === 'assistant' || type === 'stream_event') this.replied = true
    // These are tool results, which the next reply answers. Results of a search in the middle of a reply are part of that reply.
    if (read.value.type === 'user' && read.value.uuid && !this.replied) this.stepBeganAt = read.value.uuid
    return read
  }

  /** Created by whichever comes first: the call, or its result in a request. */
  private pendingResult(id: string): PendingResult {
    let pending = this.results.get(id)
    if (!pending) this.results.set(id, (pending = Promise.withResolvers<CallToolResult>()))
    return pending
  }

  private async takeResult(id: string): Promise<CallToolResult> {
    const result = await this.pendingResult(id).promise
    this.results.delete(id)
    return result
  }

  private keepStderr(chunk: string): void {
    this.stderrTail.push(chunk)
    this.stderrTail.splice(0, this.stderrTail.length - STDERR_CHUNKS)
  }
}
