import type { CallToolResult, Server } from '@modelcontextprotocol/server'
import type { ClaudeCodeTool } from './shape.ts'

export const SERVER_NAME = 'tesselwick'
/** How Claude Code names the server's tools. */
export const TOOL_PREFIX = `mcp__${SERVER_NAME}__`
/** Where Claude Code tells which call of a reply it carries out. */
const TOOL_USE_ID_META = 'claudecode/toolUseId'

/**
 * Offers Claude Code the app's tools. A call stays open until the app has run the tool, which is after the step that it belongs to:
 * `resultOf` waits for it by the call's id.
 */
export async function mcpServer(
  tools: readonly ClaudeCodeTool[],
  resultOf: (toolUseId: string) => Promise<CallToolResult>,
): Promise<Server> {
  // It takes half a second to load, and the app starts without a session.
  const { Server } = await import('@modelcontextprotocol/server')
  const server = new Server({ name: SERVER_NAME, version: '1.0.0' }, { capabilities: { tools: {} } })
  server.setRequestHandler('tools/list', () => ({
    tools: tools.map(({ description, inputSchema, name }) => ({
      name,
      description,
      inputSchema: { ...inputSchema, type: 'object' as const },
      // A tool that Claude Code looked up only when needed would miss in the model's first request.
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
