import {
  AI_GATEWAY_API_KEY_NOT_NEEDED,
  baseURLWithDefault,
  type AIProviderConfig,
  type AIProviderConfigId,
  type NewAIProviderConfig,
} from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { duplicateNameMessage, refusalOfCheck, type AddRefusal, type AddSteps } from './add-provider-config.ts'
import type { ConnectionField } from './connection-problem.ts'
import { canSaveKeys, keyProtector, KeysNotSavableError } from '../../base/keys/key-protector.ts'
import { holdsSecret, saveConnection, storedConnections } from './provider-configs-store.ts'

/** Fields that are absent stay as they are. An empty address or name resets it to the default. */
export type ProviderConfigChange = Partial<Omit<NewAIProviderConfig, 'type'>>

/** Changes a connection that the person added. If it would be reached differently, it is first checked with its provider. */
export async function changeProviderConfig(
  { change, id, skipValidation = false }: { change: ProviderConfigChange; id: AIProviderConfigId; skipValidation?: boolean },
  { verify }: Pick<AddSteps, 'verify'>,
): Promise<Result<void, AddRefusal>> {
  const refuse = (message: string, field?: ConnectionField) => fail<AddRefusal>({ code: 'BAD_REQUEST', message, field })
  const find = () => storedConnections().find((config) => config.id === id)
  const before = find()
  if (!before) return refuse('This provider was removed.')
  const changed = applied(before, change)
  if (holdsSecret(changed)) await keyProtector().answered?.()
  const refusal = whyNotChanged(before, changed, change)
  if (refusal) return refuse(refusal.message, refusal.field)
  if (!isReachedAlike(changed, before) && !skipValidation) {
    const verified = await verify(changed)
    if (!verified.ok) return fail(refusalOfCheck(verified.error))
  }
  const now = find()
  if (!now) return refuse('This provider was removed.')
  // Save only what was checked. Otherwise the key from one window could be sent to the address from another.
  if (!isReachedAlike(now, before)) return refuse('This provider was changed meanwhile. Try again.')
  const changedNow = applied(now, change)
  const clash = whyNotChanged(now, changedNow, change)
  if (clash) return refuse(clash.message, clash.field)
  saveConnection(changedNow)
  return ok()
}

const isReachedAlike = (one: AIProviderConfig, other: AIProviderConfig) =>
  one.apiKey === other.apiKey && baseURLWithDefault(one) === baseURLWithDefault(other)

function applied(config: AIProviderConfig, { apiKey, baseURL, displayName }: ProviderConfigChange): AIProviderConfig {
  return {
    ...config,
    ...(apiKey !== undefined && { apiKey }),
    ...(baseURL !== undefined && { baseURL: baseURL.trim() || undefined }),
    ...(displayName !== undefined && { displayName: displayName.trim() || undefined }),
  }
}

function whyNotChanged(
  before: AIProviderConfig,
  changed: AIProviderConfig,
  { apiKey }: ProviderConfigChange,
): Pick<AddRefusal, 'field' | 'message'> | undefined {
  if (holdsSecret(changed) && !canSaveKeys()) return { message: new KeysNotSavableError().message }
  // Windows never see keys, so they must not be able to send one to an address of their choice either.
  const originOf = (config: AIProviderConfig) => URL.parse(baseURLWithDefault(config))?.origin
  const isKeyKept = apiKey === undefined && before.apiKey !== '' && before.apiKey !== AI_GATEWAY_API_KEY_NOT_NEEDED
  if (isKeyKept && originOf(before) !== originOf(changed)) {
    return { field: 'apiKey', message: 'Enter the key again to use it at another address.' }
  }
  const others = storedConnections().filter(({ id }) => id !== before.id)
  const message = duplicateNameMessage(changed, others)
  return message === undefined ? undefined : { field: 'displayName', message }
}
