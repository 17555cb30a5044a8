import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { createMcpHandler, Server, type CallToolResult } from '@modelcontextprotocol/server'
import { onTestFinished } from 'vitest'

type FixtureTool = {
  name: string
  title?: string
  annotations?: { destructiveHint?: boolean }
  description?: string
  inputSchema?: Record<string, unknown>
  run?: (args: Record<string, unknown>) => CallToolResult | string | Promise<CallToolResult | string>
}
type Fixture = {
  tools?: readonly FixtureTool[]
  /** Prepares the server's other answers. */
  prepare?: (server: Server) => void
  instructions?: string
  /** Answers a request before the server gets it. If it returns nothing, the server answers. */
  guard?: (request: IncomingMessage, response: ServerResponse) => boolean | void
}

/** Starts an app's server that the app treats as one on the internet. It ends with the test. */
export async function startMcpServer({ guard, instructions, prepare, tools = [] }: Fixture = {}) {
  const asked: IncomingHttpHeaders[] = []
  const handler = createMcpHandler(() => {
    const server = new Server(
      { name: 'Fixture', version: '1' },
      { capabilities: { tools: {}, resources: {} }, ...(instructions && { instructions }) },
    )
    server.setRequestHandler('tools/list', () => ({
      tools: tools.map(({ annotations, description, inputSchema, name, title }) => ({
        name,
        ...(title && { title }),
        ...(annotations && { annotations }),
        ...(description && { description }),
        inputSchema: { ...inputSchema, type: 'object' as const },
      })),
    }))
    server.setRequestHandler('tools/call', async ({ params }) => {
      const tool = tools.find(({ name }) => name === params.name)
      const answer = await tool?.run?.(params.arguments ?? {})
      return typeof answer === 'object' ? answer : { content: [{ type: 'text', text: answer ?? '' }] }
    })
    prepare?.(server)
    return server
  })
  const http = createServer((request, response) => {
    asked.push(request.headers)
    if (guard?.(request, response)) return
    void (async () => {
      const body = request.method === 'POST' ? await text(request) : undefined
      const answer = await handler.fetch(
        new Request(`http://127.0.0.1${request.url}`, {
          method: request.method!,
          headers: request.headers as Record<string, string>,
          ...(body !== undefined && { body }),
        }),
      )
      response.writeHead(answer.status, Object.fromEntries(answer.headers))
      if (answer.body) for await (const chunk of answer.body) response.write(chunk)
      response.end()
    })()
  })
  await new Promise<void>((resolve) => http.listen(0, '127.0.0.1', resolve))
  onTestFinished(async () => {
    await handler.close()
    http.closeAllConnections()
    http.close()
  })
  return { asked, url: `http://127.0.0.1:${(http.address() as AddressInfo).port}/mcp` }
}
