import { withoutOpenHalf } from '@tesselwick/shared/whole-text.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { newPartIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type {
  PartMetadata,
  ProviderMetadata,
  ReasoningPart,
  SessionMessagePart,
  TextPart,
  ToolPart,
} from '@tesselwick/workspace/lib/session-message/part.ts'
import { InvalidToolInputError, NoSuchToolError, parsePartialJson, type GeneratedFile, type TextStreamPart, type ToolSet } from 'ai'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { refusedInputText, StepWriteError } from './request-failure.ts'

const CUT_OFF_CALL_TEXT =
  'The reply reached the limit on its length while this call was being written, so it never ran. Make it again with less in it, in several smaller steps.'
const INPUT_PARSE_INTERVAL_MS = 200
const INPUT_PARSE_MAX_UNPARSED_CHARS = 4096

type Options = OfSession & {
  /** Returns the reply's id, which is known before any of the reply arrives. */
  messageId: () => MessageId
  /** Called when a part can't be written, in which case the reply is useless. */
  onWriteFailed: (error: StepWriteError) => void
  now?: () => number
}
/** A call whose input is still arriving. */
type Arriving = { part: ToolPart; text: string; unparsed: number; parsedAt: number }
type StreamPart = TextStreamPart<ToolSet>
type CallPart = Extract<StreamPart, { type: 'tool-call' }>

/**
 * Turns a streamed reply into the parts of its message. Parts that are still arriving are held in memory with the running turn, where every
 * reader sees them. Finished parts are written to the log.
 */
export class ReplyWriter {
  readonly #options: Options
  readonly #now: () => number
  readonly #texts = new Map<string, TextPart>()
  readonly #thoughts = new Map<string, ReasoningPart>()
  /** By the provider's call id, which a reply may reuse once a call is complete. */
  readonly #calls = new Map<string, Arriving>()
  readonly #writes = new Set<Promise<void>>()
  /** Calls to an unknown tool, or with an input that the tool's schema refused. */
  readonly refused: { part: ToolPart; error: unknown }[] = []
  /** Whether the reply has a call that can run or that the provider ran. */
  hasUsableCall = false
  /** Whether nothing of the reply has been kept. */
  isEmpty = true

  constructor(options: Options) {
    this.#options = options
    this.#now = options.now ?? Date.now
  }

  /** Takes the reply's next part. Ignores parts that have no content. */
  async take(part: StreamPart): Promise<void> {
    switch (part.type) {
      case 'text-start':
        this.#texts.delete(part.id)
        return this.closeThoughts()
      case 'text-delta':
        return this.#growText(part.id, part.text, part.providerMetadata)
      case 'text-end':
        return this.#endText(part.id, part.providerMetadata)
      case 'reasoning-start':
      case 'reasoning-delta':
        return this.#growThought(part.id, part.type === 'reasoning-delta' ? part.text : '', part.providerMetadata)
      case 'reasoning-end':
        return this.#endThought(part.id, part.providerMetadata)
      case 'tool-input-start': {
        this.closeThoughts()
        // Many providers complete calls only at the end of the reply, so show what has arrived of the earlier ones.
        for (const before of this.#calls.values()) if (before.unparsed) await this.#showInput(before)
        const call = this.#newCall(part.toolName, part.id, part.providerExecuted)
        this.#calls.set(part.id, { part: call, text: '', unparsed: 0, parsedAt: -Infinity })
        return this.#save(call)
      }
      case 'tool-input-delta':
        return this.#growInput(part.id, part.delta)
      case 'tool-call':
        return this.#completeCall(part)
      case 'tool-result':
        if (part.providerExecuted && !part.preliminary) this.#endCall(part.toolCallId, { state: 'output-available', output: part.output })
        return undefined
      case 'tool-error':
        if (part.providerExecuted) this.#endCall(part.toolCallId, { state: 'output-error', errorText: wordsOf(part.error) })
        return undefined
      case 'source': {
        const { id: sourceId, providerMetadata } = part
        const common = { ...withProvider(providerMetadata), metadata: this.#metadata({ ended: true }), sourceId }
        if (part.sourceType === 'url') this.#save({ ...common, type: 'source-url', url: part.url, ...titled(part.title) })
        else {
          const { filename, mediaType, title } = part
          this.#save({ ...common, type: 'source-document', mediaType, title, ...(filename !== undefined && { filename }) })
        }
        return undefined
      }
      case 'file':
        this.closeThoughts()
        return this.#save({
          type: 'file',
          mediaType: part.file.mediaType,
          url: dataURLOf(part.file),
          metadata: this.#metadata({ ended: true }),
          ...withProvider(part.providerMetadata),
        })
      default:
        return undefined
    }
  }

  /** Marks all thoughts as complete, because the reply has moved on. */
  closeThoughts(): void {
    for (const [id, part] of this.#thoughts) if (part.state === 'streaming') this.#closeThought(id, part)
  }

  /**
   * Finishes what is still open at the end of the reply. With `outOfRoom`, the length limit cut the newest calls short, so they fail with
   * an error that tells the model.
   */
  async finish({ outOfRoom }: { outOfRoom: boolean }): Promise<void> {
    this.closeThoughts()
    for (const { part, text } of this.#calls.values()) {
      if (part.state !== 'input-streaming') continue
      const parsed = await withInputSoFar(part, text)
      this.#save(outOfRoom ? failed(parsed, CUT_OFF_CALL_TEXT, this.#date()) : parsed)
    }
    // Their inputs were refused only because the limit cut them short.
    for (const { part } of outOfRoom ? this.refused : []) {
      const parsed = typeof part.input === 'string' ? await withInputSoFar(part, part.input) : part
      this.#save({ ...parsed, errorText: CUT_OFF_CALL_TEXT })
    }
    await this.landed()
  }

  /** Resolves once all pending writes are done or have failed. */
  async landed(): Promise<void> {
    while (this.#writes.size) await Promise.all(this.#writes)
  }

  #growText(id: string, delta: string, providerMetadata?: ProviderMetadata) {
    const before = this.#texts.get(id)
    // Providers begin texts that stay empty.
    if (!before && !delta) return
    if (!before) this.closeThoughts()
    const part: TextPart = before ?? { type: 'text', text: '', state: 'streaming', metadata: this.#metadata() }
    const grown = { ...part, text: part.text + delta, ...withProvider(providerMetadata, part.providerMetadata) }
    this.#texts.set(id, grown)
    this.#save({ ...grown, text: withoutOpenHalf(grown.text, delta) })
  }

  #endText(id: string, providerMetadata?: ProviderMetadata) {
    const part = this.#texts.get(id)
    this.#texts.delete(id)
    // A blank text is not written, and disappears with the running turn.
    if (!part || !/\S/.test(part.text)) return
    const metadata = { ...part.metadata, endedAt: this.#date() }
    this.#save({ ...part, state: 'done', metadata, ...withProvider(providerMetadata, part.providerMetadata) })
  }

  #growThought(id: string, delta: string, providerMetadata?: ProviderMetadata) {
    const before = this.#thoughts.get(id)
    const part: ReasoningPart = before ?? { type: 'reasoning', text: '', state: 'streaming', metadata: this.#metadata() }
    const grown = { ...part, text: part.text + delta, ...withProvider(providerMetadata, part.providerMetadata) }
    this.#thoughts.set(id, grown)
    if (grown.text || grown.state === 'done') this.#save({ ...grown, text: withoutOpenHalf(grown.text, delta) })
  }

  #endThought(id: string, providerMetadata?: ProviderMetadata) {
    const part = this.#thoughts.get(id)
    this.#thoughts.delete(id)
    if (!part) return
    const signed = { ...part, ...withProvider(providerMetadata, part.providerMetadata) }
    // Providers need their signatures back, so keep one even if it arrives after the thought has ended.
    if (part.state === 'streaming') this.#closeThought(undefined, signed)
    else if (providerMetadata) this.#save(signed)
  }

  #closeThought(id: string | undefined, part: ReasoningPart) {
    const closed: ReasoningPart = {
      ...part,
      text: part.text.trimEnd(),
      state: 'done',
      metadata: { ...part.metadata, endedAt: this.#date() },
    }
    if (id !== undefined) this.#thoughts.set(id, closed)
    if (closed.text || closed.providerMetadata) this.#save(closed)
  }

  async #growInput(id: string, delta: string) {
    const call = this.#calls.get(id)
    if (!call) return
    call.text += delta
    call.unparsed += delta.length
    if (inputParseDue(call, this.#now())) await this.#showInput(call)
  }

  async #showInput(call: Arriving) {
    call.unparsed = 0
    call.parsedAt = this.#now()
    const { value } = await parsePartialJson(call.text)
    if (value === undefined) return
    call.part = { ...call.part, input: value }
    this.#save(call.part)
  }

  #completeCall(call: CallPart) {
    this.closeThoughts()
    const { input, providerExecuted, providerMetadata, toolCallId, toolName } = call
    const arriving = this.#calls.get(toolCallId)?.part
    const begun = arriving?.state === 'input-streaming' ? arriving : this.#newCall(toolName, toolCallId, providerExecuted)
    const complete: ToolPart = {
      ...begun,
      input,
      state: 'input-available',
      ...(providerMetadata && { callProviderMetadata: providerMetadata }),
    }
    const part = call.invalid ? failed(complete, wordsOf(call.error), this.#date()) : complete
    this.#calls.set(toolCallId, { part, text: '', unparsed: 0, parsedAt: 0 })
    if (call.invalid) this.refused.push({ part, error: call.error })
    else this.hasUsableCall = true
    this.#save(part)
  }

  #endCall(toolCallId: string, end: Pick<ToolPart, 'state' | 'output' | 'errorText'>) {
    const call = this.#calls.get(toolCallId)
    if (!call) return
    call.part = { ...call.part, ...end, metadata: { ...call.part.metadata, endedAt: this.#date() } }
    this.#save(call.part)
  }

  #newCall(toolName: string, toolCallId: string, providerExecuted?: boolean): ToolPart {
    const part: ToolPart = { type: `tool-${toolName}`, toolCallId, state: 'input-streaming', metadata: this.#metadata() }
    return providerExecuted ? { ...part, providerExecuted } : part
  }

  #save(part: SessionMessagePart): void {
    this.isEmpty = false
    const { chatId, onWriteFailed } = this.#options
    const write = ChatWrites.savePart(part, chatId).then((saved) => {
      this.#writes.delete(write)
      if (!saved.ok) onWriteFailed(new StepWriteError('A part of the reply could not be saved', { cause: saved.error }))
    })
    this.#writes.add(write)
  }

  #metadata({ ended = false } = {}): PartMetadata {
    const { messageId, sessionId } = this.#options
    const createdAt = this.#date()
    return { id: newPartIn(this.#options.chatId), createdAt, messageId: messageId(), sessionId, ...(ended && { endedAt: createdAt }) }
  }

  #date = () => new Date(this.#now())
}

/** Whether it is time to show a call's growing input again. */
export function inputParseDue({ parsedAt, unparsed }: Pick<Arriving, 'parsedAt' | 'unparsed'>, now: number): boolean {
  return now - parsedAt >= INPUT_PARSE_INTERVAL_MS || unparsed >= INPUT_PARSE_MAX_UNPARSED_CHARS
}

async function withInputSoFar(part: ToolPart, text: string): Promise<ToolPart> {
  const { value } = await parsePartialJson(text || undefined)
  return value === undefined ? part : { ...part, input: value }
}

const failed = (part: ToolPart, errorText: string, endedAt: Date): ToolPart => ({
  ...part,
  state: 'output-error',
  errorText,
  metadata: { ...part.metadata, endedAt },
})

function wordsOf(error: unknown): string {
  if (NoSuchToolError.isInstance(error)) return `There is no tool called ${error.toolName}.`
  if (InvalidToolInputError.isInstance(error)) return refusedInputText(error)
  return error instanceof Error ? error.message : typeof error === 'string' ? error : JSON.stringify(error ?? 'The call failed')
}

const titled = (title: string | undefined) => (title === undefined ? {} : { title })
const dataURLOf = ({ base64, mediaType }: GeneratedFile) => `data:${mediaType};base64,${base64}`

function withProvider(given?: ProviderMetadata, before?: ProviderMetadata): { providerMetadata?: ProviderMetadata } {
  return given ? { providerMetadata: { ...before, ...given } } : {}
}
