import { endOfText, startOfText } from '@tesselwick/shared/cut-text.ts'
import { z } from 'zod'
import { present } from '@tesselwick/shared/present.ts'
import { HandOffSchema } from '../agent-tools/tools/bash.ts'
import { NO_IMAGE_MODEL } from '../agent-tools/tools/no-image-model.ts'
import { connectAppResults } from '../agent-tools/tools/connect-app.ts'
import type { MessageId, SessionId } from '../ids/store-id.ts'
import type { PartMetadata, ReasoningPart, ToolPart } from '../session-message/part.ts'
import { isStillArriving } from '../session-message/predicates.ts'
import { stopOf, type StopReason } from '../session-message/stopped-call.ts'
import { commandShows, taskCallOf, type ShownPage, type TaskCall } from './command-shows.ts'
import { exitedBadly } from './exited-badly.ts'
import { toolLook } from './tools.ts'
import { isUnderWay } from './under-way.ts'
import { nameOf, writtenFileShows } from './written-file.ts'

/** How much of a thought is sent with its step. The next two limit the text on a file's card. */
const THOUGHT_CHARS = 600
const FILE_WORDS_CHARS = 2000
const FILE_TAIL_CHARS = 1500
/** Up to this length, a page's source is sent as it arrives (see `announcedSource`). */
const SMOOTH_SOURCE_CHARS = 8000

export type StepStatus = 'writing' | 'queued' | 'running' | 'failed' | 'done'

export type ShownFile = {
  kind: 'file'
  path: string
  isNew?: boolean
  modifiedAt?: number
  words?: string
  /** The source of a page so far, until the call is done. */
  source?: string
  /** The number of lines so far, until the call is done. Only for code, data, drawings and tables. */
  lines?: number
}
export type ShownImage = { kind: 'image'; path?: string; blob?: string; mimeType?: string; modifiedAt?: number }
export type GeneratedImage = { kind: 'generated'; path?: string; modifiedAt?: number }
export type StepShows = ShownFile | ShownImage | GeneratedImage | ShownPage

/** A call or a thought in the form that readers of the conversation get. Fields without a value are left out. */
export type StepPart = {
  type: 'step'
  /** The type of the call's part, or `reasoning`. */
  tool: string
  /** The metadata of the stored part, so that both have the same id. */
  metadata: PartMetadata
  status: StepStatus
  /** Who or what stopped the call. Missing if it failed for another reason. */
  stoppedBy?: StopReason
  explanation?: string
  /** The activity to which the agent assigned the call. */
  activity?: string
  /** Why the person's settings or answer didn't allow the call. `inSettings`: this can be changed on the Settings page. */
  blocked?: { why: string; inSettings?: true }
  couldnt?: string
  /** The name of the file that the finished call was to change. */
  changes?: string
  /** The command only looked at something. */
  onlyReads?: true
  /** The command ran, but didn't do what it was for. It may still have made something. */
  exitedBadly?: true
  /** The call listed a folder instead of reading a file. */
  listsFolder?: true
  /** There was no model to make an image. Signing in to a free account provides one. */
  needsSignIn?: true
  /** The id of the background process that the call left running. */
  processId?: string
  /** The call asked the person something on a card. */
  putsUpCard?: true
  sentTasks?: { messageId: MessageId; sessionId: SessionId }[]
  startedTasks?: SessionId[]
  startsTask?: TaskCall
  shows?: StepShows
  sites?: string[]
}

const text = z.string().optional()
const number = z.number().optional()

/** The fields of calls' inputs that steps need. */
const StepInputSchema = z.object({
  activity: text,
  explanation: text,
  filePath: text,
  content: text,
  command: text,
  url: text,
  kind: text,
  target: text,
})
type StepInput = z.infer<typeof StepInputSchema>

/** The fields of calls' outputs that steps need. */
const StepOutputSchema = z.object({
  state: text,
  errorType: text,
  exitCode: number.catch(undefined),
  commands: z.array(z.string()).optional().catch(undefined),
  processId: text,
  handOffs: z.array(HandOffSchema).optional(),
  asks: z.array(z.unknown()).optional(),
  filePath: text,
  isNewFile: z.boolean().optional(),
  modifiedAt: number,
  blob: text,
  mimeType: text,
  images: z.array(z.object({ filePath: text, modifiedAt: number })).optional(),
  // Other tools also have `results`, but of a different form.
  results: z
    .object({ sources: z.array(z.object({ url: z.string() })) })
    .optional()
    .catch(undefined),
  url: text,
  why: text,
  inSettings: z.boolean().optional(),
})
type StepOutput = z.infer<typeof StepOutputSchema>

/** Converts a call to a step. `siblings` are the parts of its message. */
export function toolStep(call: ToolPart, siblings: readonly { type: string }[]): StepPart {
  const input = StepInputSchema.safeParse(call.input).data ?? {}
  const output = outputOf(call)
  const status = stepStatus(call, siblings, output)
  const handOffs = output.handOffs ?? []
  const startedTasks = handOffs.flatMap((handOff) => (handOff.kind === 'created' ? [handOff.sessionId] : []))
  const sentTasks = handOffs.flatMap((handOff) =>
    handOff.kind === 'sent' && handOff.messageId ? [{ messageId: handOff.messageId, sessionId: handOff.sessionId }] : [],
  )
  const sites = stepSites(call.type, input, output, status)
  const stoppedBy = stopOf(call)
  // Its words say what it does, as if it had been done.
  const named = (words = '') => (words.trim() && stoppedBy === 'question' ? `Not done: ${words.trim()}` : words.trim() || undefined)
  return present({
    type: 'step' as const,
    tool: call.type,
    metadata: call.metadata,
    status,
    stoppedBy,
    explanation: named(input.explanation),
    activity: isStillArriving(call, 'activity') ? undefined : named(input.activity),
    blocked: blockedOf(call.type, output),
    couldnt: couldntOf(call),
    changes: toolLook(call.type).work === 'edit_file' && isOver(status) && input.filePath ? nameOf(input.filePath) : undefined,
    onlyReads: (call.type === 'tool-bash' && isOver(status) && onlyReads(input, output)) || undefined,
    exitedBadly: (call.type === 'tool-bash' && exitedBadly(output)) || undefined,
    listsFolder: (call.type === 'tool-read_file' && output.state === 'folder') || undefined,
    needsSignIn: output.errorType === NO_IMAGE_MODEL || undefined,
    processId: output.processId || undefined,
    putsUpCard: putsUpCard(call.type, output) || undefined,
    sentTasks: sentTasks.length ? sentTasks : undefined,
    startedTasks: startedTasks.length ? startedTasks : undefined,
    startsTask: call.type === 'tool-bash' && input.command ? taskCallOf(input.command) : undefined,
    shows: stepShows(call.type, input, output, status),
    sites: sites.length ? sites : undefined,
  })
}

/** Converts a thought to a step. Undefined if it has no text. */
export function thoughtStep({ metadata, state, text: words }: ReasoningPart): StepPart | undefined {
  if (!/\S/.test(words)) return undefined
  return {
    type: 'step',
    tool: 'reasoning',
    metadata,
    status: state === 'streaming' ? 'running' : 'done',
    explanation: startOfText(words, THOUGHT_CHARS),
  }
}

function stepStatus(call: ToolPart, siblings: readonly { type: string }[], output: StepOutput): StepStatus {
  if (call.state === 'input-streaming') return 'writing'
  if (call.state === 'input-available') return call.metadata.startedAt || isNextInLine(call, siblings) ? 'running' : 'queued'
  if (call.state === 'output-error') return 'failed'
  if (call.preliminary) return 'running'
  return didNotWork(call, output) ? 'failed' : 'done'
}

/** The first unfinished call of a message runs next, so it is never shown as waiting. */
const isNextInLine = (call: ToolPart, siblings: readonly { type: string }[]) => siblings.find(isUnderWay) === call

function didNotWork(call: ToolPart, { state }: StepOutput): boolean {
  if (state === 'failure' || state === 'not-found') return true
  if (call.type === 'tool-ask_permission') return state === 'refused'
  if (call.type !== 'tool-connect_app') return false
  const results = connectAppResults(call.output)
  return results.length > 0 && results.every((result) => result.state === 'failure')
}

/** Commands that change nothing, unless their output goes into a file. */
const READERS: ReadonlySet<string> = new Set(
  '[ [[ basename cat cd cmp cut date df diff dirname du echo egrep fgrep file grep head jq ls nl printf pgrep ps pwd realpath rg sort stat tail test tr tree type uniq wc which'.split(
    ' ',
  ),
)
const HARMLESS_REDIRECTS = /\d?>&\d|[\d&]?>>?\s*\/dev\/null/g

const onlyReads = ({ command = '' }: StepInput, { commands = [] }: StepOutput): boolean =>
  commands.length > 0 && commands.every((name) => READERS.has(name)) && !command.replace(HARMLESS_REDIRECTS, '').includes('>')

const isOver = (status: StepStatus) => status === 'done' || status === 'failed'

/** What a step can show, depending on how far the call has got. */
function stepShows(tool: string, input: StepInput, output: StepOutput, status: StepStatus): StepShows | undefined {
  const kind = toolLook(tool).shows
  if (kind === 'file') return fileShown(input, output, status)
  if (kind === 'page') return input.command ? commandShows(input.command) : undefined
  if (kind === 'generated') {
    const image = output.images?.[0]
    return present({ kind, path: image?.filePath, modifiedAt: image?.modifiedAt })
  }
  if (kind !== 'image' || output.state !== 'image') return undefined
  return present({ kind, blob: output.blob, mimeType: output.mimeType, modifiedAt: output.modifiedAt, path: output.filePath })
}

function fileShown(input: StepInput, output: StepOutput, status: StepStatus): ShownFile | undefined {
  // If the path begins with a variable, only the tool's output has the real path.
  const path = input.filePath?.startsWith('$') ? (output.filePath ?? input.filePath) : (input.filePath ?? output.filePath)
  if (!path) return undefined
  const shown = writtenFileShows(path)
  const isPage = shown === 'page'
  const content = isPage && status === 'writing' ? announcedSource(input.content) : input.content
  const showsLines = status !== 'done' && content !== undefined && !isPage && shown !== 'words'
  return present({
    kind: 'file' as const,
    path,
    isNew: output.isNewFile,
    modifiedAt: output.modifiedAt,
    words: wordsOnACard(content, status),
    source: isPage && status !== 'done' ? content : undefined,
    lines: showsLines ? linesOf(content) : undefined,
  })
}

/**
 * How much of a page's source to send while it is being written. Each update contains the whole source, so a long page is only sent each
 * time it has grown by a sixteenth. The total amount then grows with the page's length instead of its square. The complete source follows
 * once the call is written.
 */
function announcedSource(content: string | undefined): string | undefined {
  if (!content || content.length <= SMOOTH_SOURCE_CHARS) return content
  let length = SMOOTH_SOURCE_CHARS
  for (let next = length; next <= content.length; next = Math.ceil((next * 17) / 16)) length = next
  return startOfText(content, length)
}

function linesOf(content: string): number {
  let lines = content === '' || content.endsWith('\n') ? 0 : 1
  for (let at = content.indexOf('\n'); at >= 0; at = content.indexOf('\n', at + 1)) lines++
  return lines
}

/** The text on a file's card. While the file is being written, the last lines so far; afterwards, the beginning. */
function wordsOnACard(content: string | undefined, status: StepStatus): string | undefined {
  if (content === undefined) return undefined
  if (status !== 'writing') return startOfText(content, FILE_WORDS_CHARS)
  if (content.length <= FILE_WORDS_CHARS) return content
  const tail = endOfText(content, FILE_TAIL_CHARS)
  return tail.slice(tail.indexOf('\n') + 1)
}

/** The websites that a call found or read, without duplicates. */
function stepSites(tool: string, input: StepInput, output: StepOutput, status: StepStatus): string[] {
  if (status === 'failed') return []
  const addresses =
    tool === 'tool-web_search'
      ? (output.results?.sources ?? []).map(({ url }) => url)
      : tool === 'tool-web_fetch'
        ? [input.url ?? output.url ?? '']
        : []
  return [...new Set(addresses.flatMap((address) => siteOf(address) ?? []))]
}

/** The website of an address, without "www.". Undefined if it isn't a web address. */
function siteOf(address: string): string | undefined {
  const url = URL.parse(address)
  if (!url || !['http:', 'https:'].includes(url.protocol)) return undefined
  return url.hostname.replace(/^www\./, '') || undefined
}

/** A sentence about what a finished call wasn't able to do, or nothing. */
function couldntOf(call: ToolPart): string | undefined {
  if (call.state !== 'output-available') return undefined
  const output = outputOf(call)
  if (call.type === 'tool-read_file') {
    const name = nameOf(output.filePath ?? 'the file')
    if (output.state === 'does-not-exist') return `Couldn’t find ${name}`
    if (output.state === 'not-shown') return `Couldn’t read ${name}`
  }
  if (!blockedOf(call.type, output)) return undefined
  const { kind, target = '' } = StepInputSchema.safeParse(call.input).data ?? {}
  return kind === 'app' ? `Couldn’t use ${target}` : `Couldn’t open ${nameOf(target)}`
}

function blockedOf(tool: string, { inSettings, state, why }: StepOutput): StepPart['blocked'] {
  if (tool !== 'tool-ask_permission' || state !== 'refused' || !why) return undefined
  return inSettings ? { why, inSettings } : { why }
}

const putsUpCard = (tool: string, { asks, state }: StepOutput) =>
  (tool === 'tool-ask_permission' && state === 'asked') || (tool === 'tool-bash' && Boolean(asks?.length))

const outputOf = (call: ToolPart): StepOutput =>
  call.state === 'output-available' ? (StepOutputSchema.safeParse(call.output).data ?? {}) : {}
