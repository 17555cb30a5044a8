import { longDuration } from '@tesselwick/shared/duration-words.ts'
import { code, fenced, words } from '../chat-markdown/markdown-text.ts'

// Keeps the transcript's text apart from the document's own marks, in code that it can't end. Names within a line are escaped with `words`.

/** Returned as one string, because a text may have more lines than a function can take as arguments. */
export const fenceText = (text: string, language = ''): string[] => [fenced(language, text)]
const codeSpan = code
export const fenceJson = (value: unknown): string[] => fenceText(JSON.stringify(value, null, 2) ?? 'null', 'json')
/** Uses plain fences, which is how readers of these documents know results. */
const plainJson = (value: unknown): string[] => ['```json', JSON.stringify(value, null, 2) ?? 'null', '```']

export const formatDuration = (ms: number): string => longDuration(ms)
export const formatTimestamp = (at: Date | undefined): string => (at ? ` @ ${at.toISOString()}` : '')

/** When a call was made, started to run and ended. */
export type CallTimes = { made: Date; ran?: Date; ended?: Date; messageId?: string }

/** If a call waited longer than this for the person, the time that it ran itself is shown too. */
const WAITED_MS = 1000

export function formatTimestampRange(times: CallTimes | undefined): string {
  if (!times) return ''
  const { ended, made, ran } = times
  const waited = ended && ran && ran.getTime() - made.getTime() >= WAITED_MS
  const took = ended ? ` +${formatDuration(ended.getTime() - made.getTime())}` : ''
  return `${formatTimestamp(made)}${took}${waited ? ` (ran for the last ${formatDuration(ended.getTime() - ran.getTime())})` : ''}`
}

/** Fields whose values are shown as code. */
const LANGUAGE_BY_EXTENSION: Readonly<Record<string, string>> = {
  bash: 'bash',
  c: 'c',
  cpp: 'cpp',
  cs: 'csharp',
  css: 'css',
  go: 'go',
  html: 'html',
  java: 'java',
  js: 'javascript',
  json: 'json',
  jsx: 'jsx',
  kt: 'kotlin',
  md: 'markdown',
  mjs: 'javascript',
  php: 'php',
  py: 'python',
  rb: 'ruby',
  rs: 'rust',
  sh: 'bash',
  sql: 'sql',
  swift: 'swift',
  toml: 'toml',
  ts: 'typescript',
  tsx: 'tsx',
  xml: 'xml',
  yaml: 'yaml',
  yml: 'yaml',
}
const FILE_TEXTS = new Set(['content', 'newString', 'oldString'])

function argumentLanguage(key: string, input: Record<string, unknown>): string {
  if (key === 'command') return 'bash'
  if (!FILE_TEXTS.has(key) || typeof input.filePath !== 'string') return 'text'
  const ending = /\.([a-z\d]+)$/i.exec(input.filePath)?.[1].toLowerCase() ?? ''
  return Object.hasOwn(LANGUAGE_BY_EXTENSION, ending) ? LANGUAGE_BY_EXTENSION[ending] : 'text'
}

const INLINE_ARGUMENT_MAX_LENGTH = 120

export function renderToolInput(input: unknown): string[] {
  if (input === undefined) return ['*(arguments still arriving)*']
  if (typeof input !== 'object' || input === null || Array.isArray(input)) {
    return fenceText(typeof input === 'string' ? input : JSON.stringify(input, null, 2), 'json')
  }
  const given = input as Record<string, unknown>
  const lines: string[] = []
  const blocks: string[][] = []
  for (const [key, value] of Object.entries(given)) {
    if (value === undefined) continue
    const text = typeof value === 'string' ? value : JSON.stringify(value)
    if (text.length <= INLINE_ARGUMENT_MAX_LENGTH && !/[\r\n]/.test(text)) {
      lines.push(`- **${words(key)}:** ${text ? codeSpan(text) : '*(empty)*'}`)
    } else {
      const block = typeof value === 'string' ? fenceText(value, argumentLanguage(key, given)) : fenceJson(value)
      blocks.push([`**${words(key)}**`, '', ...block])
    }
  }
  const groups = [...(lines.length ? [lines] : []), ...blocks]
  return groups.length ? groups.flatMap((group, index) => (index ? ['', ...group] : group)) : ['*(no arguments)*']
}

/** A call's result, in the form in which the model client passes it to a model. */
export type ModelOutput = { type: string; value?: unknown; reason?: string }
type ContentItem = { type: string; text?: string; mediaType?: string }

export function renderToolOutput({ reason, type, value }: ModelOutput): string[] {
  switch (type) {
    case 'text':
      return fenceText(String(value))
    case 'json':
      return plainJson(value)
    case 'error-text':
      return ['**Error:**', ...fenceText(String(value), 'text')]
    case 'error-json':
      return ['**Error (JSON):**', ...plainJson(value)]
    case 'execution-denied':
      return reason ? ['*Execution denied:*', ...fenceText(reason, 'text')] : ['*Execution denied*']
    case 'content':
      return renderContent(value as ContentItem[])
    default:
      return []
  }
}

function renderContent(items: readonly ContentItem[]): string[] {
  const texts = items.flatMap(({ text, type }) => (type === 'text' && text !== undefined ? text : []))
  const media = items.filter(({ type }) => type !== 'text' && /^(?:file|image|media)/.test(type))
  const types = [...new Set(media.flatMap(({ mediaType }) => mediaType ?? []))].join(', ')
  const omitted = `*[${media.length} media attachment${media.length === 1 ? '' : 's'} omitted from transcript: ${words(types)}]*`
  return [...(texts.length ? fenceText(texts.join('\n')) : []), ...(media.length ? [omitted] : [])]
}
