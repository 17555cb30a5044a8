import { ClaudeCodeSession } from '../session/claude-code-session.ts'

/** The longest that anything may take that asks no model. */
const LIMIT_MS = 45_000

type Program = { configDir: string | undefined; executablePath: string }

/** A process that is only asked about the account: it has no tools, and keeps nothing. */
export function openShortSession(key: 'models' | 'sign-in' | 'usage', program: Program, idleMs?: number): ClaudeCodeSession {
  const shape = { ...program, modelId: 'default', systemPrompt: '', builtInTools: [], tools: [] }
  return new ClaudeCodeSession(key, shape, () => {}, undefined, { idleMs })
}

/** Asks, and ends the process. One that does not answer is ended too, which fails whatever waits for it. */
export async function inShortSession<Answer>(
  key: 'models' | 'usage',
  program: Program,
  ask: (session: ClaudeCodeSession) => Promise<Answer>,
): Promise<Answer> {
  const session = openShortSession(key, program)
  const limit = setTimeout(() => session.close(), LIMIT_MS).unref()
  try {
    return await ask(session)
  } finally {
    clearTimeout(limit)
    session.close()
  }
}
