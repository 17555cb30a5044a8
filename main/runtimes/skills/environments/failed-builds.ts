import type { FailureRecord } from '../../build-once.ts'

// Remembers which environments couldn't be built. Otherwise every use of a skill would wait for the same failure again.

const REMEMBERED_MS = 10 * 60 * 1000
/** A registry that answers at all does so quickly. */
const ANSWER_WITHIN_MS = 2000

/** How pnpm and uv say that they couldn't reach a registry. */
const UNREACHABLE =
  /\b(?:EAI_AGAIN|ECONNREFUSED|ECONNRESET|EHOSTUNREACH|ENETUNREACH|ENOTFOUND|ETIMEDOUT|UND_ERR_\w+)\b|fetch failed|error sending request|dns error|timed out/i

type Failed = { at: number; failure: FailureRecord; registry: string }
const failed = new Map<string, Failed>()

/** Returns why a target couldn't be built, unless it's worth another try: after ten minutes, or once its registry can be reached again. */
export async function knownFailure(
  target: string,
  { answers = isAnswering, now = Date.now() }: { answers?: (registry: string) => Promise<boolean>; now?: number } = {},
): Promise<FailureRecord | undefined> {
  const known = failed.get(target)
  if (!known) return undefined
  const isOver = now - known.at > REMEMBERED_MS || (UNREACHABLE.test(known.failure.output) && (await answers(known.registry)))
  if (isOver) failed.delete(target)
  return isOver ? undefined : known.failure
}

export const rememberFailure = (target: string, failure: FailureRecord, registry: string): void =>
  void failed.set(target, { at: Date.now(), failure, registry })

const isAnswering = (registry: string): Promise<boolean> =>
  fetch(registry, { method: 'HEAD', signal: AbortSignal.timeout(ANSWER_WITHIN_MS) }).then(
    () => true,
    () => false,
  )
