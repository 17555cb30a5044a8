import { signsInDirectly, type AppAuth, type AppManifest } from '../../../src/shared/apps/manifest.ts'
import { REMOVED_KEY } from '../../base/keys/removed-key.ts'
import { carried } from '../../base/turns/system-note.ts'
import { userInfo } from './credentials.ts'
import { requireAppsConfig } from './standing.ts'

/** A shorter secret may also be an ordinary word, or a part of one. */
const LEAST_UNIQUE = 12
/** A shorter piece of an encoded secret also occurs in ordinary texts by chance. */
const LEAST_PACKED = 6

/** Whether a secret may well stand in a text, or in an encoded document, by chance. */
const isWord = (secret: string) => secret.length < LEAST_UNIQUE && /^[\p{L}\p{N}_]+$/u.test(secret)
const WORD_CHARACTER = String.raw`[\p{L}\p{N}_]`
/** A word also starts after a character that is written in letters, such as %3D or \n. */
const WORD_START = String.raw`(?:(?<!${WORD_CHARACTER})|(?<=%[\da-fA-F]{2}|\\[bfnrt]|\\u[\da-fA-F]{4}))`

const escaped = (text: string) => text.replaceAll(/[\\^$.*+?()[\]{}|/]/g, String.raw`\$&`)
const ENTITIES: Readonly<Record<string, string>> = { '&': 'amp', '<': 'lt', '>': 'gt', '"': 'quot', "'": 'apos' }

const inEitherCase = (hex: string) => hex.replaceAll(/[a-f]/g, (digit) => `[${digit}${digit.toUpperCase()}]`)

/** Matches a character in each form in which servers write it: in an address, in JSON, in JSON within JSON, and in HTML. */
function written(char: string): string {
  if (/[\w.~-]/.test(char)) return escaped(char)
  const bytes = Array.from(Buffer.from(char), (byte) => `%(?:25){0,2}${inEitherCase(byte.toString(16).padStart(2, '0'))}`).join('')
  const units = Array.from({ length: char.length }, (_, at) => inEitherCase(char.charCodeAt(at).toString(16).padStart(4, '0')))
  const point = char.codePointAt(0) ?? 0
  return `(?:${[
    ...(char === '\\' ? [] : [String.raw`\\{0,3}${escaped(char)}`]),
    escaped(JSON.stringify(char).slice(1, -1)),
    escaped(char),
    bytes,
    units.map((unit) => String.raw`\\{1,2}u${unit}`).join(''),
    `&#0*${point};`,
    `&#x0*${inEitherCase(point.toString(16))};`,
    ...(ENTITIES[char] ? [`&${ENTITIES[char]};`] : []),
    ...(char === ' ' ? [String.raw`\+`] : []),
  ].join('|')})`
}
const inText = (secret: string) => Array.from(secret, written).join('')

/** The base64 forms of a secret, which depend on where in the encoded text it starts. */
function packed(secret: string): string[] {
  const bytes = Buffer.from(secret)
  return [0, 1, 2].flatMap((before) => {
    const whole = Buffer.concat([Buffer.alloc(before), bytes]).toString('base64')
    const own = whole.slice(Math.ceil((before * 8) / 6), Math.floor(((before + bytes.length) * 8) / 6))
    if (own.length < LEAST_PACKED) return []
    const chars = Array.from(own, (char) => (char === '+' ? `(?:${written(char)}|-)` : char === '/' ? `(?:${written(char)}|_)` : char))
    return [`${chars.join('')}(?:[\\w+/-]?={1,2})?`]
  })
}

/** Matches a secret in every form in which servers echo it: in upper or lower case, or as a whole word if it is short. */
function patternOf(secret: string, auth?: AppAuth): RegExp {
  const pair = auth?.kind === 'basic' ? [inText(userInfo(auth, secret))] : []
  if (secret.length >= LEAST_UNIQUE) return new RegExp([...pair, inText(secret), ...packed(secret)].join('|'), 'gi')
  const whole = [...pair, inText(secret), inText(Buffer.from(secret).toString('base64'))].join('|')
  return new RegExp([`${WORD_START}(?:${whole})(?!${WORD_CHARACTER})`, ...(isWord(secret) ? [] : packed(secret))].join('|'), 'gu')
}

/** Whether a text that an agent wrote has the app's key in it. A key that is an ordinary word only counts where it stands as a value. */
export const namesKey = (text: string, key: string): boolean =>
  isWord(key) ? new RegExp(String.raw`(?:[=:"'\x60]|\b(?:Basic|Bearer) )${key}(?!${WORD_CHARACTER})`, 'u').test(text) : text.includes(key)

/** Removes a credential, in every form that it can take, from what the agent reads. */
export const redactCredential = (text: string, credential: string | undefined, auth?: AppAuth): string =>
  credential ? text.replaceAll(patternOf(credential, auth), REMOVED_KEY) : text

/**
 * Creates the function that cleans everything that an app's answer passes to the agent. Create it before the app is called, so that it
 * knows both the tokens that were sent and any that replaced them on the way. It also keeps a service from speaking to the agent as if it
 * were the app.
 */
export function redactorFor(slug: string, manifest: AppManifest, credential: string | undefined): (text: string) => string {
  const patterns = new Map<string, RegExp>()
  const learn = (secret: unknown, auth?: AppAuth) => {
    if (typeof secret === 'string' && secret && !patterns.has(secret)) patterns.set(secret, patternOf(secret, auth))
  }
  let knowsTokens = false
  const learnTokens = () => {
    // An answer can hold hundreds of thousands of strings, and tokens can't change while they are cleaned.
    if (knowsTokens) return
    knowsTokens = true
    queueMicrotask(() => (knowsTokens = false))
    const { oauth, whyLocked } = requireAppsConfig()
    // Tokens that can't be read now were never sent either.
    const store = signsInDirectly(manifest) && !whyLocked() ? oauth?.store : undefined
    const tokens = store?.getTokens(slug)?.value
    for (const secret of [tokens?.access_token, tokens?.refresh_token, store?.getClient(slug)?.['client_secret']]) learn(secret)
  }
  learn(credential, manifest.type === 'api' ? manifest.auth : undefined)
  learnTokens()
  return (text) => {
    learnTokens()
    return carried(Array.from(patterns.values()).reduce((left, pattern) => left.replaceAll(pattern, REMOVED_KEY), text))
  }
}

const KEY_CHARACTER = /[\w.~%+/=-]/
const LONGEST_KEY = 10_000

/** Removes the last word of a text that was cut: it may be half a key, which no search for the whole key finds. */
export function withoutHalfKey(cut: string): string {
  let end = cut.length
  while (end > Math.max(0, cut.length - LONGEST_KEY) && KEY_CHARACTER.test(cut.charAt(end - 1))) end--
  return cut.slice(0, end)
}
