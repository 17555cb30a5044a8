import { hash } from 'node:crypto'
import type { ClaudeCodeShape } from '../session/shape.ts'

type Digests = Record<(typeof PARTS)[number], string>
const PARTS = ['Claude Code', 'built-in tools', 'system prompt', 'tools'] as const

const lastShapes = new Map<string, Digests>()

function digestsOf({ builtInTools, configDir, executablePath, systemPrompt, tools }: ClaudeCodeShape): Digests {
  const digest = (value: unknown) => hash('sha256', JSON.stringify(value), 'hex')
  return {
    'Claude Code': digest([executablePath, configDir]),
    'built-in tools': digest(builtInTools),
    'system prompt': digest(systemPrompt),
    tools: digest(tools.map(({ description, inputSchema, name }) => [name, description, inputSchema])),
  }
}

/**
 * The key of what is kept for a session: a process can't change these parts of its shape. Model and effort are no part of it, since
 * another process goes on from the same transcript with others.
 */
export const slotOf = (sessionId: string, shape: ClaudeCodeShape): string =>
  [sessionId, hash('sha256', JSON.stringify(digestsOf(shape)), 'hex').slice(0, 16)].join('/')

/** Which parts of a session's shape differ from its last step's, in words. */
export function shapeChangeOf(key: string, shape: ClaudeCodeShape): string | undefined {
  const before = lastShapes.get(key)
  const now = digestsOf(shape)
  lastShapes.set(key, now)
  const changed = before ? PARTS.filter((part) => before[part] !== now[part]) : []
  return changed.join(' and ') || undefined
}
