import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { AppAnswer, AppTool, AppToolParam } from '../../../src/shared/apps/listed-app.ts'
import { signsInDirectly } from '../../../src/shared/apps/manifest.ts'
import { KeysLockedError } from '../../base/keys/key-protector.ts'
import { KEY_REFUSED } from '../checks/sign-in-checks.ts'
import { requireAppCredential } from '../connections/credentials.ts'
import { redactorFor } from '../connections/redaction.ts'
import { MAX_REFUSAL_LENGTH, settleConnection } from '../connections/standing.ts'
import type { McpOperation } from '../mcp/client.ts'
import { listMcpTools, type McpTool } from '../mcp/lists.ts'
import type { AppErrors } from './errors.ts'
import { requireApp } from './shown-origin.ts'

type Asked = { errors: AppErrors; signal?: AbortSignal | undefined; slug: string }

/**
 * Runs one operation on an app's server for the app's page. If a key or sign-in turns out to be missing, that is recorded, but chats aren't
 * told.
 */
async function withInspectorClient<Value>({ errors, signal, slug }: Asked, operation: McpOperation<Value>): Promise<Value> {
  const app = await requireApp(errors, slug)
  const { manifest } = app
  if (manifest.type !== 'mcp' && manifest.type !== 'mcp-local')
    throw errors.NOT_FOUND({ message: `${slug} is not an MCP app.`, cause: undefined })
  const refuse = async (status: 'needs-key' | 'needs-sign-in', message: string, cause: unknown, trouble?: string) => {
    await settleConnection(slug, { status, error: message.slice(0, MAX_REFUSAL_LENGTH), trouble })
    return errors.UNAUTHORIZED({ message, cause })
  }
  let credential: string | undefined
  try {
    credential = requireAppCredential(slug, manifest)
  } catch (cause) {
    if (cause instanceof KeysLockedError) throw errors.BAD_REQUEST({ message: cause.message, cause })
    throw await refuse('needs-key', messageOf(cause), cause)
  }
  const { withAppMcpClient } = await import('../mcp/app-client.ts')
  // Created before the call, so that it also knows a token that the call may replace.
  const redact = redactorFor(slug, manifest, credential)
  const result = await withAppMcpClient({ ...app, manifest, credential }, operation, signal)
  if (result.ok) return result.value
  const { cause, reason } = result.error
  const message = redact(result.error.message)
  if (reason === 'unauthorized') throw await refuse(signsInDirectly(manifest) ? 'needs-sign-in' : 'needs-key', message, cause, KEY_REFUSED)
  throw reason === 'forbidden' ? errors.FORBIDDEN({ message, cause }) : errors.API_ERROR({ message, cause })
}

/** Without an agent and the person's approval, only tools that the server marks as read-only may run. */
const isRead = ({ annotations }: Pick<McpTool, 'annotations'>) => annotations?.readOnlyHint === true && annotations.destructiveHint !== true

export const inspectTools = (asked: Asked): Promise<AppTool[]> =>
  withInspectorClient(asked, async (client) =>
    (await listMcpTools(client, asked.signal && { signal: asked.signal })).map((tool) => ({
      name: tool.name,
      ...(tool.description && { description: tool.description }),
      isRead: isRead(tool),
      params: paramsOf(tool.inputSchema),
    })),
  )

export function inspectRead(asked: Asked, { args, tool: wanted }: { tool: string; args: Record<string, unknown> }): Promise<AppAnswer> {
  const { errors, signal } = asked
  return withInspectorClient(asked, async (client) => {
    const options = signal && { signal }
    const tool = (await listMcpTools(client, options)).find(({ name }) => name === wanted)
    if (!tool || !isRead(tool)) return undefined
    const startedAt = performance.now()
    const { runMcpTool } = await import('../mcp/operations.ts')
    const { content, isError } = await runMcpTool(client, { name: wanted, args }, options)
    return {
      images: content.flatMap(({ data, mimeType, type }) =>
        type === 'image' && data && mimeType ? `data:${mimeType};base64,${data}` : [],
      ),
      isError,
      ms: Math.round(performance.now() - startedAt),
      text: content.flatMap(({ text, type }) => (type === 'text' && text ? text : [])).join('\n'),
    }
  }).then((answer) => {
    if (answer) return answer
    throw errors.BAD_REQUEST({ message: `${wanted} is not a read the inspector may run.`, cause: undefined })
  })
}

/** The parameters in a tool's own schema, as far as it can be read. */
function paramsOf({ properties, required }: McpTool['inputSchema']): AppToolParam[] {
  return Object.entries(properties ?? {}).map(([name, schema]) => {
    const { description, enum: values, type } = (schema ?? {}) as Record<string, unknown>
    return {
      name,
      type: Array.isArray(type) ? type.filter((one) => one !== 'null').join(' or ') : typeof type === 'string' ? type : 'any',
      required: Array.isArray(required) && required.includes(name),
      ...(typeof description === 'string' && description && { description }),
      ...(Array.isArray(values) && { enum: values.map(String) }),
    }
  })
}
