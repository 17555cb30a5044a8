import type { CommandRun } from '@tesselwick/workspace/lib/agent-tools/command-run.ts'
import { AskPermissionOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/ask-permission.ts'
import { askedOnCard } from '@tesselwick/workspace/lib/agent-tools/tools/connect-app.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { SessionMessagePart, ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'

type Given = { messages: readonly SessionMessage[] }

/** Whether the model still has to read its calls' results. */
export async function shouldContinueWithToolCalls({ messages }: Given): Promise<boolean> {
  const last = messages.findLast(({ role }) => role === 'assistant')
  return !last || last.parts.some((part) => isToolPart(part) && part.providerExecuted !== true)
}

/**
 * Like `shouldContinueWithToolCalls`, for a whole run. The run also ends when it is not the agent's turn to speak: after a card that asks
 * the person, or after handing the work to a task and telling the person.
 */
export async function shouldContinueAfterHandingOff({ messages }: Given): Promise<boolean> {
  const turn = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1).filter(({ role }) => role === 'assistant')
  const last = turn.at(-1)
  if (!last) return shouldContinueWithToolCalls({ messages })
  if (waitsForPerson(last.parts)) return false
  const calls = last.parts.filter((part) => isToolPart(part) && part.providerExecuted !== true)
  if (!calls.some((part) => hasAny(part, 'handOffs'))) return shouldContinueWithToolCalls({ messages })
  // The model hasn't read yet what its other calls found, or that one of several tasks didn't start.
  if (!calls.every((part) => hasAny(part, 'handOffs') && !hasFailures(part))) return true
  // If the model has already spoken, it would only repeat that it handed the work over.
  return !turn.some(({ parts }) => parts.some((part) => part.type === 'text' && /\S/.test(part.text)))
}

/**
 * Whether a card of this reply has to be answered before the turn can go on. If a call of the reply is given, whether that call has to wait:
 * further questions don't.
 */
export const waitsForPerson = (reply: readonly SessionMessagePart[], call?: Pick<ToolPart, 'type'>): boolean =>
  reply.some(putUpCard) && !(call && CARD_CALLS.has(call.type))

/** The calls that only ask the person something. */
const CARD_CALLS: ReadonlySet<string> = new Set(['tool-ask_permission', 'tool-choose', 'tool-connect_app'])

function putUpCard(part: SessionMessagePart): boolean {
  if (!isToolPart(part) || part.state !== 'output-available') return false
  const { output } = part
  switch (part.type) {
    case 'tool-ask_permission':
      return AskPermissionOutputSchema.safeParse(output).data?.state === 'asked'
    case 'tool-choose':
      return typeof output === 'object' && output !== null && 'asked' in output && Boolean(output.asked)
    case 'tool-connect_app':
      return askedOnCard(output).length > 0
    default:
      return hasAny(part, 'asks')
  }
}

/** Whether a finished shell call left asks or hand-offs behind. */
function hasAny(part: SessionMessagePart, left: 'asks' | 'handOffs'): boolean {
  const found = shellOutput(part)[left]
  return Array.isArray(found) && found.length > 0
}

/** Whether a finished shell call or a command in it failed. */
function hasFailures(part: SessionMessagePart): boolean {
  const { exitCode, ran } = shellOutput(part)
  return Boolean(exitCode) || (Array.isArray(ran) && ran.some((run: Partial<CommandRun>) => Boolean(run.failed)))
}

function shellOutput(part: SessionMessagePart): Record<string, unknown> {
  if (part.type !== 'tool-bash' || !isToolPart(part) || part.state !== 'output-available') return {}
  return typeof part.output === 'object' && part.output !== null ? (part.output as Record<string, unknown>) : {}
}
