/*
 * Runs a model tool outside a real agent turn. It fills in a complete call, executes the tool
 * inside a call context, keeps the last result, and passes its output through the tool's own
 * `toModelOutput`, so a caller sees both the structured output and the text.
 */
import type { AIGatewayModel, ModelFeature } from '@tesselwick/ai-gateway/lib/model.ts'
import type { ToolCall } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { withinCall } from '../../base/turns/call-context.ts'
import { journalOf } from '../../shell/changes/journal.ts'
import { CHAT, SESSION } from '../../shell/file-system/chat-disk.fixture.ts'
import { lastResult, type ModelTool } from './model-tool.ts'

export const modelWith = (...features: ModelFeature[]) => ({ features }) as unknown as AIGatewayModel

/** Calls a tool like the agent's run does, and returns what the model reads. */
export async function callTool(tool: ModelTool, input: Record<string, unknown>, more: Partial<ToolCall> = {}) {
  const call: ToolCall = {
    chatId: CHAT,
    sessionId: SESSION,
    messageId: StoreId.newMessageId(),
    partId: StoreId.newPartId(),
    model: modelWith('inputImage', 'inputFile'),
    signal: new AbortController().signal,
    input,
    ...more,
  }
  // Read from the finished `call`, so a `sessionId` or `partId` given in `more` counts here too. A
  // session without a journal gets its id plus `-test`.
  const changes = { journal: journalOf(call.sessionId) ?? `${call.sessionId}-test`, call: call.partId }
  const result = await withinCall({ changes }, () => lastResult(tool.execute(call)))
  if (!result?.ok) return { error: result?.error.message ?? 'The tool answered nothing' }
  const output = result.value as Record<string, unknown>
  const told = tool.toModelOutput({ input, output, toolCallId: 'call' })
  // Content output can hold other parts beside text, so only its first text part is taken.
  const text = told.type === 'content' ? told.value.find((part) => part.type === 'text')?.text : String(told.value)
  return { output, text: text ?? '' }
}
