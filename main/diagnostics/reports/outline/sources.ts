import { isRecord } from '@tesselwick/shared/is-record.ts'
import { sizeMark, valueMark } from '../../../../src/shared/problem-reports/size-marks.ts'
import { type Fields } from '../redaction/structural.ts'

/** Where a chat's work went, gathered while its log is outlined. */
export type Sources = { hosts: Set<string>; apps: Set<string>; files: number }
export const noSources = (): Sources => ({ hosts: new Set(), apps: new Set(), files: 0 })

/** A web address as its host and the length of the rest; anything else as its size. */
export function hostOnly(value: unknown, sources?: Pick<Sources, 'hosts'>): string {
  const host = typeof value === 'string' ? URL.parse(value)?.host : undefined
  if (typeof value !== 'string' || !host) return valueMark(value)
  sources?.hosts.add(host)
  const origin = `${value.trim().split('://', 1)[0]}://${host}`
  const rest = value.length - origin.length - 1
  return rest >= 1 ? `${origin}/${sizeMark(rest)}` : origin
}

/** The value with each page in it, at any depth, as the size of its title and its address's host. */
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

/** The value with each path in it, and each account that an app is signed in as, as its size. */
export function withoutPlaces(value: unknown): unknown {
  if (typeof value === 'string') return PATH.test(value) ? valueMark(value) : value
  if (Array.isArray(value)) return value.map(withoutPlaces)
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [key, key === 'account' && item !== undefined ? valueMark(item) : withoutPlaces(item)]),
  )
}

/** The named fields as they are, without any other. A value that has no fields goes as its size. */
export function keepingOnly(value: unknown, ...names: readonly string[]): unknown {
  if (value === undefined) return undefined
  return isRecord(value) ? Object.fromEntries(Object.entries(value).filter(([name]) => names.includes(name))) : valueMark(value)
}

/** The named fields as they are, and every other as its size. */
export function keepingSome(fields: Fields, ...names: readonly string[]): Fields {
  return Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, names.includes(name) ? value : valueMark(value)]))
}
