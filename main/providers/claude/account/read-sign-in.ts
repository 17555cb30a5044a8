import path from 'node:path'
import { z } from 'zod'
import { runProgram } from '../../../base/run-program.ts'
import { claudeCodeEnvironment } from '../session/environment.ts'
import { accountDir } from './installed-copy.ts'

const STATUS_LIMIT_MS = 20_000

/** What the copy reports about its sign-in. */
export type SignInReading =
  | { kind: 'signed-out'; executablePath: string; expired?: boolean }
  /** Signed in with something other than a Claude plan, such as an API key. */
  | { kind: 'not-a-plan'; executablePath: string; authMethod: string }
  | { kind: 'signed-in'; executablePath: string; email?: string; plan?: string }

const StatusSchema = z.object({
  loggedIn: z.boolean(),
  authMethod: z.string().nullish(),
  email: z.string().nullish(),
  subscriptionType: z.string().nullish(),
})

export async function readSignIn(executablePath: string): Promise<SignInReading> {
  const status = StatusSchema.parse(JSON.parse(await statusOutput(executablePath, ['auth', 'status'])))
  const { authMethod, email, loggedIn, subscriptionType } = status
  if (!loggedIn) return { kind: 'signed-out', executablePath }
  if (authMethod !== 'claude.ai') return { kind: 'not-a-plan', executablePath, authMethod: authMethod ?? 'unknown' }
  const text = await statusOutput(executablePath, ['auth', 'status', '--text'])
  if (/\bexpired\b/i.test(text)) return { kind: 'signed-out', executablePath, expired: true }
  const plan = /\bClaude (\w+) account\b/i.exec(text)?.[1] ?? subscriptionType
  return { kind: 'signed-in', executablePath, ...(email && { email }), ...(plan && { plan }) }
}

/** The output of a command about the copy's own state. If it is signed out, it prints that and exits with an error code. */
export async function statusOutput(executablePath: string, args: string[], timeoutMs = STATUS_LIMIT_MS): Promise<string> {
  const options = { cwd: path.dirname(executablePath), env: claudeCodeEnvironment(accountDir()), timeoutMs }
  const { code, stderr, stdout, timedOut } = await runProgram(executablePath, args, options)
  if (code === null) throw new Error(`Command failed: ${executablePath}: ${timedOut ? 'no answer in time' : stderr}`)
  return stdout
}
