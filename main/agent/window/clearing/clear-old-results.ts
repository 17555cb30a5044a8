import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { holdWithin } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { CHAT_FOLDER_NAMES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { writeOnce } from '@tesselwick/workspace/lib/files/write-once.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type MessageId, type PartId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { ModelMessage } from 'ai'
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

// Old results make up most of a long session. Near the limit they go as a line that says where they were saved. A
// clearing is written into the session and applied in the same way from then on, so that the provider's cache holds.

type Asked = {
  chatId: ChatId
  /** As the request sends them. */
  messages: readonly SessionMessage[]
  model: AIGatewayModel
  /** Answers the same messages as a provider reads them, where the results up to one of them are about to be cleared. */
  convert: (clearedThrough: MessageId | undefined) => Promise<readonly ModelMessage[]>
  readOnly?: boolean
  sessionId: SessionId
  usableTokens: number | undefined
}
type Cleared = {
  messages: ModelMessage[]
  /** Nothing is left that is worth clearing, and there is no room. */
  summaryDue: boolean
  /** How large the request is, where that is known. */
  projected: number | undefined
}

/** The clearing in force. What a chat cleared after the step that started a task is not for the task. */
export function clearedThroughIn(messages: readonly SessionMessage[]): MessageId | undefined {
  const handOff = handOffStepIn(messages)
  for (const message of messages.toReversed()) {
    const record = message === handOff ? undefined : message.parts.findLast((part) => part.type === 'data-toolResultsCleared')
    if (record?.type === 'data-toolResultsCleared') return record.data.through
  }
  return undefined
}

/** The request with its old results cleared; nothing where one that may write nothing would have to clear more. */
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
  // Mostly there is room, and what could be cleared need not be known.
  const mayBeNear = measured !== undefined && measured >= from
  const results = mayBeNear ? clearableResults(messages, rendered) : []
  const all = mayBeNear ? savings(messages, results, tokensOf) : []
  const projected = measured === undefined ? undefined : measured - clearedSince({ clearedThrough, messages, savings: all })
  const isNear = step !== undefined && projected !== undefined && projected >= from
  const clearing = isNear ? nextToolResultClearing({ clearedThrough, projected, savings: all, step }) : undefined
  const newest = messages.at(-1)
  if (clearing && newest) {
    if (readOnly) return undefined
    const metadata = { createdAt: new Date(), id: StoreId.newPartId(), messageId: newest.id, sessionId }
    const recorded = await ChatWrites.savePart({ type: 'data-toolResultsCleared', data: clearing, metadata }, chatId)
    if (recorded.ok) {
      const before = clearedThrough
      clearedThrough = clearing.through
      // No search points to a cleared one any more: what is saved is whole.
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

/** What was cleared after the newest measured request, as is so where the one that it was cleared for failed. */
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

/** The clearing in force as every request until the next one applies it. */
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

/** As good as it can: the agent is told to repeat a call whose file is missing. */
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
        // Whole or not at all: half a result would pass for all of it.
        await writeOnce(outputs.at(path.basename(savedResultPath(partId))), Buffer.from(saved)).catch(report)
      }),
    )
  } catch (error) {
    report(error)
  }
}
