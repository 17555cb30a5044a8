import { isRecord } from '@tesselwick/shared/is-record.ts'
import { sizeMark, valueMark } from '../../../../src/shared/problem-reports/size-marks.ts'
import { type Fields } from '../redaction/structural.ts'

/** Where a chat's work went. Collected while its log is outlined. */
export type Sources = { hosts: Set<string>; apps: Set<string>; files: number }
export const noSources = (): Sources => ({ hosts: new Set(), apps: new Set(), files: 0 })

/** Reduces a web address to its host and the length of the rest, and any other value to its size. */
export function hostOnly(value: unknown, sources?: Pick<Sources, 'hosts'>): string {
  const host = typeof value === 'string' ? URL.parse(value)?.host : undefined
  if (typeof value !== 'string' || !host) return valueMark(value)
  sources?.hosts.add(host)
  const origin = `${value.trim().split('://', 1)[0]}://${host}`
  const rest = value.length - origin.length - 1
  return rest >= 1 ? `${origin}/${sizeMark(rest)}` : origin
}

/** Replaces each page in a value, at any depth, by the size of its title and the host of its address. */
export function withPagesAsHosts(value: unknown, sources: Sources): unknown {
  if (Array.isArray(value)) return value.map((item) => withPagesAsHosts(item, sources))
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [
      key,
      key === 'page' && isRecord(item)
        ? { title: valueMark(item.title), url: hostOnly(item.url, sources) }
        : withPagesAsHosts(item, sources),
    ]),
  )
}

const PATH = /^(?:[/\\~]|[a-z]:[/\\]|workspace:)[^\n]*$/i

/** Replaces each path in a value, and each account that an app is signed in as, by its size. */
export function withoutPlaces(value: unknown): unknown {
  if (typeof value === 'string') return PATH.test(value) ? valueMark(value) : value
  if (Array.isArray(value)) return value.map(withoutPlaces)
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [key, key === 'account' && item !== undefined ? valueMark(item) : withoutPlaces(item)]),
  )
}

/** Keeps only the named fields. A value without fields is replaced by its size. */
export function keepingOnly(value: unknown, ...names: readonly string[]): unknown {
  if (value === undefined) return undefined
  return isRecord(value) ? Object.fromEntries(Object.entries(value).filter(([name]) => names.includes(name))) : valueMark(value)
}

/** Keeps the named fields and replaces all others by their sizes. */
export function keepingSome(fields: Fields, ...names: readonly string[]): Fields {
  return Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, names.includes(name) ? value : valueMark(value)]))
}
