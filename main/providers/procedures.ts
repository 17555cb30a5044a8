import type { AIProviderConfig, AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { PROVIDER_METADATA } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import { liveRead } from '../base/live-read.ts'
import { publisher } from '../base/publisher.ts'
import { getProviderConfigsStore } from './configurations/provider-configs-store.ts'

// What the router's `providerConfig` procedures do.

/** A connection as windows know it: its key never leaves the main process. */
export type ShownProviderConfig = Pick<AIProviderConfig, 'baseURL' | 'displayName' | 'id' | 'type'>

const onUpdate = (callback: () => void) => publisher.subscribe('provider-config.updated', callback)

export function listProviderConfigs(): ShownProviderConfig[] {
  return getProviderConfigsStore()
    .get('providers')
    .map(({ baseURL, displayName, id, type }) => ({ baseURL, displayName, id, type }))
}

export const liveProviderConfigs = (signal?: AbortSignal) => liveRead({ changes: [onUpdate], read: listProviderConfigs, signal })

export const liveDisabledProviderConfigs = (signal?: AbortSignal) =>
  liveRead({ changes: [onUpdate], read: () => getProviderConfigsStore().get('disabled'), signal })

export function setProviderConfigEnabled({ enabled, id }: { enabled: boolean; id: AIProviderConfigId }) {
  const store = getProviderConfigsStore()
  const others = store.get('disabled').filter((disabled) => disabled !== id)
  store.set('disabled', enabled ? others : [...others, id])
}

export const listProviderMetadata = () => PROVIDER_METADATA
