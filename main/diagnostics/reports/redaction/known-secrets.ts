import { AI_GATEWAY_API_KEY_NOT_NEEDED } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../../base/workspace-config.ts'
import { getToken } from '../../../platform/session/session-store.ts'
import { storedConnections } from '../../../providers/configurations/provider-configs-store.ts'

/** All keys and tokens that the app itself stores. Some look like ordinary words, which no pattern would find. */
export function knownSecrets(): string[] {
  const secrets: unknown[] = [read(getToken)]
  if (hasWorkspaceConfig()) {
    const { apps } = getWorkspaceConfig()
    secrets.push(...(read(storedConnections) ?? []).map(({ apiKey }) => apiKey))
    for (const slug of Object.keys(read(() => apps?.connections.list()) ?? {})) {
      const tokens = read(() => apps?.oauth?.store.getTokens(slug)?.value)
      secrets.push(
        read(() => apps?.getCredential(slug)?.value),
        tokens?.access_token,
        tokens?.refresh_token,
      )
    }
  }
  return secrets
    .filter((secret) => typeof secret === 'string')
    .filter((secret) => secret !== '' && secret !== AI_GATEWAY_API_KEY_NOT_NEEDED)
}

function read<Value>(from: () => Value): Value | undefined {
  try {
    return from()
  } catch {
    // For example, the keyring is locked. In that case no request was sent with these keys either.
    return undefined
  }
}
