import type { Result } from '@tesselwick/shared/result.ts'
import { fail } from '@tesselwick/shared/result.ts'
import type { RunOutcome, RunProgram } from '@tesselwick/shared/program-runner.ts'
import type { ChooseOptions, Notification, System } from '../types/system.ts'

export type PlatformServices = {
  run: RunProgram
  appName: string
  environment: Record<string, string | undefined>
}

/** What differs from system to system. Paths are absolute, addresses well formed, and what is opened is there. */
export type PlatformSystem = Pick<System, 'reveal' | 'copyFiles' | 'pointer' | 'idleSeconds'> & {
  /** Nothing when the person cancels. */
  choose(choice: Choice): Promise<Result<string[]>>
  notify(notification: Notification): Promise<Result<{ withdraw(): void }>>
  open(what: { address: string } | { path: string; app?: string }): Promise<Result<void>>
}
export type Choice = ChooseOptions & { kind: 'file' | 'files' | 'folder' | 'save'; fileName?: string }

/** A dialog or a notification stays as long as the person lets it. */
export const PERSON_MS = 24 * 60 * 60 * 1000
export const TOOL_MS = 15_000

/** The failure of a system's tool as a sentence for the person: what did not work, and the tool's own last words. */
export function failed(what: string, { stderr, timedOut, code, signal }: RunOutcome): Result<never> {
  const reason = timedOut
    ? 'the system did not answer in time'
    : stderr.trim().split('\n').at(-1)?.trim() || (signal ? `ended by ${signal}` : `exit code ${code}`)
  return fail(new Error(`${what}: ${reason}`))
}
