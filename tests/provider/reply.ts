/** What the model says, in order. A promise holds the rest back until it settles: a reply in progress, or one that never ends. */
export type ReplyPart =
  | string
  | { thought: string }
  | { tool: string; input: unknown; /** Generated if it is missing. */ id?: string }
  | Promise<unknown>

export type Reply = {
  parts: ReplyPart[]
  usage?: { input: number; output: number; cachedInput?: number; reasoning?: number }
  /** Why the model stopped; by default "tools" after a tool call and "end" otherwise. */
  stop?: 'end' | 'tools' | 'length' | 'refused'
  /** How the streamed bytes travel; by default one piece an event, without pauses. */
  stream?: {
    /** Cuts the stream at these byte positions, also inside a character. */
    cutAt?: number[]
    cutEvery?: number
    pauseMs?: number
    /** The connection breaks after this many bytes; 0 breaks it before any answer. */
    dropAt?: number
    /** After its last event the connection stays open, and nothing more comes. */
    staysOpen?: true
  }
}

/** An answer as it goes over the wire: refusals, broken bodies, event streams written by hand. */
export type RawAnswer = { status: number; headers?: Record<string, string>; body?: string | object; staysOpen?: true }

/** What one way of speaking makes of a reply. Promises stay where they stand between the events. */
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

/** As models stream them: a word at a time. */
export const wordsOf = (text: string) => text.match(/\s*\S+\s*$|\s*\S+/g) ?? (text ? [text] : [])
