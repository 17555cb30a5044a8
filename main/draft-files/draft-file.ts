import path from 'node:path'
import { SCHEMES, tesselwickAddress, tesselwickLinkOf } from '@tesselwick/shared/app-links.ts'
import { splitFrontMatter } from '@tesselwick/shared/front-matter.ts'
import { makeFolderInDataSync } from '@tesselwick/workspace/lib/files/data-folder.ts'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { writeWholeFile } from '../base/files/write-whole-file.ts'
import { readKeys, renderOthers, type Keys, type OtherKeys } from '../../packages/shared/src/other-keys.ts'
import { readStamp, utcStamp } from './utc-stamp.ts'

/** A draft as stored in its file. People and other programs may write such files too. */
export type DraftFile = {
  id: string
  created: Date
  updated: Date
  /** The chat to which the draft replies. The reader has to check that this is a valid id. */
  chat?: string
  /** The device that another one asked to send the draft. */
  send?: string
  /** The chat to which the draft is currently being sent. */
  sending?: string
  /** The computer that has this reply in its box. */
  box?: string
  project?: string
  /** The deleted project that the draft was in. */
  formerProject?: string
  /** Whether a link from another browser or program wrote the words. */
  isFromLink?: boolean
  /** What is attached to the draft, one item per line. `contextEntryOf` parses them. */
  context?: string[]
  /** Fields that other programs keep in the file, with their exact text. They are preserved. */
  others?: OtherKeys
  words: string
}

export const DRAFT_FILE_NAME = 'DRAFT.md'
/** Whether a file in a draft's folder is a draft, judged by its name. */
export const isDraftFileName = (name: string): boolean => /^DRAFT.*\.md$/s.test(name)

const OWN_KEYS: ReadonlySet<string> = new Set([
  'id',
  'created',
  'updated',
  'chat',
  'send',
  'sending',
  'box',
  'project',
  'former-project',
  'from-link',
  'context',
])

export function renderDraftFile(draft: DraftFile): string {
  const { id, created, updated, chat, send, sending, box, project, formerProject, isFromLink = false, context = [], others, words } = draft
  // Quoted as JSON, which is also valid YAML whatever the text contains.
  const lines = [
    `id: ${JSON.stringify(id)}`,
    `created: ${utcStamp(created)}`,
    `updated: ${utcStamp(updated)}`,
    ...(chat === undefined ? [] : [`chat: ${tesselwickAddress('chat', chat)}`]),
    ...(send === undefined ? [] : [`send: ${JSON.stringify(send)}`]),
    ...(sending === undefined ? [] : [`sending: ${tesselwickAddress('chat', sending)}`]),
    ...(box === undefined ? [] : [`box: ${JSON.stringify(box)}`]),
    ...(project === undefined ? [] : [`project: ${JSON.stringify(project)}`]),
    ...(formerProject === undefined ? [] : [`former-project: ${JSON.stringify(formerProject)}`]),
    ...(isFromLink ? ['from-link: true'] : []),
    ...(context.length ? ['context:', ...context.map((line) => `  - ${JSON.stringify(line)}`)] : []),
    ...(others?.size ? [renderOthers(others)] : []),
  ]
  return ['---', ...lines, '---', '', words, ''].join('\n')
}

/** Returns the draft in a file's text, or nothing. `newId` is used if the file has no id because it wasn't created by the app. */
export function parseDraftFile(text: string, at: Date, newId?: string): DraftFile | undefined {
  const split = splitFrontMatter(text)
  if (!text.trim() || (!split.ok && split.reason === 'unterminated')) return undefined
  const whole: Keys | undefined = split.ok ? readKeys(split.block, OWN_KEYS) : { own: {} }
  // A damaged line costs no more than what it says, if the draft can still be told from others.
  const fields = whole ?? (split.ok ? readKeys(validLines(split.block), OWN_KEYS) : undefined)
  if (!fields) return undefined
  const { own, others } = fields
  const id = textOf(own.id) ?? (whole && newId)
  if (!id) return undefined
  const body = split.body.replaceAll('\r\n', '\n')
  const context = linesOf(own.context)
  const optional = {
    chat: chatOf(own.chat),
    send: textOf(own.send),
    sending: chatOf(own.sending),
    box: textOf(own.box),
    project: textOf(own.project),
    formerProject: textOf(own['former-project']),
  }
  return {
    id,
    created: readStamp(own.created) ?? at,
    updated: readStamp(own.updated) ?? at,
    ...Object.fromEntries(Object.entries(optional).filter(([, value]) => value !== undefined)),
    ...(own['from-link'] === true ? { isFromLink: true } : {}),
    ...(context.length ? { context } : {}),
    ...(others ? { others } : {}),
    words: (split.ok ? body.replace(/^\n/, '') : body).replace(/\n$/, ''),
  }
}

/** The lines that can be read on their own. */
const validLines = (block: string) =>
  block
    .split('\n')
    .filter((line) => readKeys(line, OWN_KEYS)?.isMapping)
    .join('\n')

/** Replaces the file, and preserves the fields that other programs keep in it. If it can't be written, throws and keeps the old file. */
export function writeDraftFile(file: string, draft: DraftFile): void {
  makeFolderInDataSync(path.dirname(file))
  const others = new Map([...(draft.others ?? []), ...(readDraftFile(file)?.others ?? [])])
  writeWholeFile(file, renderDraftFile({ ...draft, others }))
}

/** Returns the draft in a file, or undefined if the file is missing, unreadable or not a draft. */
export function readDraftFile(file: string): DraftFile | undefined {
  try {
    return parseDraftFile(readWholeNow(file).toString(), new Date())
  } catch {
    return undefined
  }
}

const textOf = (value: unknown) => (typeof value === 'string' && value.trim() ? value.trim() : undefined)

const linesOf = (value: unknown) => (Array.isArray(value) ? value : [value]).flatMap((line) => textOf(line) ?? [])

/** The chat can be given by its id or by its address. */
function chatOf(value: unknown) {
  const text = textOf(value)
  if (text === undefined || !isAppAddress(text)) return text
  const link = tesselwickLinkOf(text)
  return link?.kind === 'chat' ? link.name : undefined
}

export const isAppAddress = (text: string): boolean => SCHEMES.has((/^[a-z][a-z\d+.-]*:/i.exec(text)?.[0] ?? '').toLowerCase())
