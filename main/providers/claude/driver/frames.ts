/** Content in the Messages API's format, limited to what the app writes. */
export type ContentBlock = TextBlock | ImageBlock | DocumentBlock
export type TextBlock = { type: 'text'; text: string }
export type ImageBlock = {
  type: 'image'
  source: { type: 'base64'; media_type: string; data: string } | { type: 'url'; url: string }
}
type DocumentBlock = { type: 'document'; source: { type: 'base64'; media_type: 'application/pdf'; data: string } }

/** Blocks that occur only in an earlier conversation. */
export type HistoryBlock =
  | ContentBlock
  | { type: 'thinking'; thinking: string; signature: string }
  | { type: 'redacted_thinking'; data: string }
  | { type: 'tool_use' | 'server_tool_use'; id: string; name: string; input: unknown }
  | { type: 'tool_result'; tool_use_id: string; content: ContentBlock[]; is_error?: boolean }

/** A message of an earlier conversation, which Claude Code is given as if it had been part of it. */
export type HistoryFrame =
  | { role: 'user'; content: HistoryBlock[] }
  /** `model` is the one that wrote the message, if known. */
  | { role: 'assistant'; content: HistoryBlock[]; model?: string }

/** What is written to Claude Code's input, one frame per line. */
export type InputFrame =
  | {
      type: 'user'
      message: { role: 'user'; content: HistoryBlock[] }
      parent_tool_use_id: null
      session_id?: string
      shouldQuery?: false
      client_composed?: true
      uuid?: string
    }
  | { type: 'assistant'; message: { role: 'assistant'; content: HistoryBlock[]; model?: string }; parent_tool_use_id: null }
