import type { Client } from '@modelcontextprotocol/client'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import type { AppInfo } from '../../../../src/shared/apps/manifest.ts'
import { requireAppCredential } from '../../connections/credentials.ts'
import { APP_COMMAND } from '../words.ts'
import { isMcpApp } from './require-app.ts'

export type ServerGuidance = { instructions?: string; resources: boolean }

const SERVER_INSTRUCTIONS_LIMIT = 10_000
export const REQUEST_TIMEOUT_MS = 60_000

/** By app and manifest. Servers send their guidance with every connection, so none of it is kept on disk. */
const noted = new Map<string, ServerGuidance>()
const keyOf = ({ manifestHash, slug }: Pick<AppInfo, 'manifestHash' | 'slug'>) => `${slug}\n${manifestHash}`

export const notedServerGuidance = (app: Pick<AppInfo, 'manifestHash' | 'slug'>): ServerGuidance | undefined => noted.get(keyOf(app))

export function noteServerGuidance(app: Pick<AppInfo, 'manifestHash' | 'slug'>, client: Client): ServerGuidance {
  const instructions = client.getInstructions()?.trim()
  const guidance = { resources: client.getServerCapabilities()?.resources !== undefined, ...(instructions && { instructions }) }
  noted.set(keyOf(app), guidance)
  return guidance
}

/** Aborts with the caller's signal, or once the server's time is up. */
export const requestLimit = (signal: AbortSignal | undefined, withinMs = REQUEST_TIMEOUT_MS): AbortSignal =>
  signal ? AbortSignal.any([signal, AbortSignal.timeout(withinMs)]) : AbortSignal.timeout(withinMs)

/** The noted guidance, or else asks the server now. If the server can't answer, the call itself will report why. */
export async function serverGuidance(app: AppInfo, { signal }: { signal?: AbortSignal }): Promise<ServerGuidance | undefined> {
  if (!isMcpApp(app)) return undefined
  const known = notedServerGuidance(app)
  if (known) return known
  try {
    const credential = requireAppCredential(app.slug, app.manifest)
    const { withAppMcpClient } = await import('../../mcp/app-client.ts')
    const result = await withAppMcpClient({ ...app, credential }, async (client) => noteServerGuidance(app, client), requestLimit(signal))
    return result.ok ? result.value : undefined
  } catch {
    return undefined
  }
}

/** An app's guide as the model gets it: the workspace's own text first, then the server's, marked as the server's words. */
export function mcpGuide(
  { name, slug }: Pick<AppInfo, 'name' | 'slug'>,
  guidance: ServerGuidance | undefined,
  stored: string | null,
): string | undefined {
  const parts = [
    stored?.trim(),
    guidance?.instructions &&
      `What the ${name} server says about using it:\n<server_instructions>\n${within(guidance.instructions)}\n</server_instructions>`,
    guidance?.resources &&
      `The server also offers documents: \`${APP_COMMAND} resources ${slug}\` lists them, \`${APP_COMMAND} read ${slug} <uri>\` reads one.`,
  ].filter((part) => part)
  return parts.length ? parts.join('\n\n') : undefined
}

/** Escapes the closing mark, so that a server can't continue in the app's voice. */
function within(instructions: string): string {
  const cut =
    instructions.length > SERVER_INSTRUCTIONS_LIMIT
      ? `${startOfText(instructions, SERVER_INSTRUCTIONS_LIMIT)}\n[cut at ${SERVER_INSTRUCTIONS_LIMIT} characters]`
      : instructions
  return cut.replaceAll(/<(\s*\/?\s*server_instructions)/gi, '‹$1')
}
