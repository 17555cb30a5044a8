import { isRecord } from '@tesselwick/shared/is-record.ts'
import type { AppTool } from '../../../../shared/apps/listed-app.ts'

/** A JSON object from an app's answer. */
export type AppRecord = Readonly<Record<string, unknown>>

/** Keys that usually hold a record's title, and keys that usually hold its id, most likely first. */
const TITLE_KEYS = ['title', 'name', 'subject', 'summary', 'label', 'headline', 'display_name', 'displayName', 'full_name', 'fullName']
const ID_KEYS = ['id', 'uuid', 'key', 'identifier', 'slug', 'number', '_id']

const isPlain = (value: unknown) => typeof value !== 'object' || value === null
const isFilled = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

/** The records in an answer: the rows of a list, even if it is wrapped in an object with paging fields. */
export function recordsOf(answer: unknown): AppRecord[] {
  if (Array.isArray(answer)) return answer.map((entry: unknown) => (isRecord(entry) ? entry : { value: entry }))
  if (!isRecord(answer)) return [{ value: answer }]
  const list = listIn(answer)
  return list ? recordsOf(list) : [answer]
}

const listIn = (answer: AppRecord): unknown[] | undefined =>
  Object.values(answer).find((value): value is unknown[] => Array.isArray(value) && (!value.length || value.some(isRecord)))

/** Whether an answer is a list rather than a single record. */
export const isListing = (answer: unknown): boolean => Array.isArray(answer) || (isRecord(answer) && listIn(answer) !== undefined)

export function recordTitle(record: AppRecord): string {
  const keys = Object.keys(record)
  const likely = [...TITLE_KEYS, ...keys.filter((key) => /(?:name|title)$/i.test(key)), ...ID_KEYS]
  const title = [...likely, ...keys].map((key) => (Object.hasOwn(record, key) ? record[key] : undefined)).find(isFilled)
  return title ?? keys.at(0)?.replaceAll('_', ' ') ?? 'Empty'
}

/** The rows of a value that can be opened, or undefined if it is shown in one line. */
export function childrenOf(value: unknown): [label: string, value: unknown][] | undefined {
  if (Array.isArray(value)) return value.every(isPlain) ? undefined : value.map((entry: unknown, index) => [String(index + 1), entry])
  return isRecord(value) && Object.keys(value).length ? Object.entries(value) : undefined
}

const TITLES_IN_SUMMARY = 3

export function summaryOf(value: unknown, count: number): string {
  if (Array.isArray(value)) {
    const records = value.filter(isRecord)
    if (!records.length) return `${count} items`
    const titles = records.slice(0, TITLES_IN_SUMMARY).map(recordTitle).join(', ')
    return `${titles}${count > TITLES_IN_SUMMARY ? ', …' : ''} (${count})`
  }
  if (!isRecord(value)) return ''
  const fields = `${count} ${count === 1 ? 'field' : 'fields'}`
  const isNamed = [...TITLE_KEYS, ...ID_KEYS].some((key) => Object.hasOwn(value, key) && typeof value[key] === 'string')
  return isNamed ? `${recordTitle(value)} · ${fields}` : fields
}

/** Makes a tool's name readable: "list_calendar-events" becomes "List calendar events". */
export function readableName(name: string): string {
  const words = name
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .split(/[\s_.:/-]+/)
    .filter(Boolean)
    // Abbreviations keep their capitals.
    .map((word) => (/^[A-Z\d]{2,}$/.test(word) ? word : word.toLowerCase()))
    .join(' ')
  return words.charAt(0).toUpperCase() + words.slice(1) || name
}

/** Words in a tool's name that don't say which kind of thing it reads. */
const VERBS = new Set('all by fetch find for from get in list lookup of one query read retrieve search show the view with'.split(' '))
const nounsOf = (name: string): Set<string> =>
  new Set(
    readableName(name)
      .toLowerCase()
      .split(' ')
      .filter((word) => !VERBS.has(word))
      .map((word) => word.replace(/ies$/, 'y').replace(/(?<=[^s])s$/, '')),
  )

type DetailRead = { tool: string; args: Record<string, string>; score: number }

/** Finds the tool that reads a record of a list in full. It must need nothing except a value that the record contains. */
export function detailRead(reads: readonly AppTool[], source: Pick<AppTool, 'name'>, record: AppRecord): DetailRead | undefined {
  const sourceNouns = nounsOf(source.name)
  const textOf = (key: string) => (Object.hasOwn(record, key) && typeof record[key] === 'string' ? record[key] : undefined)
  const id = ID_KEYS.map(textOf).find((text) => text !== undefined)
  const candidates = reads.flatMap((read): DetailRead[] => {
    const required = read.params.filter((param) => param.required)
    if (read.name === source.name || required.length !== 1) return []
    const [{ description = '', name }] = required
    const takesId = /(?:^|[a-z_])(?:id|uuid)$/i.test(name) || /\b(?:id|uuid)\b/i.test(description)
    const own = textOf(name)
    const found = own ?? (/name$/i.test(name) ? textOf('name') : undefined) ?? (takesId ? id : undefined)
    const value = found ?? (/\burl\b/i.test(description) ? textOf('url') : undefined)
    if (value === undefined) return []
    const score = Array.from(nounsOf(read.name)).filter((noun) => sourceNouns.has(noun)).length
    return own !== undefined || found === undefined || score ? [{ tool: read.name, args: { [name]: value }, score }] : []
  })
  return candidates.toSorted((one, other) => other.score - one.score).at(0)
}
