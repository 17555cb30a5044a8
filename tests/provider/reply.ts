/**
 * What the model says, in order. A promise holds the rest back until it settles, to simulate a reply in progress or one that never ends.
 */
export type ReplyPart =
  | string
  | { thought: string }
  | { tool: string; input: unknown; /** Generated if it is missing. */ id?: string }
  | Promise<unknown>

export type Reply = {
  parts: ReplyPart[]
  usage?: { input: number; output: number; cachedInput?: number; reasoning?: number }
  /** Why the model stopped. The default is "tools" after a tool call, otherwise "end". */
  stop?: 'end' | 'tools' | 'length' | 'refused'
  /** How the stream is sent. The default is one piece for each event, without pauses. */
  stream?: {
    /** Splits the stream at these byte positions, even inside a character. */
    cutAt?: number[]
    cutEvery?: number
    pauseMs?: number
    /** Sends a comment this often while a promise holds the reply back, as some providers do. */
    aliveEveryMs?: number
    /** Breaks the connection after this many bytes. 0 breaks it before any answer. */
    dropAt?: number
    /** The connection stays open after the last event, but nothing more is sent. */
    staysOpen?: true
  }
}

/** An answer exactly as it is sent: errors, broken bodies, handwritten event streams. */
export type RawAnswer = { status: number; headers?: Record<string, string>; body?: string | object; staysOpen?: true }

/** Converts a reply to one provider's format. Promises stay at their place between the events. */
export type Speech = {
  whole(reply: SettledReply, model: string): object
  events(reply: SettledReply, model: string, request: Record<string, unknown>): (string | Promise<unknown>)[]
}

type ToolCall = { tool: string; input: unknown; id: string }
export type SettledPart = string | { thought: string } | ToolCall | Promise<unknown>
export type SettledReply = {
  parts: SettledPart[]
  usage: { input: number; output: number; cachedInput: number; reasoning: number }
  stop: NonNullable<Reply['stop']>
  id: string
}

let count = 0
/** Fills in what a test left out. */
export function settle({ parts, usage, stop }: Reply): SettledReply {
  const settled = parts.map((part): SettledPart =>
    typeof part === 'object' && 'tool' in part ? { ...part, id: part.id ?? `call_${++count}` } : part,
  )
  const callsTools = settled.some(isToolCall)
  return {
    parts: settled,
    usage: { input: 10, output: 5, cachedInput: 0, reasoning: 0, ...usage },
    stop: stop ?? (callsTools ? 'tools' : 'end'),
    id: `reply${++count}`,
  }
}

export const isToolCall = (part: SettledPart): part is ToolCall => typeof part === 'object' && 'tool' in part
export const isThought = (part: SettledPart): part is { thought: string } => typeof part === 'object' && 'thought' in part
export const isText = (part: SettledPart): part is string => typeof part === 'string'

/** Splits a text into words, like models stream it. */
export const wordsOf = (text: string) => text.match(/\s*\S+\s*$|\s*\S+/g) ?? (text ? [text] : [])
