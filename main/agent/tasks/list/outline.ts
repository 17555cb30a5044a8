import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { textForMessage } from '@tesselwick/workspace/lib/session-message/readings.ts'
import { z } from 'zod'
import type { OfSession } from '../../../base/turns/turn-hook.ts'

type OutlineStep = { at: Date; kind: 'activity' | 'call' | 'said' | 'sent' | 'user'; text: string }

const SAID_MAX_LENGTH = 300
const LABEL_MAX_LENGTH = 120

/** Returns what a task did, oldest first, without the conversation that it inherited. */
export async function sessionSteps({ chatId, sessionId }: OfSession): Promise<OutlineStep[]> {
  const read = await ChatReads.transcript({ chatId, inherited: false, sessionId })
  return read.ok ? outlineStepsIn(read.value) : []
}

export function outlineStepsIn(messages: readonly SessionMessage[]): OutlineStep[] {
  let activity: string | undefined
  return messages.flatMap((message): OutlineStep[] => {
    const { metadata, parts, role } = message
    const { createdAt } = metadata
    if (role === 'user') {
      const typed = textForMessage(message)
      const sent = parts.flatMap((part) => (part.type === 'data-fromChat' ? [part.data.text] : []))
      return [
        ...(typed ? [{ at: createdAt, kind: 'user' as const, text: clipLine(typed, SAID_MAX_LENGTH) }] : []),
        ...sent.map((text) => ({ at: createdAt, kind: 'sent' as const, text: clipLine(text, SAID_MAX_LENGTH) })),
      ]
    }
    if (role !== 'assistant') return []
    return parts.flatMap((part): OutlineStep[] => {
      const at = part.metadata.createdAt ?? createdAt
      if (part.type === 'text') return part.text.trim() ? [{ at, kind: 'said', text: clipLine(part.text, SAID_MAX_LENGTH) }] : []
      if (!isToolPart(part)) return []
      const named = labelsOf(part).activity
      const isNew = named !== undefined && named !== activity
      activity = named ?? activity
      return [
        ...(isNew ? [{ at, kind: 'activity' as const, text: clipLine(named, LABEL_MAX_LENGTH) }] : []),
        { at, kind: 'call', text: toolCallLine(part) },
      ]
    })
  })
}

const BEFORE: Record<OutlineStep['kind'], string> = { activity: '', call: '  ', said: 'said: ', sent: 'you sent: ', user: 'user: ' }

/** Formats one line per step for the chat's agent. */
export const renderSteps = (steps: readonly OutlineStep[]): string =>
  steps.map(({ at, kind, text }) => `${timeOf(at)}  ${BEFORE[kind]}${text}`).join('\n')

/** In this computer's time zone. */
const timeOf = (at: Date) => [at.getHours(), at.getMinutes(), at.getSeconds()].map((part) => String(part).padStart(2, '0')).join(':')

const label = z.string().trim().min(1).optional().catch(undefined)
const LabelsSchema = z
  .object({ activity: label, explanation: label, command: label, filePath: label, query: label, url: label, name: label })
  .catch({})
const labelsOf = ({ input }: ToolPart) => LabelsSchema.parse(input)

/** Describes a call and its result on one line. */
export function toolCallLine(part: ToolPart): string {
  const tool = part.type.slice('tool-'.length)
  const { command, explanation, filePath, name, query, url } = labelsOf(part)
  const said = explanation ?? command ?? filePath ?? query ?? url ?? name ?? tool
  return `${tool}: ${clipLine(said, LABEL_MAX_LENGTH)}${outcome(part)}`
}

const ShellOutputSchema = z
  .object({ exitCode: z.number().optional().catch(undefined), processId: z.string().optional().catch(undefined) })
  .catch({})

function outcome({ metadata, output, state }: ToolPart): string {
  switch (state) {
    case 'input-available':
      return metadata.startedAt ? ' (running)' : ' (queued)'
    case 'input-streaming':
      return ' (running)'
    case 'output-error':
      return ' (failed)'
    case 'output-available': {
      const { exitCode, processId } = ShellOutputSchema.parse(output)
      if (processId) return ` (still running as ${processId})`
      return exitCode ? ` (exit ${exitCode})` : ''
    }
    default:
      return ''
  }
}

/** Puts a text on one line and shortens it. */
function clipLine(text: string, length: number): string {
  const one = text.replace(/\s+/g, ' ').trim()
  return one.length <= length ? one : `${startOfText(one, length - 1).trimEnd()}…`
}
