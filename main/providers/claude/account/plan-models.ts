/*
 * Turns the models that a Claude Code session lists into catalog entries. One short session
 * supplies both the list and the context windows, which are read by switching that session from
 * model to model. The two are then joined by listed name and reduced to one entry for each
 * canonical id. A failed list fails the whole result, while a window that can't be read only
 * leaves out the context length.
 */
import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { canonicalizeAnthropicModelId, generateModelName } from '@tesselwick/ai-gateway/lib/model-name.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { reportedContextLength } from '@tesselwick/ai-gateway/lib/reported-context.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { z } from 'zod'
import { logger } from '../../../base/logger.ts'
import { catalogEntry } from '../../model-lists/catalog-entry.ts'
import type { ClaudeCodeSession } from '../session/claude-code-session.ts'
import { inShortSession } from './short-session.ts'

/**
 * Shorter than the 45 seconds after which the short session is closed, so that a slow window
 * normally costs only some sizes and not the whole list.
 */
const CONTEXT_WINDOWS_DEADLINE_MS = 15_000
/** Names that Claude Code maps to a full model name that it chooses. */
const SHORT_NAMES: ReadonlySet<string> = new Set(['haiku', 'opus', 'sonnet'])

const ListedModelsSchema = z.array(
  z.object({
    value: z.string(),
    resolvedModel: z.string().nullish(),
    supportedEffortLevels: z.array(z.string()).nullish(),
  }),
)
type ListedModel = z.infer<typeof ListedModelsSchema>[number]

/** The plan's models as entries of the catalog. */
export async function fetchClaudeAccountModels(config: AIProviderConfig): Promise<Result<AIGatewayModel[], TypedError>> {
  const { configDir, executablePath } = config
  if (!executablePath) return fail(new TypedError.Unknown('No Claude Code executable is configured.'))
  try {
    return await inShortSession('models', { configDir, executablePath }, async (session) => {
      const listed = ListedModelsSchema.parse(await session.supportedModels())
      // The windows must be read inside this callback, because the session is closed as soon as it
      // settles.
      return ok(modelEntries(config, listed, await contextWindowsOf(session, listed)))
    })
  } catch (cause) {
    return fail(new TypedError.Unknown("Failed to list the Claude account's models", { cause }))
  }
}

function modelEntries(config: AIProviderConfig, listed: readonly ListedModel[], windows: ReadonlyMap<string, number>): AIGatewayModel[] {
  const entries = new Map<string, AIGatewayModel>()
  for (const { resolvedModel, supportedEffortLevels: efforts, value } of listed) {
    // "sonnet" becomes its resolved name, such as "claude-sonnet-9". Other names stay as listed,
    // so "claude-opus-8-1[1m]" keeps the suffix in its provider id.
    const id = SHORT_NAMES.has(value) ? resolvedModel : value
    if (value === 'default' || !id) continue
    // A variant such as "[1m]" is the same model with another context window.
    const canonicalId = canonicalizeAnthropicModelId((resolvedModel || id).replace(/\[[^\]]*\]$/, ''))
    // The first listed variant wins, so the order of the list decides which provider id an entry
    // gets.
    if (entries.has(canonicalId)) continue
    const entry = catalogEntry(config, {
      author: 'anthropic',
      canonicalId,
      providerId: id,
      name: generateModelName(canonicalId),
      ...(efforts?.length && { reasoning: { efforts, enabledByDefault: true, mandatory: false } }),
    })
    // The session's figure only fills a gap. The lookup needs the listed name, since the window of
    // "claude-sonnet-9" may be stored under "sonnet".
    const contextLength = reportedContextLength(entry) ?? windows.get(value)
    entries.set(canonicalId, { ...entry, ...(contextLength !== undefined && { contextLength }) })
  }
  return [...entries.values()]
}

/** The models' full context windows by their listed names, as far as they can be read in time. Makes no request to a model. */
export async function contextWindowsOf(
  session: Pick<ClaudeCodeSession, 'contextUsage' | 'useModel'>,
  listed: readonly Pick<ListedModel, 'value'>[],
  deadlineMs = CONTEXT_WINDOWS_DEADLINE_MS,
): Promise<ReadonlyMap<string, number>> {
  const windows = new Map<string, number>()
  // The deadline can't interrupt the loop, so the loop checks this flag to stop by itself.
  let isLate = false
  const readAll = async () => {
    // Models are read one after another, because useModel changes the session that contextUsage
    // then reports on.
    for (const { value } of listed) {
      if (isLate) return
      if (value === 'default') continue
      try {
        await session.useModel(value)
        const { rawMaxTokens } = z.object({ rawMaxTokens: z.number().optional() }).parse(await session.contextUsage())
        // By the time a late answer arrives, the caller already has this map, so it must not
        // change any more.
        if (!isLate && rawMaxTokens !== undefined && Number.isInteger(rawMaxTokens) && rawMaxTokens > 0) windows.set(value, rawMaxTokens)
      } catch (error) {
        // One model's failure doesn't stop the others. After the deadline, errors are expected
        // because the session gets closed.
        if (!isLate) logger.warn(`[claude-account] could not read ${value}'s context window: ${String(error)}`)
      }
    }
  }
  await withinTimeout(readAll(), deadlineMs)
  isLate = true
  return windows
}
