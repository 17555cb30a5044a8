/*
 * Holds the commands that list, describe and run the tools of an MCP app, and that list and read
 * its documents. Their `run` methods go through `onServer`, which finds the app and its key, opens
 * a client under a time limit, and returns the result with a `redact` function made for that key.
 * The commands apply it to the server's texts before they shorten or save them. Running a tool
 * requires that the guide was read, while listing the tools can hand the guide over. The titles of
 * destructive tools are remembered between calls.
 */
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { z } from 'zod'
import { toolsOfMacApp } from '../../mac-apps/mac-apps.ts'
import { recordDestructiveTool } from '../../../agent-tools/bash-call/step-facts.ts'
import { recordAppGuideHandOff } from '../../../agent-tools/bash-call/left-behind.ts'
import { cleanedFile, nameInAddress } from '../../../agent-tools/capabilities/answer-files.ts'
import { CapabilityFailure, defineCapability } from '../../../agent-tools/capabilities/capability.ts'
import { reachOf } from '../../../permissions/rules/reach.ts'
import type { CallContext } from '../../../shell/contracts.ts'
import { redactorFor } from '../../connections/redaction.ts'
import { macosRefusalCard, withReadableFiles } from '../../mac-apps/calls.ts'
import { macAppOf } from '../../../base/mac/mac-apps.ts'
import { keepReplaced } from '../../local-servers/replaced-files.ts'
import type { McpOperation } from '../../mcp/client.ts'
import { listMcpTools, type McpTool } from '../../mcp/lists.ts'
import { listMcpResources, readMcpResource } from '../../mcp/resources.ts'
import { APP_COMMAND } from '../words.ts'
import { credentialFor, redactValue, refusalHint, refuseRemovedKey, serverFailure } from './failures.ts'
import { callGate, isGuideRead } from './guide-gates.ts'
import { guideForModel } from './guide-for-model.ts'
import { requireServer, SlugSchema, type McpApp } from './require-app.ts'
import { namedForChat, namedForServer } from './temporary-files.ts'
import { notedServerGuidance, noteServerGuidance, REQUEST_TIMEOUT_MS, requestLimit } from './server-guidance.ts'

/** Some tools work for minutes. Anything longer should be a task of its own. */
const CALL_LIMIT_MS = 30 * 60_000

/**
 * `redact` is made for the key of this app, so it must not be used on the answers of another one.
 */
type Reached = { app: McpApp; redact: (text: string) => string }

/**
 * Connects to the app's server for one piece of work, and notes the guidance that the server gives. The app's key never appears in the
 * result.
 */
async function onServer<Value>(
  slug: string,
  { role, signal }: Pick<CallContext, 'role' | 'signal'>,
  operation: McpOperation<Value>,
  withinMs = REQUEST_TIMEOUT_MS,
): Promise<Reached & { value: Value }> {
  const app = await requireServer(slug, role)
  const credential = credentialFor(app, role)
  const redact = redactorFor(slug, app.manifest, credential)
  // Ends when the caller cancels or when the time is up. The check after the call tells the two
  // apart.
  const limit = requestLimit(signal, withinMs)
  const { withAppMcpClient } = await import('../../mcp/app-client.ts')
  const result = await withAppMcpClient(
    { ...app, credential },
    async (client) => {
      // Noted while the client is open and before the operation, so that `unreadGuide` finds the
      // guidance once `onServer` has returned.
      noteServerGuidance(app, client)
      return operation(client)
    },
    limit,
  )
  // The limit has ended but the caller's signal has not, so the time ran out. With the limit for
  // tool calls, the message says 1800 seconds. This comes before the general failure, which would
  // hide the reason. A result that arrived is kept even if the limit ends just then.
  if (!result.ok && limit.aborted && !signal?.aborted)
    throw new CapabilityFailure(`The server of "${slug}" did not answer within ${withinMs / 1000} seconds. It may still be at work.`)
  if (!result.ok) throw await serverFailure({ ...app, credential }, role, result.error, redact)
  return { app, redact, value: result.value }
}

const ListedToolSchema = z.object({
  name: z.string(),
  description: z.string(),
  read_only: z.boolean().optional(),
  destructive: z.boolean().optional(),
})

const SENTENCE_LENGTH = 300
/**
 * Control characters count as spaces, and a run of them becomes one space. A name or description
 * from a server can thus not start a line of its own in the listing.
 */
const onOneLine = (text: string) => text.replaceAll(/[\s\p{Cc}]+/gu, ' ').trim()

/** The first sentence of a tool's description, on one line. Some servers write very long descriptions. */
function firstSentence(text: string): string {
  const line = onOneLine(text)
  // The mark must be followed by a space or the end: "Reads v1.2 files. Then stops." gives "Reads
  // v1.2 files.", as the dot in 1.2 is followed by a digit. Without such a mark, the whole line is
  // taken.
  const sentence = /^.*?[.!?](?=\s|$)/.exec(line)?.[0] ?? line
  return sentence.length > SENTENCE_LENGTH ? `${startOfText(sentence, SENTENCE_LENGTH)}…` : sentence
}

export const appTools = defineCapability({
  name: 'app.tools',
  summary: 'The tools that an MCP app has, one line each, with its guide the first time.',
  input: z.object({ app: SlugSchema }),
  output: z.object({ app: z.string(), guide: z.string().optional(), tools: z.array(ListedToolSchema) }),
  async run({ app: slug }, context) {
    const { app, redact, value } = await onServer(slug, context, (client) => listMcpTools(client))
    // The key is removed before the text is shortened. A cut through the middle of a key would
    // leave a piece that `redact` may no longer recognize.
    const tools = value.map(({ annotations, description = '', name }) => ({
      name: onOneLine(redact(name)),
      description: firstSentence(redact(description)),
      ...(annotations?.readOnlyHint && { read_only: true }),
      ...(annotations?.destructiveHint && { destructive: true }),
    }))
    // Scripts get the list without the guide. This has to come after `onServer`, which notes the
    // server's part of the guide.
    const guide = context.surface === 'cli' ? await unreadGuide(app, context) : undefined
    return { app: slug, ...(guide && { guide }), tools }
  },
  // A tool that is marked as both reading and destructive is shown as reading, the same precedence
  // as in `destructiveTitle`.
  text: ({ app, guide, tools }) =>
    [
      ...(guide ? [guide.trimEnd(), ''] : []),
      ...tools.map(
        ({ description, destructive, name, read_only: readOnly }) =>
          `${name}${readOnly ? ' (reads)' : destructive ? ' (changes or deletes)' : ''}: ${description}`,
      ),
      ...(tools.length ? ['', `\`${APP_COMMAND} tool ${app} <tool>\` shows the JSON that one takes.`] : [`"${app}" has no tools.`]),
    ].join('\n'),
  surfaces: { cli: { words: ['app', 'tools'], positional: ['app'] }, script: { positional: ['app'] } },
})

/** The app's guide, if the model doesn't have it in its window yet. It is passed along with the listing. */
async function unreadGuide(app: McpApp, context: CallContext): Promise<string | undefined> {
  const guide = await guideForModel(app, notedServerGuidance(app))
  if (!guide || (await isGuideRead(app, guide, context))) return undefined
  // Puts on record that this output carries the guide, so that later calls can count it as read.
  // Here the guide is passed on as it is, so the guide and the message are the same text.
  recordAppGuideHandOff({ app: app.slug, guide, message: guide })
  return guide
}

export const appTool = defineCapability({
  name: 'app.tool',
  summary: 'One tool of an MCP app: what it does, and the JSON that it takes.',
  input: z.object({ app: SlugSchema, tool: z.string() }),
  output: z.object({
    app: z.string(),
    tools: z.array(z.object({ name: z.string(), description: z.string(), input_schema: z.json() })),
  }),
  async run({ app: slug, tool: wanted }, context) {
    const { redact, value } = await onServer(slug, context, (client) => listMcpTools(client))
    // The name is compared as the server sent it, before anything is removed from it.
    const tool = value.find(({ name }) => name === wanted)
    if (!tool) throw new CapabilityFailure(`"${slug}" has no tool "${wanted}". \`${APP_COMMAND} tools ${slug}\` lists them.`)
    // The list has exactly one entry, and `text` relies on that when it takes the first.
    return {
      app: slug,
      tools: [
        {
          name: redact(tool.name),
          description: redact(tool.description ?? '').trim(),
          input_schema: z.json().parse(redactValue(tool.inputSchema, redact)),
        },
      ],
    }
  },
  text: ({ tools: [tool] }) => `${tool.name}\n${tool.description}\n\n${JSON.stringify(tool.input_schema, undefined, 2)}`,
  surfaces: { cli: { words: ['app', 'tool'], positional: ['app', 'tool'] }, script: { positional: ['app', 'tool'] } },
})

export const appCall = defineCapability({
  name: 'app.call',
  summary: 'Runs one tool of an MCP app.',
  input: z.object({
    app: SlugSchema,
    tool: z.string(),
    args: z.record(z.string(), z.json()).default({}).describe('What the tool takes, as JSON.'),
  }),
  output: z.object({
    text: z.string(),
    structured: z.json().optional(),
    before: z.array(z.string()).optional().describe('Where to find what the tool has replaced.'),
  }),
  // Runs before the tool does. If the model doesn't have the guide in its window, the call is
  // refused with the guide as its message.
  gate: ({ app }, context) => callGate(app, context),
  appCall: ({ app, tool }) => ({ app, tool }),
  async run({ app: slug, args, tool }, context) {
    // Arguments that contain the placeholder for a removed key are refused before any server is
    // contacted.
    refuseRemovedKey(args)
    const { callMcpTool, mcpArgumentProblem } = await import('../../mcp/operations.ts')
    // `onServer` looks the app up again. It is needed here already because its manifest decides
    // how files are handed over, and that happens before the connection.
    const called = await requireServer(slug, context.role)
    const macApp = macAppOf(called.manifest)
    const handedOver = macApp
      ? await withReadableFiles(await toolsOfMacApp(macApp), tool, args, context.readableFile)
      : namedForServer(args, context)
    // Taken before the call and only for a server on this computer. Both the text and the
    // structured answer are later compared with this same time.
    const begunAt = called.manifest.type === 'mcp-local' ? Date.now() : undefined
    const { redact, value } = await onServer(
      slug,
      context,
      async (client) => {
        // A call that doesn't belong to a step has nowhere to be reported.
        if (context.asker.partId) {
          // Recorded before the tool runs, so that a call that fails halfway is still reported.
          // The list has a limit of its own and doesn't wait as long as a tool may.
          const title = await destructiveTitle(called, tool, () => listMcpTools(client, { signal: requestLimit(context.signal) }))
          if (title) recordDestructiveTool(context.asker.partId, { app: slug, name: called.name, title: onOneLine(title), tool })
        }
        // Wrapped in a function so that `keepReplaced` decides when the tool starts, which must
        // not be before it is ready to keep what gets replaced.
        const call = () => callMcpTool(client, { name: tool, args: handedOver }, context.signal)
        const { answer: result, kept } =
          called.manifest.type === 'mcp-local'
            ? await keepReplaced({ serverArgs: called.manifest.args, callArgs: handedOver, isKept: keptByCommand(context) }, call)
            : { answer: await call(), kept: [] }
        // Worked out here because it needs the client, which is available only within the
        // operation. It checks `args` as the model wrote them and not the changed ones in
        // `handedOver`.
        return { result, kept, problem: result.isError ? await mcpArgumentProblem(client, { name: tool, args }) : undefined }
      },
      CALL_LIMIT_MS,
    )
    const { kept, problem, result } = value
    const before = kept.map(
      ({ copy, file, isTrashed }) => `What ${file} held before is ${isTrashed ? "in the user's trash" : 'beside it'}, as "${copy}".`,
    )
    // Comes before the general error below, since a refusal by macOS is answered with a card and
    // its `askId`, not with the tool's text.
    const card = macApp && (await macosRefusalCard({ app: macApp, asker: context.asker, isError: result.isError, meta: result.meta }))
    if (card) throw new CapabilityFailure(card.message, { kind: 'card', askId: card.askId })
    const { files } = context
    const lines: string[] = []
    // Parts are used only where files can be saved and the tool succeeded. The key is removed from
    // the bytes before they are saved and from the line that `save` returns. Otherwise
    // `result.text` is used.
    if (files && !result.isError)
      for (const part of result.parts ?? [])
        lines.push(redact(typeof part === 'string' ? part : await files.save({ ...part, bytes: await cleanedFile(part.bytes, redact) })))
    const text = await namedForChat(lines.length ? lines.join('\n') : redact(result.text), context, begunAt)
    // The tool's own words come first, then the hint. An empty one is dropped, so no blank lines
    // are left over.
    if (result.isError) throw new CapabilityFailure([text, refusalHint(problem, redact, slug, tool)].filter(Boolean).join('\n\n'))
    // If nothing was kept, this is `false`, and spreading it adds no field.
    const also = before.length > 0 && { before }
    if (!result.structured) return { text, ...also }
    // The key is removed from the values first, because JSON escapes could change its spelling.
    // The whole is then turned into text, in which `namedForChat` can replace names at any depth,
    // and read back.
    const structured = await namedForChat(JSON.stringify(redactValue(result.structured, redact)), context, begunAt)
    return { text, structured: z.json().parse(JSON.parse(structured)), ...also }
  },
  text: ({ before = [], text }) => [text, ...before].join('\n'),
  surfaces: {
    cli: { words: ['app', 'call'], positional: ['app', 'tool', 'args'], stdin: 'args' },
    script: { positional: ['app', 'tool', 'args'] },
  },
})

/** Whether a file is kept for Undo by the command that makes the call. */
const keptByCommand =
  ({ layout }: Pick<CallContext, 'layout'>) =>
  (real: string): boolean =>
    layout !== undefined && reachOf(layout.rules, real, 'write').level === 'allow'

/**
 * The titles of the tools that each server marks as destructive, by app and manifest. The list is read again when a tool is called that it
 * doesn't know.
 */
const destructiveTools = new Map<string, { known: ReadonlySet<string>; titles: ReadonlyMap<string, string> }>()

/** The server's title for a tool that it marks as destructive. A server that doesn't list its tools marks none. */
async function destructiveTitle(app: McpApp, tool: string, list: () => Promise<McpTool[]>): Promise<string | undefined> {
  // A changed manifest has another hash and starts with an empty entry, so titles of the former
  // server are not used for the new one.
  const key = `${app.slug}\n${app.manifestHash}`
  let read = destructiveTools.get(key)
  // `known` also holds the tools without a mark. After one listing of `look` and `delete_note`, a
  // call to `look` finds no title and doesn't ask the server again.
  if (!read?.known.has(tool)) {
    // A failed listing must not stop the call. It leaves `known` empty, so the next call asks
    // again.
    const tools = await list().catch(() => [])
    const marked = tools.filter(({ annotations }) => annotations?.destructiveHint && !annotations.readOnlyHint)
    // A title of only spaces is empty after trimming and falls through to the next choice, in the
    // end to the tool's name.
    read = {
      known: new Set(tools.map(({ name }) => name)),
      titles: new Map(marked.map(({ annotations, name, title }) => [name, title?.trim() || annotations?.title?.trim() || name])),
    }
    destructiveTools.set(key, read)
  }
  return read.titles.get(tool)
}

export const appResources = defineCapability({
  name: 'app.resources',
  summary: 'The documents that an MCP app offers.',
  input: z.object({ app: SlugSchema }),
  output: z.object({
    resources: z.array(
      z.object({ uri: z.string(), name: z.string(), description: z.string().optional(), mimeType: z.string().optional() }),
    ),
    templates: z.array(z.object({ uriTemplate: z.string(), name: z.string(), description: z.string().optional() })),
    truncated: z.boolean(),
  }),
  async run({ app: slug }, context) {
    const { redact, value } = await onServer(slug, context, listMcpResources)
    // Works through the whole structure, so addresses and templates are covered along with the
    // descriptions.
    return redactValue(value, redact)
  },
  text({ resources, templates, truncated }) {
    const line = (address: string, name: string, description = '') =>
      `${address}  ${name}${description ? `: ${firstSentence(description)}` : ''}`
    const lines = [
      ...resources.map(({ description, name, uri }) => line(uri, name, description)),
      ...templates.map(({ description, name, uriTemplate }) => line(uriTemplate, name, description)),
      ...(truncated ? ['The server has more documents than are listed here.'] : []),
    ]
    // A list that is empty but truncated still says that there are more documents.
    return lines.join('\n') || 'The server offers no documents.'
  },
  surfaces: { cli: { words: ['app', 'resources'], positional: ['app'] }, script: { positional: ['app'] } },
})

export const appRead = defineCapability({
  name: 'app.read',
  summary: 'Reads one document of an MCP app. One that is no text is saved as a file.',
  input: z.object({ app: SlugSchema, uri: z.string() }),
  output: z.string(),
  async run({ app: slug, uri }, context) {
    const { redact, value } = await onServer(slug, context, (client) => readMcpResource(client, uri))
    const { files } = context
    const parts: string[] = []
    for (const { bytes, mimeType, text } of value) {
      // Text becomes a file only if the caller wants one and the document has a single part. Of
      // several parts, those with text stay in the answer, and those without are handled as files.
      const isFile = text === undefined || (files?.isWanted && value.length === 1)
      if (!isFile) parts.push(redact(text))
      else if (!files) parts.push(`[${mimeType ?? 'binary'}, ${bytes.length} bytes]`)
      else {
        // Text is turned into bytes here, so both kinds are cleaned and saved in the same way.
        const whole = await cleanedFile(text === undefined ? bytes : Buffer.from(text), redact)
        // The file is named after the address, which may contain the key, so the returned line is
        // redacted as well.
        parts.push(redact(await files.save({ bytes: whole, name: nameInAddress(uri), mimeType })))
      }
    }
    return parts.join('\n\n')
  },
  text: (text) => text,
  surfaces: { cli: { words: ['app', 'read'], positional: ['app', 'uri'] }, script: { positional: ['app', 'uri'] } },
})
