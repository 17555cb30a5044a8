import { messageOf } from '@tesselwick/shared/message-of.ts'
import { z } from 'zod'
import type { AppInfo, AppManifest, AppManifestOf } from '../../../../src/shared/apps/manifest.ts'
import { CapabilityFailure } from '../../../agent-tools/capabilities/capability.ts'
import type { SessionRole } from '../../../shell/contracts.ts'
import { webAddressOf } from '../../connections/app-account.ts'
import { describeConnection, isConnected, readConnection } from '../../connections/standing.ts'
import { loadApp } from '../../records/read-apps.ts'
import { APP_COMMAND, APPS_ARE_THE_CHATS, webAppRefusal } from '../words.ts'

export type AppOf<Type extends AppManifest['type']> = AppInfo & { manifest: AppManifestOf<Type> }
export type McpApp = AppOf<'mcp' | 'mcp-local'>
type Refused = { kind: 'refused'; message: string }

const NO_SLUG = `an app slug is required. See \`${APP_COMMAND} list\`.`
export const SlugSchema = z.string({ error: NO_SLUG }).describe('The app, by its slug.')

/** Returns the app that a command names, or throws a message for the agent. A connection counts only for the manifest that was tested. */
export async function requireApp(
  slug: string | undefined,
  { connected = false, role = 'chat' }: { connected?: boolean; role?: SessionRole } = {},
): Promise<AppInfo> {
  if (!slug) throw new Error(NO_SLUG)
  const loaded = await loadApp(slug)
  if (!loaded.ok) throw new Error(loaded.error.message)
  const app = loaded.value
  const connection = readConnection(slug)
  if (connected && !isConnected(connection, app.manifestHash)) {
    const standing = describeConnection(connection, app.manifestHash, { role, web: app.manifest.type === 'web' })
    throw new Error(`"${slug}" ${/^(?:failed|needs)\b/.test(standing) ? '' : 'is '}${standing.replace(/\.$/, '')}.`)
  }
  return app
}

export const isMcpApp = (app: AppInfo): app is McpApp => app.manifest.type === 'mcp' || app.manifest.type === 'mcp-local'
const isApiApp = (app: AppInfo): app is AppOf<'api'> => app.manifest.type === 'api'

/** Returns a connected app of the given kind, or the refusal. */
export async function connectedApp(slug: string, kind: 'mcp', role: SessionRole): Promise<McpApp | Refused>
export async function connectedApp(slug: string, kind: 'api', role: SessionRole): Promise<AppOf<'api'> | Refused>
export async function connectedApp(slug: string, kind: 'mcp' | 'api', role: SessionRole): Promise<AppInfo | Refused> {
  const refused = (message: string): Refused => ({ kind: 'refused', message })
  const app = await requireApp(slug, { connected: true, role }).catch((error: unknown) => {
    const message = messageOf(error)
    return refused(role === 'chat' ? message : `${message} ${APPS_ARE_THE_CHATS}`)
  })
  if ('kind' in app) return app
  if (app.manifest.type === 'web')
    return refused(webAppRefusal(slug, webAddressOf(slug, app.manifest), readConnection(slug)?.webHere !== undefined))
  if (kind === 'mcp' && !isMcpApp(app))
    return refused(
      `"${slug}" is an API app; make requests with \`${APP_COMMAND} request\`, after reading its guide with \`${APP_COMMAND} guide ${slug}\`.`,
    )
  if (kind === 'api' && !isApiApp(app)) return refused(`"${slug}" is an MCP app; use \`${APP_COMMAND} tools\` and \`${APP_COMMAND} call\`.`)
  return app
}

/** Like `connectedApp`, but throws the refusal. */
export async function requireServer(slug: string, role: SessionRole): Promise<McpApp> {
  const app = await connectedApp(slug, 'mcp', role)
  if ('kind' in app) throw new CapabilityFailure(app.message, { kind: 'refused' })
  return app
}
