/*
 * Finds the newest usable label among a task's tool calls. It walks the assistant messages and
 * their parts from the end, and the first call for which labelOf returns a text wins, cut if it is
 * too long.
 */
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import type { SessionMessage } from '../session-message/message.ts'
import type { ToolPart } from '../session-message/part.ts'
import { isStillArriving, isToolPart } from '../session-message/predicates.ts'

const STEP_MAX_LENGTH = 120

/** The line that says what a task is doing: the purpose of its newest call. */
export function latestStepIn(messages: readonly Pick<SessionMessage, 'parts' | 'role'>[]): string | undefined {
  for (const { parts, role } of messages.toReversed()) {
    if (role !== 'assistant') continue
    for (const part of parts.toReversed()) {
      const label = isToolPart(part) ? labelOf(part) : undefined
      if (label) return label.length > STEP_MAX_LENGTH ? `${startOfText(label, STEP_MAX_LENGTH)}…` : label
    }
  }
  return undefined
}

function labelOf(call: ToolPart): string | undefined {
  if (typeof call.input !== 'object' || call.input === null) return undefined
  const input = call.input as Record<string, unknown>
  // A field that is still arriving counts as empty, so half a sentence is never shown. Without
  // another label, the search goes on to an older call.
  const settled = (field: string) => {
    const value = input[field]
    return typeof value === 'string' && !isStillArriving(call, field) ? value.trim() : ''
  }
  return settled('activity') || settled('explanation') || undefined
}
