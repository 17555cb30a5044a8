import path from 'node:path'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { newPartIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { holdWithin } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { CHAT_FOLDER_NAMES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { writeOnce } from '@tesselwick/workspace/lib/files/write-once.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId, PartId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { ModelMessage } from 'ai'
import { mkdir } from '../../../base/files/own-data.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { FOLDER_VARIABLES } from '../../../permissions/places/folder-variables.ts'
import { handOffStepIn } from '../../notes/hand-off.ts'
import { estimatedTokens } from '../../../base/turns/tokens.ts'
import {
  CLEAR_FROM_FRACTION,
  clearingStepOf,
  lastMeasuredIn,
  nextToolResultClearing,
  projectedPromptTokens,
  savings,
  type Saving,
} from './next-clearing.ts'
import {
  answeredCalls,
  callKeys,
  clearableResults,
  clearedInput,
  renderedToolResults,
  type ClearableResult,
  type RenderedResult,
} from './rendered-results.ts'

// Old results make up most of a long session. Near the limit, each is replaced by a line that says where it was saved. A clearing is
// recorded in the session and then applied in the same way to every request, so that the provider's cache holds.

type Asked = {
  chatId: ChatId
  /** The messages as the request would send them. */
  messages: readonly SessionMessage[]
  model: AIGatewayModel
  /** Converts the same messages for a provider, with the results up to a given message cleared. */
  convert: (clearedThrough: MessageId | undefined) => Promise<readonly ModelMessage[]>
  readOnly?: boolean
  sessionId: SessionId
  usableTokens: number | undefined
}
type Cleared = {
  messages: ModelMessage[]
  /** Whether there is no room and nothing left that is worth clearing. */
  summaryDue: boolean
  /** The estimated size of the request, if known. */
  projected: number | undefined
}

/** Returns how far results have been cleared. For a task, ignores what its chat cleared after the step that started it. */
export function clearedThroughIn(messages: readonly SessionMessage[]): MessageId | undefined {
  const handOff = handOffStepIn(messages)
  for (const message of messages.toReversed()) {
    const record = message === handOff ? undefined : message.parts.findLast((part) => part.type === 'data-toolResultsCleared')
    if (record?.type === 'data-toolResultsCleared') return record.data.through
  }
  return undefined
}

/** Clears old results from a request. Returns nothing if more would have to be cleared but the request is read-only. */
export async function clearOldToolResults({
  chatId,
  convert,
  messages,
  model,
  readOnly = false,
  sessionId,
  usableTokens,
}: Asked): Promise<Cleared | undefined> {
  let clearedThrough = clearedThroughIn(messages)
  let modelMessages = await convert(clearedThrough)
  const rendered = renderedToolResults(modelMessages)
  const tokensOf = (key: string) => {
    const result = rendered.get(key)
    return result ? estimatedTokens(result) : 0
  }
  const step = clearingStepOf(model, usableTokens)
  const measured = projectedPromptTokens({ messages, model: model.canonicalId, tokensOf })
  const from = step === undefined ? Infinity : step * CLEAR_FROM_FRACTION
  // Usually there is room, and then there is no need to work out what could be cleared.
  const mayBeNear = measured !== undefined && measured >= from
  const results = mayBeNear ? clearableResults(messages, rendered) : []
  const all = mayBeNear ? savings(messages, results, tokensOf) : []
  const projected = measured === undefined ? undefined : measured - clearedSince({ clearedThrough, messages, savings: all })
  const isNear = step !== undefined && projected !== undefined && projected >= from
  const clearing = isNear ? nextToolResultClearing({ clearedThrough, projected, savings: all, step }) : undefined
  const newest = messages.at(-1)
  if (clearing && newest) {
    if (readOnly) return undefined
    const metadata = { createdAt: new Date(), id: newPartIn(chatId), messageId: newest.id, sessionId }
    const recorded = await ChatWrites.savePart({ type: 'data-toolResultsCleared', data: clearing, metadata }, chatId)
    if (recorded.ok) {
      const before = clearedThrough
      clearedThrough = clearing.through
      // Converted again, results no longer refer to cleared ones, so they are saved in full.
      modelMessages = await convert(clearedThrough)
      const whole = renderedToolResults(modelMessages)
      const fresh = clearableResults(messages, whole).filter(
        ({ messageId }) => messageId <= clearing.through && (before === undefined || messageId > before),
      )
      await saveClearedResults({ chatId, rendered: whole, results: fresh })
    }
  }
  return {
    messages: withRecordedClearing({ clearedThrough, messages, modelMessages }),
    projected,
    summaryDue: isNear && !clearing,
  }
}

/** Returns what was cleared after the latest measured request. This happens if the request for which it was cleared has failed. */
function clearedSince({
  clearedThrough,
  messages,
  savings: all,
}: {
  clearedThrough: MessageId | undefined
  messages: readonly SessionMessage[]
  savings: readonly Saving[]
}): number {
  if (clearedThrough === undefined) return 0
  const then = clearedThroughIn(messages.slice(0, lastMeasuredIn(messages)))
  const since = all.filter(({ messageId }) => messageId <= clearedThrough && (then === undefined || messageId > then))
  return since.reduce((sum, { tokens }) => sum + tokens, 0)
}

/** Applies the recorded clearing to a request, in the same way as every request until the next clearing. */
export function withRecordedClearing({
  clearedThrough,
  messages,
  modelMessages,
}: Pick<Asked, 'messages'> & { clearedThrough: MessageId | undefined; modelMessages: readonly ModelMessage[] }): ModelMessage[] {
  if (clearedThrough === undefined) return modelMessages.slice()
  const rendered = renderedToolResults(modelMessages)
  const placeholders = new Map(
    clearableResults(messages, rendered)
      .filter(({ messageId }) => messageId <= clearedThrough)
      .map(({ partId, toolCallId, toolName }) => {
        const characters = rendered.get(toolCallId)?.text.length ?? 0
        return [toolCallId, clearedResultText({ characters, partId, toolName })]
      }),
  )
  const cutCalls = new Set(answeredCalls(messages).flatMap(({ key, messageId }) => (messageId <= clearedThrough ? key : [])))
  const [keyOfCall, keyOfResult] = [callKeys(), callKeys()]
  return modelMessages.map((message): ModelMessage => {
    if (message.role === 'tool') {
      const content = message.content.map((part) => {
        const placeholder = part.type === 'tool-result' ? placeholders.get(keyOfResult(part.toolCallId)) : undefined
        if (part.type !== 'tool-result' || placeholder === undefined) return part
        return { ...part, output: { type: 'text' as const, value: placeholder } }
      })
      return { ...message, content }
    }
    if (message.role !== 'assistant' || typeof message.content === 'string') return message
    const content = message.content.map((part) => {
      if (part.type !== 'tool-call' || part.providerExecuted || !cutCalls.has(keyOfCall(part.toolCallId))) return part
      const cut = clearedInput(part.input)
      return cut ? { ...part, input: cut.input } : part
    })
    return { ...message, content }
  })
}

const savedResultPath = (partId: PartId) => `${CHAT_FOLDER_NAMES.toolOutput}/${partId}.txt`

function clearedResultText({ characters, partId, toolName }: { characters: number; partId: PartId; toolName: string }): string {
  return `[This ${toolName} result (${characters} characters) was cleared from context to save space. It was saved to $${FOLDER_VARIABLES.work}/${savedResultPath(partId)}: read that file if you need it again, or repeat the call if the file is missing and the call is safe to repeat.]`
}

/** Saves results before they are cleared. Failures are only reported: the agent is told to repeat a call whose file is missing. */
export async function saveClearedResults({
  chatId,
  rendered,
  results,
}: {
  chatId: ChatId
  rendered: ReadonlyMap<string, RenderedResult>
  results: readonly ClearableResult[]
}): Promise<void> {
  const report = (error: unknown) => getWorkspaceConfig().captureException(error, { area: 'tool-result-clearing', chatId })
  const folder = workDir(chatId)
  try {
    await mkdir(folder, { recursive: true })
    using outputs = holdWithin(folder, path.join(folder, CHAT_FOLDER_NAMES.toolOutput), { make: true })
    await Promise.all(
      results.map(async ({ partId, toolCallId }) => {
        const { files = 0, text = '' } = rendered.get(toolCallId) ?? {}
        const saved = files ? `${text}\n\n[${files} file(s) the result carried are not saved here]` : text
        // Written completely or not at all, because half a result would pass for a whole one.
        await writeOnce(outputs.at(path.basename(savedResultPath(partId))), Buffer.from(saved)).catch(report)
      }),
    )
  } catch (error) {
    report(error)
  }
}
