import { randomUUID } from 'node:crypto'
import {
  AIProviderConfigIdSchema,
  baseURLWithDefault,
  connectionName,
  type AIProviderConfig,
  type AIProviderConfigId,
  type NewAIProviderConfig,
} from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { getProviderMetadata } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { monotonicFactory } from 'ulid'
import type { ConnectionField } from './connection-problem.ts'
import { canSaveKeys, keyProtector, KeysNotSavableError } from '../../base/keys/key-protector.ts'
import { holdsSecret, saveConnection, storedConnections } from './provider-configs-store.ts'

const CACHE_IDENTIFIER_PREFIX = 'tesselwick'
/** Connections are listed by id, so ids must increase. */
const nextId = monotonicFactory()

/** `BAD_REQUEST` is final. After `UNAUTHORIZED`, the person can still save without the check. */
export type AddRefusal = { code: 'BAD_REQUEST' | 'UNAUTHORIZED'; message: string; field?: ConnectionField; cause?: unknown }

/** What adding a connection needs from other modules. */
export type AddSteps = {
  /** Tests the key with its provider. The error's message is for the person. */
  verify: (config: AIProviderConfig) => Promise<Result<unknown, Error & { field?: ConnectionField }>>
  /** Starts the work after a connection was added, such as choosing a first default model. Not awaited. */
  afterAdd: (config: AIProviderConfig) => void
}

/** Checks a new connection with its provider and stores it. Returns its id. */
export async function addProviderConfig(
  { config: given, skipValidation = false }: { config: NewAIProviderConfig; skipValidation?: boolean },
  { verify, afterAdd }: AddSteps,
): Promise<Result<AIProviderConfigId, AddRefusal>> {
  if (holdsSecret(given)) await keyProtector().answered?.()
  const refusal = whyNotAdded(given)
  if (refusal) return fail(refusal)
  const withNewId = (): AIProviderConfig => ({
    ...given,
    id: AIProviderConfigIdSchema.parse(nextId()),
    cacheIdentifier: `${CACHE_IDENTIFIER_PREFIX}-${randomUUID()}`,
  })
  if (!skipValidation) {
    const verified = await verify(withNewId())
    if (!verified.ok) return fail(refusalOfCheck(verified.error))
  }
  const clash = whyNotAdded(given)
  if (clash) return fail(clash)
  const config = withNewId()
  saveConnection(config)
  afterAdd(config)
  return ok(config.id)
}

export const refusalOfCheck = (failed: Error & { field?: ConnectionField }): AddRefusal => ({
  code: 'UNAUTHORIZED',
  message: failed.message,
  field: failed.field,
  cause: failed,
})

function whyNotAdded(config: NewAIProviderConfig): AddRefusal | undefined {
  const refuse = (message: string, field?: ConnectionField): AddRefusal => ({ code: 'BAD_REQUEST', message, field })
  if (holdsSecret(config) && !canSaveKeys()) return refuse(new KeysNotSavableError().message)
  const stored = storedConnections()
  const duplicateName = duplicateNameMessage(config, stored)
  if (duplicateName) return refuse(duplicateName, 'displayName')
  const { name, requiresAPIKey } = getProviderMetadata(config.type)
  const baseURL = baseURLWithDefault(config)
  const isThere = !requiresAPIKey && stored.some((other) => other.type === config.type && baseURLWithDefault(other) === baseURL)
  return isThere ? refuse(`A provider of type "${name}" with the base URL "${baseURL}" already exists.`, 'baseURL') : undefined
}

/** The message if a new connection's name is already shown for another one. */
export function duplicateNameMessage(
  { displayName }: Pick<AIProviderConfig, 'displayName'>,
  stored: readonly AIProviderConfig[],
): string | undefined {
  const name = displayName?.trim()
  const isTaken = name && stored.some((other) => connectionName(other).toLowerCase() === name.toLowerCase())
  return isTaken ? `A provider named "${name}" already exists.` : undefined
}
