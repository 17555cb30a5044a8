/*
 * Reduces one part of a chat message to what a report shows: the words of the chat stay, while
 * tool calls, results and notes shrink to chosen fields, sizes or bare hosts. The type of the part
 * decides the path. Tool calls go through toolPart, which treats bash and web_search separately
 * and looks up a rule for other tools; notes go through notePart. On the way, the shared sources
 * object gathers hosts, app slugs and a count of file tool calls. Unknown tools and notes end up
 * as sizes, so a new kind reveals no content until it is listed here.
 */
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import type { ToolName } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { valueMark } from '../../../../src/shared/problem-reports/size-marks.ts'
import { type Fields } from '../redaction/structural.ts'
import { appsCalled } from './apps-called.ts'
import { outlineCommand } from './outline-command.ts'
import { hostOnly, keepingOnly, keepingSome, withoutPlaces, withPagesAsHosts, type Sources } from './sources.ts'

export function outlinePart(part: Fields, sources: Sources): Fields {
  const { type } = part
  if (type === 'reasoning') return keepingOnly(part, 'type', 'metadata', 'state') as Fields
  const { providerMetadata, ...rest } = part
  // Without providerMetadata, the very object that came in is passed on, not the copy in rest.
  // outlineRecord compares parts by identity, and an unchanged one lets the log line stay exactly
  // as it was written instead of being serialized again.
  const own = providerMetadata === undefined ? part : rest
  if (type === 'text' || type === 'step-start') return own
  if (type === 'source-url')
    return { ...own, ...(own.title !== undefined && { title: valueMark(own.title) }), url: hostOnly(own.url, sources) }
  if (typeof type === 'string' && type.startsWith('tool-')) return toolPart(own, sources)
  if (typeof type === 'string' && type.startsWith('data-')) return notePart(own, sources)
  // keepingSome leaves sizes in place of the fields not named, whereas keepingOnly drops them. So
  // a part of an unknown type still shows which fields it had.
  return keepingSome(own, 'type', 'metadata')
}

/** What the model itself writes about each of its calls. */
const SAID = ['activity', 'explanation', 'counts']
/**
 * Searches keep these fields and drop the rest; for other tools the rest appears as sizes. When
 * errorText is a string, toolPart replaces it afterwards with a shortened one.
 */
const ENVELOPE = ['type', 'metadata', 'toolCallId', 'state', 'preliminary', 'providerExecuted', 'errorText']
const ERROR_TEXT_MAX = 2000

type ToolRule = {
  /**
   * Adds one to sources.files per call, so reading the same file twice counts as two.
   */
  isFileTool?: true
  isAppTool?: true
  /**
   * Names of input fields sent with their values, in addition to those in SAID. Fields not named
   * vanish without a size: a read_file call keeps limit but shows no trace of filePath.
   */
  input: readonly string[]
  /** Fields that contain web addresses, of which only the host is sent. */
  hosts?: readonly string[]
  output: readonly string[]
}

/** What is sent of each tool's calls, besides what the model wrote about them. Without a rule, only the sizes are sent. */
const RULES: Readonly<Partial<Record<ToolName, ToolRule>>> = {
  read_file: {
    isFileTool: true,
    input: ['offset', 'limit', 'region'],
    output: ['state', 'mimeType', 'firstLine', 'totalLines', 'stoppedAt', 'linesCut', 'totalEntries', 'width', 'height'],
  },
  write_file: { isFileTool: true, input: [], output: ['isNewFile'] },
  edit_file: { isFileTool: true, input: ['replaceAll'], output: [] },
  web_fetch: {
    input: ['format', 'maxCharacters', 'maxAgeSeconds', 'timeout'],
    hosts: ['url'],
    output: ['state', 'contentType', 'format', 'truncated', 'cachedAgeMs', 'errorMessage'],
  },
  connect_app: { isAppTool: true, input: ['slug', 'slugs', 'reason'], output: [] },
  choose: { input: ['questions'], output: ['asked', 'answer', 'inReply'] },
  ask_permission: { input: ['kind', 'reason'], output: ['state', 'inSettings'] },
  load_skill: { input: ['name'], output: ['state', 'origin', 'truncated', 'contentTruncated'] },
  offer_feedback: { input: ['title', 'writeup'], output: ['offered', 'outcome', 'reason'] },
  generate_image: { input: ['prompt'], output: ['state', 'errorType', 'errorMessage', 'modelId', 'quality'] },
}

function toolPart(given: Fields, sources: Sources): Fields {
  const { callProviderMetadata: _, ...part } = given
  // The cast promises more than is known: a log can name tools that the type doesn't have, which
  // is why byRule also accepts a missing rule.
  const name = String(part.type).slice('tool-'.length) as ToolName
  const outlined =
    name === 'bash'
      ? toolBash(part, sources)
      : name === 'web_search'
        ? searchPart(part)
        : byRule(part, Object.hasOwn(RULES, name) ? RULES[name] : undefined, sources)
  // Comes last so that the shortened text wins over the full one that the envelope carried along.
  return { ...outlined, ...(typeof part.errorText === 'string' && { errorText: beginningOf(part.errorText, ERROR_TEXT_MAX) }) }
}

/** Cuts a text, but not within a name or key, since the remaining half wouldn't be recognized. */
function beginningOf(text: string, length: number): string {
  if (text.length <= length) return text
  // The greedy match runs to the last separator within the cut, and a space is not one. A cut
  // ending in "failed, key ab" becomes "failed,…", losing the piece that may be incomplete.
  // Without any separator, the whole text is replaced by its length.
  const end = /^[\s\S]*[\n,;"}\])]/.exec(startOfText(text, length))?.[0]
  return end ? `${end}…` : valueMark(text)
}

/**
 * Starts with sizes for input and output, then lets the rule's fields replace them where the value
 * is a record. An input that is a plain string therefore stays a size even for a tool with a rule.
 */
function byRule(part: Fields, rule: ToolRule | undefined, sources: Sources): Fields {
  const { input, output, ...rest } = part
  const sizes = { ...(input !== undefined && { input: valueMark(input) }), ...(output !== undefined && { output: valueMark(output) }) }
  const envelope = keepingSome(rest, ...ENVELOPE)
  if (!rule) return { ...envelope, ...sizes }
  const fields = isRecord(input) ? input : {}
  if (rule.isFileTool) sources.files++
  if (rule.isAppTool && typeof fields.slug === 'string') sources.apps.add(fields.slug)
  // Addresses are handled apart from the rule's input names, because a field listed there would be
  // sent whole.
  const hosts = (rule.hosts ?? []).filter((name) => fields[name] !== undefined).map((name) => [name, hostOnly(fields[name], sources)])
  return {
    ...envelope,
    ...sizes,
    ...(isRecord(input) && { input: { ...(keepingOnly(input, ...SAID, ...rule.input) as Fields), ...Object.fromEntries(hosts) } }),
    ...(isRecord(output) && { output: keepingOnly(output, ...rule.output) }),
  }
}

/**
 * Takes no sources, so the hosts of search results appear in the report but are not added to the
 * hosts that the chat used.
 */
function searchPart(part: Fields): Fields {
  const { input, output } = part
  return {
    ...(keepingOnly(part, ...ENVELOPE) as Fields),
    ...(input !== undefined && { input: keepingOnly(input, ...SAID, 'query') }),
    ...(output !== undefined && { output: searchResults(output) }),
  }
}

function searchResults(output: unknown): unknown {
  const results = isRecord(output) ? output.results : undefined
  // The list is either results itself or sources within it. Both come out as a plain list under
  // results, so { results: { sources: [a, b] } } becomes { results: [a, b] } with the addresses
  // shortened.
  const sources = isRecord(results) ? results.sources : results
  if (!Array.isArray(sources)) return valueMark(output)
  return { results: sources.map((each: unknown) => (isRecord(each) ? { url: hostOnly(each.url) } : valueMark(each))) }
}

const RUN = ['name', 'source', 'sandbox', 'reason', 'count', 'failed', 'exitCode', 'stderr']
const KEPT_OUTPUT = [
  'exitCode',
  'durationMs',
  'movedForMessageFrom',
  'omittedBytes',
  'logOmittedBytes',
  'commands',
  'processId',
  'pids',
  'handOffs',
  'stderr',
  'truncated',
]

/** A command's output is always replaced by its length. The end of its standard error and its runs show how it failed. */
function toolBash(part: Fields, sources: Sources): Fields {
  const { input, output, ...rest } = part
  const command = isRecord(input) && typeof input.command === 'string' ? input.command : ''
  // Reads the command as it was typed, since outlineCommand may reduce all of it to a length, in
  // which no app could be found.
  if (command) appsCalled(command, sources)
  return {
    ...keepingSome(rest, ...ENVELOPE),
    ...(input !== undefined && {
      input: isRecord(input)
        ? { ...keepingSome(input, ...SAID, 'yieldMs'), ...(command && { command: outlineCommand(command) }) }
        : valueMark(input),
    }),
    ...(output !== undefined && { output: isRecord(output) ? bashOutput(output, sources) : valueMark(output) }),
  }
}

/**
 * The later spreads replace the sizes that keepingSome wrote for ran, browserSkill and pageAfter.
 * The output text has no such replacement and is not in KEPT_OUTPUT, so it stays a length.
 */
function bashOutput(given: Fields, sources: Sources): Fields {
  const { command: _, ...output } = given
  const { browserSkill, pageAfter, ran } = output
  return {
    ...keepingSome(output, ...KEPT_OUTPUT),
    ...(Array.isArray(ran) && { ran: ran.map((run: unknown) => keepingOnly(run, ...RUN)) }),
    ...(browserSkill !== undefined && { browserSkill: { loaded: true } }),
    ...(pageAfter !== undefined && {
      pageAfter: isRecord(pageAfter) ? { url: hostOnly(pageAfter.url, sources) } : hostOnly(pageAfter, sources),
    }),
  }
}

/** Notes about how a turn went, or about what the person or the agent said. */
const KEPT_NOTES = new Set(
  [
    'actions',
    'dateChange',
    'fromChat',
    'maxSteps',
    'messageGap',
    'modelChange',
    'outputLimit',
    'pageTakeover',
    'permissionAnswer',
    'questionAnswer',
    'ratingCard',
    'requestFailure',
    'signedIn',
    'toolResultsCleared',
    'unknown',
    'workSummary',
  ].map((name) => `data-${name}`),
)

function notePart(part: Fields, sources: Sources): Fields {
  const { data, type } = part
  // These notes keep their structure, but addresses and places within them are still shortened: a
  // page's title becomes its length and its url the host.
  if (typeof type === 'string' && KEPT_NOTES.has(type)) return withoutPlaces(withPagesAsHosts(part, sources)) as Fields
  return { ...part, data: isRecord(data) ? noteData(String(type), data, sources) : valueMark(data) }
}

/**
 * Builds the data anew from the fields named per type, so a field that isn't mentioned here, such
 * as the titles of tabs, disappears.
 */
function noteData(type: string, data: Fields, sources: Sources): unknown {
  // Both helpers give an empty object when the field isn't a list, so spreading the result adds
  // nothing.
  const tabs = (change: (tab: Fields) => unknown) =>
    Array.isArray(data.tabs) ? { tabs: data.tabs.map((tab: unknown) => (isRecord(tab) ? change(tab) : valueMark(tab))) } : {}
  const items = (name: string, ...kept: readonly string[]) =>
    Array.isArray(data[name]) ? { [name]: data[name].map((item: unknown) => keepingOnly(item, ...kept)) } : {}
  switch (type) {
    case 'data-memory':
      return { ...count(data, 'forgotten'), ...count(data, 'memories') }
    case 'data-chatContext':
      return count(data, 'chats')
    case 'data-viewContext':
      return {
        ...(data.screen !== undefined && { screen: data.screen }),
        ...tabs((tab) => hostOnly(tab.url ?? tab.at, sources)),
        ...(data.url !== undefined && { url: hostOnly(data.url, sources) }),
        ...(isRecord(data.page) && { page: { ...(keepingOnly(data.page, 'tab') as Fields), url: hostOnly(data.page.url, sources) } }),
      }
    case 'data-browserStatus':
      return {
        ...(data.status !== undefined && { status: data.status }),
        ...tabs((tab) => ({ ...(keepingOnly(tab, 'id', 'openedBy', 'onScreen', 'heldBy') as Fields), url: hostOnly(tab.url, sources) })),
      }
    case 'data-asks':
      return items('asks', 'instruction', 'target')
    case 'data-attachments':
      return items('files', 'mimeType', 'size')
    case 'data-requestNote':
      return keepingOnly(data, 'kind', 'status')
    default:
      return valueMark(data)
  }
}

/**
 * An empty list gives 0, while a missing one gives no field, so a report can tell the two apart.
 */
const count = (data: Fields, name: string) => (Array.isArray(data[name]) ? { [name]: data[name].length } : {})
