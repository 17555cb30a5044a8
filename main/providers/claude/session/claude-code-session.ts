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

/** How long a process may neither be told nor say anything. One that hangs in the middle of a reply is ended by this as well. */
const IDLE_MS = 10 * 60_000
const STDERR_CHUNKS = 20
const END_TURN_REASON = 'The person said more in the meantime.'

type PendingResult = { promise: Promise<CallToolResult>; resolve: (result: CallToolResult) => void }

/**
 * A running Claude Code and the conversation with it. It serves one step at a time and outlives it: Claude Code keeps what was said,
 * so that the next step only adds what is new.
 */
export class ClaudeCodeSession {
  /** What the process serves, by which those who keep it find it. */
  readonly key: string
  readonly onClose: () => void
  readonly transcript: ClaudeCodeTranscript | undefined
  readonly builtInTools: ReadonlySet<string>
  readonly effort: string | undefined
  readonly modelId: string

  readonly input = new Pushable<InputFrame>()
  /** Ends once Claude Code has. To be read through `nextMessage`. */
  readonly messages: AsyncIterator<ClaudeCodeMessage, void>
  /** Results that Claude Code waits for, or that came before it asked, by the id of the tool call. */
  readonly results = new Map<string, PendingResult>()
  /** Settles once the process has ended, or could not be started. */
  readonly exited: Promise<void>

  /** Claude Code has begun to answer what it was told last. */
  replied = false
  /** Ends Claude Code's turn after the tools that it waits for, before it asks the model again. */
  endTurnAfterTools = false
  closed = false
  rateLimit: RateLimitReport | undefined

  /** The transcript's entry after which the reply of the current step begins. */
  stepBeganAt: string | undefined

  /** Fingerprints of the messages that led to the last reply. The step that reads a reply keeps these three. */
  seen: readonly string[] = []
  /** The calls of the last reply whose results are still to come. */
  awaitingToolCallIds: readonly string[] = []
  /** The fingerprint of the last reply (`replyPrintOf`), by which another one in its place is told. */
  replyPrint: string | undefined
  /** Fingerprints of what Claude Code was told since its turn began. */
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
        const started = startProcess(start, (chunk) => this.keepStderr(chunk))
        void started.stopped.then(exited.resolve)
        return started
      },
      onTrouble: (words) => this.keepStderr(`${words}\n`),
    })
    this.messages = { next: () => this.read() }
    this.touch()
  }

  /** The last that Claude Code wrote to its standard error. */
  get stderr(): string {
    return this.stderrTail.join('')
  }

  /** Puts off the end that an idle process meets. */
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

  /** Goes on with what a request adds to the conversation. */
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
   * Tells a history as if Claude Code had held that conversation itself, and starts a turn on its last frame. Claude Code would put a
   * frame that it has not taken yet behind the one that asks for a turn, so each is waited for.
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

  /** Remembers what Claude Code was told, so that a note is given to it once in a turn. */
  noteGiven(messages: readonly PromptMessage[], isNewTurn: boolean): void {
    this.notesGiven = new Set([...(isNewTurn ? [] : this.notesGiven), ...messages.map(fingerprintOf)])
  }

  /** What Claude Code answers without asking a model. The answer is its own: whoever uses it checks it. */
  control<Name extends keyof ControlRequests>(name: Name, ...input: ControlRequests[Name]): Promise<unknown> {
    this.touch()
    return this.conversation.control(name, ...input)
  }

  /** How much of the plan is used. */
  usage(): Promise<unknown> {
    return this.control('usage')
  }

  /** The models that the account offers. */
  async supportedModels(): Promise<unknown> {
    const started = await this.conversation.started
    return typeof started === 'object' && started && 'models' in started ? started.models : undefined
  }

  async useModel(model: string): Promise<void> {
    await this.control('setModel', model)
  }

  /** `rawMaxTokens` is the context window of the model in use. */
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
    // The results of tools, to which the next reply is. Those of a search in the middle of a reply are part of it.
    if (read.value.type === 'user' && read.value.uuid && !this.replied) this.stepBeganAt = read.value.uuid
    return read
  }

  /** Whichever comes first makes it: the call, or the result that a request brings. */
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
