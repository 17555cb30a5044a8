import type { CallToolResult, Server } from '@modelcontextprotocol/server'
import type { ClaudeCodeTool } from './shape.ts'

export const SERVER_NAME = 'tesselwick'
/** The prefix that Claude Code gives the names of the server's tools. */
export const TOOL_PREFIX = `mcp__${SERVER_NAME}__`
/** The field in which Claude Code says which call of a reply it is carrying out. */
const TOOL_USE_ID_META = 'claudecode/toolUseId'

/**
 * Offers the app's tools to Claude Code. The app runs a tool only after the step that called it, so the call stays open until then:
 * `resultOf` waits for the result by the call's id.
 */
export async function mcpServer(
  tools: readonly ClaudeCodeTool[],
  resultOf: (toolUseId: string) => Promise<CallToolResult>,
): Promise<Server> {
  // Loaded on demand, since this takes half a second and the app's start doesn't need it.
  const { Server } = await import('@modelcontextprotocol/server')
  const server = new Server({ name: SERVER_NAME, version: '1.0.0' }, { capabilities: { tools: {} } })
  server.setRequestHandler('tools/list', () => ({
    tools: tools.map(({ description, inputSchema, name }) => ({
      name,
      description,
      inputSchema: { ...inputSchema, type: 'object' as const },
      // Otherwise Claude Code would load the tool only when needed, and the model's first request would lack it.
      _meta: { 'anthropic/alwaysLoad': true },
    })),
  }))
  server.setRequestHandler('tools/call', ({ params }) => {
    const id = params._meta?.[TOOL_USE_ID_META]
    if (typeof id === 'string') return resultOf(id)
    return { content: [{ type: 'text', text: 'The call carried no tool_use id.' }], isError: true }
  })
  return server
}
