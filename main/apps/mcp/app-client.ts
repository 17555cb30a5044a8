import { OAuthError } from '@modelcontextprotocol/client'
import { fail, type Result } from '@tesselwick/shared/result.ts'
import type { AppInfo, AppManifestOf } from '../../../src/shared/apps/manifest.ts'
import { watchingPrograms } from '../../shell/commands/git/made-repositories.ts'
import { readConnection } from '../connections/standing.ts'
import { prepareLocalServer } from '../local-servers/prepare.ts'
import { createLocalTransport } from '../local-servers/transport.ts'
import { RefreshFailedError } from '../oauth/errors.ts'
import { mcpAuthProviderForCommand } from '../oauth/mcp-auth-provider.ts'
import { mcpConnectionConfig, runWithTransport, withMcpClient, type McpOperation } from './client.ts'
import { describeMcpFailure, McpFailure } from './failures.ts'
import { REFRESH_FAILED } from './fetch.ts'

export type McpApp = Pick<AppInfo, 'manifestHash' | 'slug'> & {
  manifest: AppManifestOf<'mcp' | 'mcp-local'>
  /** The result of `requireAppCredential`. */
  credential?: string | undefined
}

/** Runs one operation on an app's server. A server on this computer is started for it, if the person has allowed exactly this manifest. */
export async function withAppMcpClient<Value>(
  { credential, manifest, manifestHash, slug }: McpApp,
  operation: McpOperation<Value>,
  signal?: AbortSignal,
): Promise<Result<Value, McpFailure>> {
  if (manifest.type === 'mcp') {
    const provider = mcpAuthProviderForCommand(slug, manifest)
    const result = await withMcpClient(provider, mcpConnectionConfig(manifest, credential), operation, signal)
    return result.ok ? result : fail(refreshFailure(slug, manifest, result.error) ?? result.error)
  }
  if (readConnection(slug)?.approvedManifestHash !== manifestHash) return fail(new McpFailure('unapproved', needsApproval(slug, manifest)))
  const prepared = await prepareLocalServer(manifest, slug, signal)
  if (!prepared.ok) return fail(new McpFailure('connect', prepared.error))
  const { auth } = manifest
  const env = auth.kind === 'env' && credential !== undefined ? { [auth.envVar]: credential } : {}
  const { layout, ...launch } = prepared.value
  const transport = createLocalTransport({ ...launch, env: { ...launch.env, ...env } })
  const run = () => runWithTransport(transport, operation, { furtherWords: transport.lastWords, ...(signal && { signal }) })
  return layout ? watchingPrograms(layout, run) : run()
}

const needsApproval = (slug: string, { package: name, runtime }: AppManifestOf<'mcp-local'>) =>
  runtime === 'bundled'
    ? `Connecting ${slug} needs the user's go-ahead. Ask with connect_app; they connect it on the card.`
    : `Running ${name} on this machine needs the user's go-ahead. Ask with connect_app; they see what would run and allow it.`

function refreshFailure(slug: string, manifest: AppManifestOf<'mcp'>, { cause }: McpFailure): McpFailure | undefined {
  if (!(cause instanceof OAuthError) || cause.code !== REFRESH_FAILED) return undefined
  const failure = new RefreshFailedError({ slug, manifest, description: describeMcpFailure(cause), cause })
  return new McpFailure('connect', failure.message, failure)
}
