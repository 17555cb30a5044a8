import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { Result } from '@tesselwick/shared/result.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { MessageId, PartId, SessionId } from '../ids/store-id.ts'

/** One call of a tool, as the agent's run hands it over. */
export type ToolCall<Input = unknown> = {
  input: Input
  chatId: ChatId
  sessionId: SessionId
  /** The reply that holds the call, and the call's own part. */
  messageId: MessageId
  partId: PartId
  /** The session's model. */
  model: AIGatewayModel
  /** Fires when the call is to stop. */
  signal: AbortSignal
}

/** An output, or an error whose message is what the call failed with. */
export type ToolResult<Output = unknown> = Result<Output>

/** A tool that shows its output as it grows answers a stream: each result stands in for the one before, the last is final. */
export type ToolExecute<Input = unknown, Output = unknown> = (
  call: ToolCall<Input>,
) => Promise<ToolResult<Output>> | AsyncIterable<ToolResult<Output>>

/** What the model reads of a finished call. */
export type ToolModelOutput =
  | { type: 'text'; value: string }
  | { type: 'json'; value: unknown }
  | { type: 'error-text'; value: string }
  | { type: 'content'; value: ToolModelContent[] }

export type ToolModelContent =
  | { type: 'text'; text: string }
  | { type: 'file'; data: Uint8Array | string; mediaType: string; filename?: string }

export type ToolContract<Input = unknown, Output = unknown> = {
  /** As the model calls it. */
  name: string
  /** Read-only calls may run together; every other call runs alone. */
  readOnly: boolean
  /** The most that the call may take. */
  timeoutMs: (call: Pick<ToolCall<Input>, 'input'>) => number
  execute: ToolExecute<Input, Output>
  toModelOutput: (call: { input: Input; output: Output; toolCallId: string }) => ToolModelOutput
}
