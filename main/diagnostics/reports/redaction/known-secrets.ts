import { AI_GATEWAY_API_KEY_NOT_NEEDED } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { attempt } from '@tesselwick/shared/attempt.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../../base/workspace-config.ts'
import { getToken } from '../../../platform/session/session-store.ts'
import { storedConnections } from '../../../providers/configurations/provider-configs-store.ts'

/** All keys and tokens that the app itself stores. Some look like ordinary words, which no pattern would find. */
export function knownSecrets(): string[] {
  // If the keyring is locked, for example, no request was sent with these keys either.
  const secrets: unknown[] = [attempt(getToken)]
  if (hasWorkspaceConfig()) {
    const { apps } = getWorkspaceConfig()
    secrets.push(...(attempt(storedConnections) ?? []).map(({ apiKey }) => apiKey))
    for (const slug of Object.keys(attempt(() => apps?.connections.list()) ?? {})) {
      const tokens = attempt(() => apps?.oauth?.store.getTokens(slug)?.value)
      secrets.push(
        attempt(() => apps?.getCredential(slug)?.value),
        tokens?.access_token,
        tokens?.refresh_token,
      )
    }
  }
  return secrets
    .filter((secret) => typeof secret === 'string')
    .filter((secret) => secret !== '' && secret !== AI_GATEWAY_API_KEY_NOT_NEEDED)
}
