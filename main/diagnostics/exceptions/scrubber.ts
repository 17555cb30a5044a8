import { withoutChatWords } from '@tesselwick/shared/chat-words.ts'
import { isSecretField, SECRET_MARKER } from '@tesselwick/shared/secrets.ts'
import { valueMark } from '../../../src/shared/problem-reports/size-marks.ts'
import { withoutSecrets } from './secrets-in.ts'

export type Scrubber = {
  /** Replaces the home folder by "~". */
  path(text: string): string
  /** Removes the home folder, secrets, queries of web addresses, and what a model was told or said. */
  text(text: string): string
  /**
   * Applies `text` to every string and key in a value. A value whose key names a secret is removed completely. For an error's own
   * properties, pass the error's name.
   */
  deep(value: unknown, errorName?: string): unknown
}

export function eventScrubber(home: string | undefined): Scrubber {
  const spellings = homePattern(home)
  const path = (text: string) => (spellings ? text.replace(spellings, '~') : text)
  // Remove queries before secrets: a marker inside an address would look like its end.
  const text = (value: string) => withoutSecrets(redactUrlQueries(path(withoutChatWords(value))))
  const deep = (value: unknown, isSecret = false, errorName?: string): unknown => {
    if (typeof value === 'string') return isSecret && value ? SECRET_MARKER : text(value)
    if (Array.isArray(value)) return value.map((item) => deep(item, isSecret))
    if (typeof value !== 'object' || value === null) return value
    return Object.fromEntries(
      Object.entries(value).map(([key, item]) => [
        text(key),
        containsChatText(key, item, errorName) ? valueMark(item) : deep(item, isSecret || isSecretField(value, key)),
      ]),
    )
  }
  return { path, text, deep: (value, errorName) => deep(value, false, errorName) }
}

const CHAT_FIELDS = new Set(['messages', 'prompt', 'requestBodyValues', 'responseBody', 'toolInput'])
const CHAT_FIELDS_OF_MODEL_ERRORS = new Set(['chunk', 'content', 'data', 'response', 'responses', 'text', 'value', 'values'])

/** Whether a field repeats what a model was told or said, as in errors of requests to models. Logs and reports must not contain chats. */
export const containsChatText = (field: string, value: unknown, errorName = ''): boolean =>
  (typeof value === 'string' || (typeof value === 'object' && value !== null)) &&
  (CHAT_FIELDS.has(field) || (errorName.startsWith('AI_') && CHAT_FIELDS_OF_MODEL_ERRORS.has(field)))

/** All spellings of the home folder: with either slash, doubled in JSON, escaped in an address. */
export function homeSpellings(home: string | undefined): string[] {
  const folder = home?.replace(/[/\\]+$/, '')
  // A home folder such as "/" or "C:\" would match the slashes in every text.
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
  // `/rootfs` isn't below `/root`. A home folder with more parts is also found within longer paths, such as a mounted copy.
  const before = spellings[0].split(/[/\\]/).length <= 2 ? String.raw`(?<![\p{L}\p{N}_.-])` : ''
  const after = String.raw`(?![\p{L}\p{N}_-]|\.[\p{L}\p{N}])`
  const isWindows = /^[A-Za-z]:/.test(spellings[0])
  return new RegExp(`${before}(?:${spellings.map((spelling) => RegExp.escape(spelling)).join('|')})${after}`, isWindows ? 'giu' : 'gu')
}

/** Removes query and fragment from web addresses. A line and column at the end, as in a stack, stay. */
export function redactUrlQueries(text: string): string {
  if (!text.includes('://')) return text
  // Matches each address to its end, with or without a query, so that no part of it is scanned twice.
  return text
    .replace(/\b[a-z][a-z\d+.-]{1,20}:\/\/[^\s"'<>()]*/gi, (address) => {
      const query = address.search(/[?#]/)
      return query < 0 ? address : address.slice(0, query) + (/(?::\d+){1,2}$/.exec(address.slice(query))?.[0] ?? '')
    })
    .replace(LOCAL_SECRET, '$1…')
}

/** This computer's own servers recognize the app by a long random part in the path. */
export const LOCAL_SECRET = /(\b[a-z]{2,5}:\/\/(?:[\w.-]{0,100}localhost|127\.0\.0\.1|\[::1\])(?::\d+)?\/)[\w-]{16,}/gi
