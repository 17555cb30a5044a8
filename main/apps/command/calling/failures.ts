import { CapabilityFailure } from '../../../agent-tools/capabilities/capability.ts'
import { KeysLockedError } from '../../../base/keys/key-protector.ts'
import { holdsRemovedKey, REMOVED_KEY } from '../../../base/keys/removed-key.ts'
import type { SessionRole } from '../../../shell/contracts.ts'
import { signsInDirectly } from '../../../../src/shared/apps/manifest.ts'
import type { McpFailure } from '../../mcp/failures.ts'
import { noteKeyRefused, noteSignInLost, signInLost } from '../../checks/sign-in-checks.ts'
import { lockedForAgent, requireAppCredential, type AppToReach } from '../../connections/credentials.ts'
import { APP_COMMAND, APPS_ARE_THE_CHATS } from '../words.ts'
import type { McpApp } from './require-app.ts'

/** Removes the credential from a JSON value, including from property names. */
export function redactValue<Value>(value: Value, redact: (text: string) => string): Value {
  const inside = (part: unknown): unknown => {
    if (typeof part === 'string') return redact(part)
    if (Array.isArray(part)) return part.map(inside)
    if (typeof part !== 'object' || part === null) return part
    return Object.fromEntries(Object.entries(part).map(([key, item]) => [redact(key), inside(item)]))
  }
  return inside(value) as Value
}

/** Throws if a call would save the mark of a removed key in place of what the service has there. */
export function refuseRemovedKey(sent: unknown): void {
  if (holdsRemovedKey(JSON.stringify(sent) ?? ''))
    throw new CapabilityFailure(
      `The call was not sent: it has "${REMOVED_KEY}" in it. That stands where something like the app's key was hidden from you, and would replace it. Send only the fields that you change.`,
    )
}

/** The hint after a tool refuses a call: what is wrong with the arguments, if the tool's own schema shows it. */
export function refusalHint(
  problem: { problem: string; schema: unknown } | undefined,
  redact: (text: string) => string,
  slug: string,
  tool: string,
): string {
  return problem
    ? `The arguments do not fit what ${tool} takes (${redact(problem.problem)}). It takes:\n${JSON.stringify(redactValue(problem.schema, redact), undefined, 2)}`
    : `The tool refused the call. If the arguments were the problem, \`${APP_COMMAND} tool ${slug} ${tool}\` shows the JSON it takes.`
}

/** What a task is told when an app needs the person again. The chat itself gets the original failure, which says what to do. */
export async function taskNeedsChat(
  slug: string,
  role: SessionRole,
  { cause, reason }: { reason?: McpFailure['reason'] | undefined; cause?: unknown },
): Promise<CapabilityFailure | undefined> {
  if (role !== 'task') return undefined
  const [{ RegistrationRejectedError }, { SignInAgainError, SignInNeededError }] = await Promise.all([
    import('@modelcontextprotocol/client'),
    import('../../oauth/errors.ts'),
  ])
  const has = (...kinds: (new (...given: never[]) => Error)[]) => causesOf(cause).some((one) => kinds.some((kind) => one instanceof kind))
  const words = has(SignInAgainError, SignInNeededError)
    ? 'needs the user to sign in again'
    : has(RegistrationRejectedError)
      ? "has to move to the web: its server refuses Tesselwick's sign-in client"
      : reason === 'unauthorized'
        ? 'had its sign-in or key refused, so it needs the user again'
        : reason === 'unapproved'
          ? "needs the user's go-ahead before it runs on this machine"
          : undefined
  return words === undefined ? undefined : new CapabilityFailure(`"${slug}" ${words}. ${APPS_ARE_THE_CHATS}`, { kind: 'refused' })
}

/** The key for a call. Even a connected app can be without its key, for example if another computer has changed its setup. */
export function credentialFor({ manifest, slug }: AppToReach, role: SessionRole): string | undefined {
  try {
    return requireAppCredential(slug, manifest)
  } catch (error) {
    if (error instanceof KeysLockedError) throw new CapabilityFailure(lockedForAgent(slug), { kind: 'refused' })
    if (role !== 'task') throw error
    throw new CapabilityFailure(`"${slug}" needs a key from the user. ${APPS_ARE_THE_CHATS}`, { kind: 'refused' })
  }
}

function causesOf(error: unknown): unknown[] {
  const causes = [error]
  for (let cause = error; cause instanceof Error && causes.length < 10; causes.push(cause)) cause = cause.cause
  return causes
}

/** Records a refused sign-in or key before the agent is told, because connect_app asks the person for a new one only after that. */
export async function serverFailure(
  app: McpApp & { credential?: string | undefined },
  role: SessionRole,
  failure: McpFailure,
  redact: (text: string) => string,
): Promise<Error> {
  const message = redact(failure.message)
  if (signInLost(failure)) {
    if (signsInDirectly(app.manifest)) noteSignInLost(app.slug)
    else noteKeyRefused(app, message)
  }
  return (await taskNeedsChat(app.slug, role, failure)) ?? new CapabilityFailure(message)
}
