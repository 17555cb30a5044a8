import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { SIZE_MARKS } from '../../../../shared/problem-reports/size-marks.ts'

/** A value of a record. `name` is its path. */
export type ReviewField = { name: string; value: string; redacted: boolean }

/** Replaces a removed text within a value. */
export const LEFT_OUT = '\uFFFC'
/** More than any record or error contains, because the person wouldn't see the rest. */
export const FIELDS_MAX = 10_000
export const FIELD_VALUE_MAX = 1_000_000

const ONLY_SIZED = new RegExp(`^(?:${SIZE_MARKS.source})$`)
const SIZED_ANYWHERE = new RegExp(SIZE_MARKS.source)

export type Fields = Readonly<Record<string, unknown>>

export const oneLine = (text: string): string => text.replace(/\s+/g, ' ').trim()

/** Lists all values within a value, each with its path. */
export function flatten(value: unknown): ReviewField[] {
  const fields: ReviewField[] = []
  const add = (name: string, each: unknown) => {
    if (fields.length >= FIELDS_MAX) return
    if (Array.isArray(each) && each.length) each.forEach((item, index) => add(`${name}[${index}]`, item))
    else if (Array.isArray(each)) fields.push({ name, value: 'none', redacted: false })
    else if (isRecord(each)) for (const [key, member] of Object.entries(each)) add(name ? `${name}.${key}` : key, member)
    else fields.push({ name, ...fieldValue(each) })
  }
  add('', value)
  return fields
}

function fieldValue(value: unknown): Omit<ReviewField, 'name'> {
  if (typeof value !== 'string') return { value: JSON.stringify(value) ?? '', redacted: false }
  if (ONLY_SIZED.test(value)) return { value: '', redacted: true }
  return { value: startOfText(value.replace(SIZE_MARKS, LEFT_OUT), FIELD_VALUE_MAX), redacted: SIZED_ANYWHERE.test(value) }
}

/** Keys that usually say what a record is about, best first. */
const GIST_KEYS = [
  'explanation',
  'text',
  'title',
  'question',
  'message',
  'name',
  'query',
  'url',
  'path',
  'reason',
  'kind',
  'status',
  'value',
]
const GIST_LEVELS = 4

/** A few words that say what a value is about. Uses the first text under one of the keys above, from the outside in. */
export function gist(value: unknown): string {
  let level: unknown[] = [value]
  for (let depth = 0; depth < GIST_LEVELS && level.length; depth++) {
    const next: unknown[] = []
    for (const each of level) {
      if (Array.isArray(each)) next.push(...(each as unknown[]))
      if (!isRecord(each)) continue
      const key = GIST_KEYS.find((name) => isTelling(each[name]))
      if (key !== undefined) return String(each[key])
      next.push(...Object.values(each))
    }
    level = next
  }
  return ''
}

const isTelling = (value: unknown) => typeof value === 'string' && value !== '' && !ONLY_SIZED.test(value)
