import { partEndedAt } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { toolLook } from '@tesselwick/workspace/lib/transcript/tools.ts'
import { fileOf, callInputOf, callOutputOf, toolOf, type CallInput } from './call-fields.ts'
import { clip, clipLine, code, fenced, link, pageHref, words } from './markdown-text.ts'
import { spokenDuration } from './moments.ts'
import { fileLink, filePicture, homeless, placeName } from './places.ts'

/** The most text that is shown of anything that a call names. */
const DETAIL_MAX_LENGTH = 400
/** The most pages that are listed for a search. */
const SEARCH_SOURCES = 5
const OUTPUT_LINES = 3
const MIN_SPOKEN_MS = 1000

/** Describes one call: its purpose, how it ended and what it touched. A task's call begins with the task's handle. */
export function workFoldStep(call: ToolPart, rootDir: string, handle = ''): string {
  const tool = toolOf(call)
  const input = callInputOf(call)
  const label = clipLine(input.explanation?.trim() || toolLook(tool).label, DETAIL_MAX_LENGTH)
  const title = `**${words(handle ? `${handle} ${label}` : label)}**`
  const failure = call.state === 'output-error' && call.errorText ? shown(call.errorText) : ''
  const blocks = [...touched(call, tool, input, label, rootDir), failure]
  return [[title, ...ending(call)].join(' · '), ...blocks.filter(Boolean)].join('\n\n')
}

/** Escapes and shortens text from elsewhere, without the home folder's path. */
const shown = (text: string) => words(clipLine(homeless(text), DETAIL_MAX_LENGTH))

function ending(call: ToolPart): string[] {
  const facts = outcomeOf(call)
  const endedAt = partEndedAt(call)
  const took = endedAt ? endedAt.getTime() - call.metadata.createdAt.getTime() : 0
  return [...facts, ...(took >= MIN_SPOKEN_MS ? [spokenDuration(took)] : [])]
}

function outcomeOf(call: ToolPart): string[] {
  switch (call.state) {
    case 'input-available':
    case 'input-streaming':
      return [call.metadata.startedAt ? 'running' : 'queued']
    case 'output-error':
      return ['failed']
    case 'output-available': {
      const { exitCode = 0, processId, state } = callOutputOf(call)
      if (processId) return [`still running as ${words(processId)}`]
      if (exitCode !== 0) return [`exit ${exitCode}`]
      return state === 'failure' ? ['failed'] : []
    }
    default:
      // The state comes from another build and is unknown here.
      return []
  }
}

/** Returns one block for each file, page and command of a call. */
function touched(call: ToolPart, tool: string, input: CallInput, label: string, rootDir: string): string[] {
  const file = fileOf(call)
  switch (tool) {
    case 'bash':
      return [input.command ? fenced('sh', clip(homeless(input.command), DETAIL_MAX_LENGTH)) : '', failedOutput(call)]
    case 'edit_file': {
      const { newString, oldString } = input
      const isWhole = newString !== undefined && oldString !== undefined
      return [file ? fileLink(file, rootDir) : '', isWhole ? fenced('diff', diff(oldString, newString)) : '']
    }
    case 'generate_image': {
      const images = (callOutputOf(call).images ?? []).flatMap(({ filePath }) => filePath ?? [])
      return (images.length ? images : file ? [file] : []).map((path) => filePicture(path, rootDir))
    }
    case 'load_skill':
      return [input.name && !label.includes(input.name) ? code(input.name) : '']
    case 'read_file':
      return [file ? filePicture(file, rootDir) : '']
    case 'write_file':
      return [file ? fileLink(file, rootDir) : '']
    case 'web_fetch':
      return [input.url ? pageLink(input.url) : '']
    case 'web_search':
      return [input.query ? `“${words(clipLine(input.query, DETAIL_MAX_LENGTH))}”` : '', sourcesFound(call)]
    case 'ask_permission':
      return [
        input.target ? code(clipLine(placeName(input.target, rootDir), DETAIL_MAX_LENGTH)) : '',
        input.reason ? shown(input.reason) : '',
      ]
    default:
      return []
  }
}

/** Returns the last lines of a failed command's output, which usually say why it failed. */
function failedOutput(call: ToolPart): string {
  const { exitCode = 0, output } = callOutputOf(call)
  if (exitCode === 0 || !output) return ''
  const lines = output.split(/\r\n?|\n/).filter((line) => line.trim())
  const last = lines.slice(-OUTPUT_LINES).map((line) => clip(homeless(line), DETAIL_MAX_LENGTH))
  return last.length ? fenced('text', last.join('\n')) : ''
}

function pageLink(address: string, title?: string): string {
  const label = clipLine(title?.trim() || address, DETAIL_MAX_LENGTH)
  const href = pageHref(address)
  return href === undefined ? words(label) : link(label, href)
}

function sourcesFound(call: ToolPart): string {
  const sources = callOutputOf(call).results?.sources ?? []
  const pages = sources.flatMap(({ title, url }) => (url && URL.parse(url)?.host ? [`- ${pageLink(url, title)}`] : []))
  return pages.slice(0, SEARCH_SOURCES).join('\n')
}

/** The most lines that are shown of each part of an edit, and the most characters of each line. */
const EDIT_MAX_LINES = 12
const EDIT_MAX_LENGTH = 200

/** Shows an edit as lines: the common beginning, what was removed, what was added, and the common end. */
function diff(before: string, after: string): string {
  const old = linesOf(before)
  const now = linesOf(after)
  const shorter = Math.min(old.length, now.length)
  let start = 0
  while (start < shorter && old[start] === now[start]) start++
  let end = 0
  while (end < shorter - start && old.at(-1 - end) === now.at(-1 - end)) end++
  return [
    ...run(' ', old.slice(0, start)),
    ...run('-', old.slice(start, old.length - end)),
    ...run('+', now.slice(start, now.length - end)),
    ...run(' ', old.slice(old.length - end)),
  ].join('\n')
}

const linesOf = (text: string) => text.trim().split(/\r\n?|\n/)

function run(sign: string, lines: readonly string[]): string[] {
  const shown = lines.slice(0, EDIT_MAX_LINES).map((line) => `${sign} ${clip(homeless(line), EDIT_MAX_LENGTH)}`)
  return lines.length > EDIT_MAX_LINES ? [...shown, `${sign} …`] : shown
}
