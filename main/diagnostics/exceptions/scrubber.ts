import { withoutChatWords } from '@tesselwick/shared/chat-words.ts'
import { isSecretField, SECRET_MARKER } from '@tesselwick/shared/secrets.ts'
import { valueMark } from '../../../src/shared/problem-reports/size-marks.ts'
import { withoutSecrets } from './secrets-in.ts'

export type Scrubber = {
  /** The home folder read as "~". */
  path(text: string): string
  /** Home folder, secrets, the queries of web addresses and what a model was told or said taken out. */
  text(text: string): string
  /**
   * `text` for every text and key inside a value; what stands under the name of a secret goes whole. For an error's own properties, with
   * its name.
   */
  deep(value: unknown, errorName?: string): unknown
}

export function eventScrubber(home: string | undefined): Scrubber {
  const spellings = homePattern(home)
  const path = (text: string) => (spellings ? text.replace(spellings, '~') : text)
  // The queries before the secrets: a mark within an address would look like its end.
  const text = (value: string) => withoutSecrets(redactUrlQueries(path(withoutChatWords(value))))
  const deep = (value: unknown, isSecret = false, errorName?: string): unknown => {
    if (typeof value === 'string') return isSecret && value ? SECRET_MARKER : text(value)
    if (Array.isArray(value)) return value.map((item) => deep(item, isSecret))
    if (typeof value !== 'object' || value === null) return value
    return Object.fromEntries(
      Object.entries(value).map(([key, item]) => [
        text(key),
        holdsChatWords(key, item, errorName) ? valueMark(item) : deep(item, isSecret || isSecretField(value, key)),
      ]),
    )
  }
  return { path, text, deep: (value, errorName) => deep(value, false, errorName) }
}

const CHAT_FIELDS = new Set(['messages', 'prompt', 'requestBodyValues', 'responseBody', 'toolInput'])
const CHAT_FIELDS_OF_MODEL_ERRORS = new Set(['chunk', 'content', 'data', 'response', 'responses', 'text', 'value', 'values'])

/** Whether a field repeats what a model was told or said, as errors of requests to models do: no log or report is to hold a chat. */
export const holdsChatWords = (field: string, value: unknown, errorName = ''): boolean =>
  (typeof value === 'string' || (typeof value === 'object' && value !== null)) &&
  (CHAT_FIELDS.has(field) || (errorName.startsWith('AI_') && CHAT_FIELDS_OF_MODEL_ERRORS.has(field)))

/** Every way in which texts spell the home folder: with either slash, doubled in JSON, escaped in an address. */
export function homeSpellings(home: string | undefined): string[] {
  const folder = home?.replace(/[/\\]+$/, '')
  // A home such as "/" or "C:\" would take the slashes out of every text.
  if (!folder || /^[A-Za-z]:$/.test(folder)) return []
  const forward = folder.replaceAll('\\', '/')
  const spellings = [
    folder,
    forward,
    folder.replaceAll('\\', '\\\\'),
    encodeURI(forward),
    forward.split('/').map(encodeURIComponent).join('/'),
  ]
  return Array.from(new Set(spellings)).sort((one, other) => other.length - one.length)
}

function homePattern(home: string | undefined) {
  const spellings = homeSpellings(home)
  if (!spellings.length) return undefined
  // `/rootfs` is not below `/root`. A deeper home is found inside longer paths too (a mounted copy).
  const before = spellings[0].split(/[/\\]/).length <= 2 ? String.raw`(?<![\p{L}\p{N}_.-])` : ''
  const after = String.raw`(?![\p{L}\p{N}_-]|\.[\p{L}\p{N}])`
  const isWindows = /^[A-Za-z]:/.test(spellings[0])
  return new RegExp(`${before}(?:${spellings.map((spelling) => RegExp.escape(spelling)).join('|')})${after}`, isWindows ? 'giu' : 'gu')
}

/** Web addresses without query and fragment. A line and column behind them, as in a stack, stay. */
export function redactUrlQueries(text: string): string {
  if (!text.includes('://')) return text
  // Each address is read to its end, with or without a query, so that no part of it is read again.
  return text
    .replace(/\b[a-z][a-z\d+.-]{1,20}:\/\/[^\s"'<>()]*/gi, (address) => {
      const query = address.search(/[?#]/)
      return query < 0 ? address : address.slice(0, query) + (/(?::\d+){1,2}$/.exec(address.slice(query))?.[0] ?? '')
    })
    .replace(LOCAL_SECRET, '$1…')
}

/** This computer's own servers tell the app from other callers by a long random part of the path. */
export const LOCAL_SECRET = /(\b[a-z]{2,5}:\/\/(?:[\w.-]{0,100}localhost|127\.0\.0\.1|\[::1\])(?::\d+)?\/)[\w-]{16,}/gi
