import { ClaudeCodeSession } from '../session/claude-code-session.ts'

/** The time limit for anything that makes no request to a model. */
const LIMIT_MS = 45_000

type Program = { configDir: string | undefined; executablePath: string }

/** Starts a process only for questions about the account. It has no tools and stores nothing. */
export function openShortSession(key: 'models' | 'sign-in' | 'usage', program: Program, idleMs?: number): ClaudeCodeSession {
  const shape = { ...program, modelId: 'default', systemPrompt: '', builtInTools: [], tools: [] }
  return new ClaudeCodeSession(key, shape, () => {}, undefined, { idleMs })
}

/** Asks a question and ends the process. A process that doesn't answer is ended too, which rejects everything that waits for it. */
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
