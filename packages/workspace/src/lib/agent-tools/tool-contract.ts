import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { Result } from '@tesselwick/shared/result.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { MessageId, PartId, SessionId } from '../ids/store-id.ts'

/** One call of a tool, as the tool receives it. */
export type ToolCall<Input = unknown> = {
  input: Input
  chatId: ChatId
  sessionId: SessionId
  /** The message with the call. `partId` is the call's own part. */
  messageId: MessageId
  partId: PartId
  model: AIGatewayModel
  signal: AbortSignal
}

/** The tool's output, or an error whose message says why the call failed. */
export type ToolResult<Output = unknown> = Result<Output>

/**
 * Runs a call. A tool that shows its output while it grows returns a stream: each result replaces the one before, and the last is final.
 */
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
  /** The name by which the model calls the tool. */
  name: string
  /** Read-only calls may run together; every other call runs alone. */
  readOnly: boolean
  /** The longest time that a call may take. */
  timeoutMs: (call: Pick<ToolCall<Input>, 'input'>) => number
  execute: ToolExecute<Input, Output>
  toModelOutput: (call: { input: Input; output: Output; toolCallId: string }) => ToolModelOutput
}
