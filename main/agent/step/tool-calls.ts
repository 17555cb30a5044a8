import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { fail, ok } from '@tesselwick/shared/result.ts'
import type { ToolCall, ToolContract, ToolExecute, ToolResult } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { STOPPED_CALL_TEXTS, type StopReason } from '@tesselwick/workspace/lib/session-message/stopped-call.ts'
import { longDuration } from '@tesselwick/shared/duration-words.ts'
import { z } from 'zod'
import { withinCall, withTurnContext } from '../../base/turns/call-context.ts'
import { journalOf } from '../../shell/changes/journal.ts'
import { refusalForMarks } from './left-out-marks.ts'

// Runs the calls of a reply, in the reply's order.

/** Half of what providers were seen to serve one person at once. */
const MAX_CONCURRENT_TOOL_CALLS = 8

/** What is needed of a tool to run a stored call. */
type RunnableTool = Pick<ToolContract, 'execute' | 'readOnly' | 'timeoutMs'>
export type ToolOfCall = (part: Pick<ToolPart, 'type'>) => RunnableTool | undefined

/** Returns the calls to run next: all read-only ones at the front, or a single call that changes something. */
export function nextToolCallBatch(queue: readonly ToolPart[], toolOf: ToolOfCall): ToolPart[] {
  if (!queue.length) throw new Error('No tool call to execute')
  const firstChange = queue.findIndex((part) => !toolOf(part)?.readOnly)
  if (firstChange === 0) return [queue[0]]
  return queue.slice(0, Math.min(firstChange < 0 ? queue.length : firstChange, MAX_CONCURRENT_TOOL_CALLS))
}

/** Uses the part's own id, because providers may use a call id twice in one reply. */
export const toolCallActorId = ({ metadata }: Pick<ToolPart, 'metadata'>): string => `toolCall:${metadata.id}`

export type ToolCallQueue = { toolCallQueue: readonly ToolPart[]; runningToolCallActorIds: readonly string[] }

export function withoutFinishedToolCall({ runningToolCallActorIds, toolCallQueue }: ToolCallQueue, actorId: string): ToolCallQueue {
  return {
    runningToolCallActorIds: runningToolCallActorIds.filter((id) => id !== actorId),
    toolCallQueue: toolCallQueue.filter((part) => toolCallActorId(part) !== actorId),
  }
}

type RunningCall = {
  chatId: ChatId
  sessionId: SessionId
  model: AIGatewayModel
  part: ToolPart
  tool: RunnableTool | undefined
  /** Aborted when the session stops. The stop then records how the call ended. */
  signal: AbortSignal
}

/** Some system errors have no message, but providers refuse a chat that contains an empty failure. */
const NO_WORDS = 'The tool failed and did not say why.'

/** Runs one call and records its result. Rejects only if the result can't be written. */
export async function runToolCall({ chatId, model, part, sessionId, signal, tool }: RunningCall): Promise<void> {
  const { id: partId, messageId } = part.metadata
  const ids = { chatId, sessionId, messageId, partId }
  const update = async (change: (current: ToolPart) => ToolPart) => {
    // Checked at the moment of writing, so that whoever ends the call first wins.
    const written = await ChatWrites.updatePart(ids, (current) => (isToolPart(current) && isOpenCall(current) ? change(current) : current))
    if (!written.ok) throw written.error
  }
  const end = (result: ToolResult) => update((current) => endedCall(current, result))

  await update((current) => ({ ...current, metadata: { ...current.metadata, startedAt: new Date() } }))
  if (!tool) return end(fail(new Error(`There is no tool for ${part.type}.`)))
  const refusal = await refusalForMarks(part.input, () => textToChange({ chatId, input: part.input, messageId, partId, sessionId }))
  if (refusal !== undefined) return end(fail(new Error(refusal)))

  const overdue = new AbortController()
  const callSignal = AbortSignal.any([signal, overdue.signal])
  const run = async () => {
    // A call must always end, or it would be sent to the model without a result.
    let last: ToolResult = fail(new Error('The tool ended without an answer.'))
    try {
      const call = { input: part.input, messageId, model, partId, sessionId, signal: callSignal, chatId }
      for await (const { kind, result } of streamTool(tool.execute, call)) {
        if (callSignal.aborted) return
        if (kind === 'final') last = result
        else if (result.ok) await update((current) => ({ ...endedCall(current, result), preliminary: true }))
      }
    } catch (error) {
      const message = error instanceof Error ? error.message : 'An unexpected error occurred'
      last = fail(new Error(`Something went wrong while running '${part.type}': ${message}`))
    }
    if (!callSignal.aborted) await end(last)
  }

  const limit = timeLimitOf(tool, part)
  await withinTimeout(run(), limit, async () => {
    overdue.abort(new Error('The call took too long'))
    if (!signal.aborted) await end(fail(new Error(`The call was stopped because it took longer than ${longDuration(limit)}.`)))
  })
}

/** Reads the file that a call writes to. Returns nothing if it names none, or one that can't be read. */
async function textToChange({ input, ...call }: Omit<ToolCall, 'model' | 'signal'>): Promise<string | undefined> {
  const { data } = FileInputSchema.safeParse(input)
  if (!data) return undefined
  // Few calls need this, and the session must start without it.
  const { onFile } = await import('../../agent-tools/model-tools/file-tool.ts')
  const read = await onFile({ ...call, input: data }, async (disk, resolved) => ok(await disk.fs.readFile(await disk.existing(resolved))))
  return read.ok ? read.value : undefined
}
const FileInputSchema = z.object({ filePath: z.string() })

function timeLimitOf({ timeoutMs }: RunnableTool, { input }: ToolPart): number {
  try {
    return Math.max(0, timeoutMs({ input }))
  } catch {
    // The input comes from another build. The tool itself will report what is wrong with it.
    return Infinity
  }
}

function endedCall(current: ToolPart, result: ToolResult): ToolPart {
  const { errorText: _, output: __, preliminary: ___, ...call } = current
  const metadata = { ...current.metadata, endedAt: new Date() }
  return result.ok
    ? { ...call, metadata, state: 'output-available', output: result.value, preliminary: false }
    : { ...call, metadata, state: 'output-error', errorText: result.error.message.trim() ? result.error.message : NO_WORDS }
}

type ToolStep = { kind: 'preliminary' | 'final'; result: ToolResult }

/** Yields a tool's results as they come. The last one is repeated as the final result. */
async function* streamTool(execute: ToolExecute, call: ToolCall): AsyncGenerator<ToolStep, void> {
  const journal = journalOf(call.sessionId)
  const changes = journal === undefined ? undefined : { journal, call: call.partId }
  const inTurn = <Answer>(work: () => Answer) => withTurnContext(call, () => withinCall({ ...(changes && { changes }) }, work))
  const running = inTurn(() => execute(call))
  if (!(Symbol.asyncIterator in running)) {
    yield { kind: 'final', result: await running }
    return
  }
  const values = inTurn(() => running[Symbol.asyncIterator]())
  let last: ToolResult | undefined
  let isOver = false
  try {
    for (;;) {
      const next = await inTurn(() => values.next())
      isOver = next.done === true
      if (next.done) break
      last = next.value
      yield { kind: 'preliminary', result: last }
    }
    if (last) yield { kind: 'final', result: last }
  } finally {
    if (!isOver) await inTurn(() => values.return?.())
  }
}

type StoppedCall = { chatId: ChatId; part: ToolPart; reason: StopReason }

/** Ends a call that won't finish by itself. If its result arrived first, the call keeps that. */
export async function saveStoppedToolCallPart({ chatId, part, reason }: StoppedCall): Promise<void> {
  const { id: partId, messageId, sessionId } = part.metadata
  const written = await ChatWrites.updatePart({ chatId, messageId, partId, sessionId }, (current) => {
    if (!isToolPart(current) || !isOpenCall(current)) return current
    const { output: _, preliminary: __, ...call } = current
    const metadata = { ...current.metadata, endedAt: new Date(), ...(reason === 'agent' && { stoppedBy: 'agent' as const }) }
    return { ...call, metadata, state: 'output-error', errorText: STOPPED_CALL_TEXTS[reason] }
  })
  if (!written.ok) throw written.error
}

/** Whether a call is unfinished: waiting, running, or with its input still arriving. */
export function isOpenCall({ preliminary, state }: Pick<ToolPart, 'preliminary' | 'state'>): boolean {
  return state === 'input-available' || state === 'input-streaming' || preliminary === true
}
