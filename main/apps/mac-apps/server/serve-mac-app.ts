/*
 * Offers a Mac app's tools over the Model Context Protocol. A request to list them turns each
 * tool's schemas into JSON Schema; a request to call one finds it by name, runs it with the
 * backend and wraps its answer. A tool's expected failures become results marked as errors, which
 * the agent can read.
 */
import { Server, type CallToolResult, type Tool } from '@modelcontextprotocol/server'
import { serveStdio } from '@modelcontextprotocol/server/stdio'
import { z } from 'zod'
import type { MacApp } from '../../../base/mac/mac-apps.ts'
import { toolsOfMacApp } from '../mac-apps.ts'
import { MACOS_REFUSAL_META, MacosRefused, ToolRefusal, type MacosRefusal } from '../refusals.ts'
import type { Backend, MacAppTool } from '../tools/define-tool.ts'

/** Serves an app's tools over this process's standard input and output until the input ends. */
export function serveMacApp(app: MacApp, backend: Backend): void {
  serveStdio(() => {
    const server = new Server({ name: app.server, version: '1' }, { capabilities: { tools: {} } })
    server.setRequestHandler('tools/list', async () => ({ tools: (await toolsOfMacApp(app)).map(listed) }))
    server.setRequestHandler('tools/call', ({ params }, { mcpReq }) =>
      callTool(app, backend, { name: params.name, args: params.arguments ?? {}, signal: mcpReq.signal }),
    )
    return server
  })
}

/**
 * The input is described as the caller writes it, so a field with a default, such as a limit,
 * isn't listed as required.
 */
const listed = ({ description, input, name, output, readOnly }: MacAppTool): Tool => ({
  name,
  description,
  inputSchema: z.toJSONSchema(input, { io: 'input' }) as Tool['inputSchema'],
  outputSchema: z.toJSONSchema(output) as Tool['inputSchema'],
  annotations: { readOnlyHint: readOnly },
})

type Call = { name: string; args: unknown; signal: AbortSignal }

/**
 * The request's signal goes on to the tool, so cancelling a call also ends its program.
 */
async function callTool(app: MacApp, backend: Backend, { args, name, signal }: Call): Promise<CallToolResult> {
  const tool = (await toolsOfMacApp(app)).find((each) => each.name === name)
  if (!tool) return failed(`${app.name} has no tool "${name}".`)
  try {
    const { structured, text } = await tool.call(args, { app, backend, signal })
    return { content: [{ type: 'text', text }], structuredContent: structured }
  } catch (error) {
    if (error instanceof ToolRefusal) return failed(error.message)
    // Errors of other kinds are passed on. A refusal by macOS carries its reason as metadata, so a
    // client needn't search the text for it.
    if (!(error instanceof MacosRefused)) throw error
    const refusal: MacosRefusal = { bundleId: app.bundleId, reason: error.reason }
    return { ...failed(error.message), _meta: { [MACOS_REFUSAL_META]: refusal } }
  }
}

const failed = (text: string): CallToolResult => ({ content: [{ type: 'text', text }], isError: true })
