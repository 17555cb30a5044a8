/*
 * Asks OpenRouter for the account's totals and the key's limit at the same time and reduces both
 * to one sum. If either request or its check against the schema fails, the caller gets a failed
 * result, not an exception.
 */
import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { fail, ok, unwrap, type Result } from '@tesselwick/shared/result.ts'
import { z } from 'zod'
import { fetchWithKey } from '../model-lists/list-requests.ts'
import { apiURL } from '../proxy/addresses.ts'

const AccountSchema = z.object({ data: z.object({ total_credits: z.number(), total_usage: z.number() }) })
const KeySchema = z.object({ data: z.object({ limit_remaining: z.number().nullable() }) })

/** In dollars. */
export type Credits = { remaining: number }

/** What an OpenRouter key can still spend: the key's own limit or the account's remainder, whichever ends first. */
export async function fetchCredits(config: AIProviderConfig): Promise<Result<Credits, InstanceType<typeof TypedError.Fetch>>> {
  if (config.type !== 'openrouter') {
    return fail(new TypedError.Fetch(`Credits fetching is not supported for provider: ${config.type}`))
  }
  try {
    const [account, key] = await Promise.all([read(config, '/credits', AccountSchema), read(config, '/key', KeySchema)])
    const remainder = account.data.total_credits - account.data.total_usage
    // A key without its own limit has `null` here and can spend the whole remainder. With 50
    // credits and 12 used, that is 38; a key limit of 5 makes it 5.
    return ok({ remaining: Math.min(remainder, key.data.limit_remaining ?? remainder) })
  } catch (cause) {
    return fail(new TypedError.Fetch('Failed to fetch credits', { cause }))
  }
}

async function read<Value>(config: AIProviderConfig, path: string, schema: z.ZodType<Value>): Promise<Value> {
  const answer = await fetchWithKey(config, apiURL({ config, path }), { cache: false })
  // Only failures with an HTTP status get this message; others are left to `unwrap`.
  if (!answer.ok && answer.error.status !== undefined) {
    throw new TypedError.Fetch(`Failed to fetch ${path} (${answer.error.status})`, { status: answer.error.status })
  }
  return schema.parse(unwrap(answer))
}
