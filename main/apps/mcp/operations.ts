import { INVALID_PARAMS, ProtocolError, type Client, type JsonSchemaType } from '@modelcontextprotocol/client'
import { describeMcpFailure } from './failures.ts'
import { createSchemaValidator } from './own-schemas.ts'

export type McpToolResult = { isError: boolean; meta?: unknown; structured?: Record<string, unknown>; text: string }
export type McpResources = {
  resources: { uri: string; name: string; description?: string; mimeType?: string }[]
  templates: { uriTemplate: string; name: string; description?: string }[]
  /** The server had more than was read. */
  truncated: boolean
}

/** A server that never ends its list is left after these. */
const RESOURCE_PAGES = 20
/** Some tools work for minutes; the caller's own limit ends the call before this. */
const CALL_TIMEOUT_MS = 60 * 60_000

export async function callMcpTool(
  client: Client,
  { args, name }: { name: string; args: Record<string, unknown> },
  signal?: AbortSignal,
): Promise<McpToolResult> {
  const answer = await client
    .callTool({ name, arguments: args }, { timeout: CALL_TIMEOUT_MS, ...(signal && { signal }) })
    .catch((error: unknown) => {
      if (error instanceof ProtocolError && error.code === INVALID_PARAMS) return error
      throw error
    })
  if (answer instanceof Error) return { isError: true, text: describeMcpFailure(answer) }
  const { _meta: meta, content, isError, structuredContent } = answer
  const lines = (Array.isArray(content) ? content : []).map((item) => (item.type === 'text' ? item.text : `[${item.type} content]`))
  const structured = isPlainObject(structuredContent) ? structuredContent : undefined
  return {
    isError: isError === true,
    ...(meta !== undefined && { meta }),
    ...(structured && { structured }),
    text: lines.join('\n') || (structured ? JSON.stringify(structured, undefined, 2) : ''),
  }
}

const isPlainObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** What a tool's own schema says against arguments that its server has refused; nothing where the refusal had another cause. */
export async function mcpArgumentProblem(
  client: Client,
  { args, name }: { name: string; args: Record<string, unknown> },
): Promise<{ problem: string; schema: unknown } | undefined> {
  const listed = await client.listTools().catch(() => undefined)
  const schema = listed?.tools.find((tool) => tool.name === name)?.inputSchema
  if (!schema) return undefined
  try {
    const checked = createSchemaValidator().getValidator(schema as JsonSchemaType)(args)
    return checked.valid ? undefined : { problem: checked.errorMessage, schema }
  } catch {
    return undefined // The schema itself is wrong, or its search has no end.
  }
}

export async function listMcpResources(client: Client): Promise<McpResources> {
  const resources: McpResources['resources'] = []
  let cursor: string | undefined
  let pages = 0
  do {
    // By its own method, the client would read on to the end and fail where there is none.
    const page = await client.request({ method: 'resources/list', params: { ...(cursor !== undefined && { cursor }) } })
    for (const { description, mimeType, name, uri } of page.resources)
      resources.push({ uri, name, ...(description && { description }), ...(mimeType && { mimeType }) })
    cursor = page.nextCursor
  } while (cursor !== undefined && ++pages < RESOURCE_PAGES)
  const templates = await client.listResourceTemplates().then(
    (answer) => answer.resourceTemplates,
    () => [],
  )
  return {
    resources,
    templates: templates.map(({ description, name, uriTemplate }) => ({ uriTemplate, name, ...(description && { description }) })),
    truncated: cursor !== undefined,
  }
}
