import { isRecord } from '@tesselwick/shared/is-record.ts'

/**
 * An element of a drawing, as the canvas has it. Only properties that every kind has are listed. All others are kept and compared as they
 * are.
 */
export type SceneElement = {
  id: string
  type?: string
  isDeleted?: boolean
  version?: number
  versionNonce?: number
  updated?: number
  [property: string]: unknown
}

/** A picture used by elements, with its id. */
export type ImageFile = { id: string; [property: string]: unknown }
export type ImageFiles = Readonly<Record<string, ImageFile>>

/** Properties that the canvas maintains itself. Elements that differ only in these are considered the same. */
export const BOOKKEEPING: ReadonlySet<string> = new Set([
  'index',
  'isDeleted',
  'lastCommittedPoint',
  'status',
  'updated',
  'version',
  'versionNonce',
])

/** Serializes equal values to the same text, whatever the order of their properties. */
export function stableJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stableJson).join()}]`
  if (!isRecord(value)) return JSON.stringify(value) ?? 'null'
  const members = Object.keys(value)
    .filter((name) => value[name] !== undefined)
    .toSorted()
  return `{${members.map((name) => `${JSON.stringify(name)}:${stableJson(value[name])}`).join()}}`
}

/** Like `stableJson`, but treats missing, null and empty list alike, because writers differ in that. */
export const valueText = (value: unknown): string =>
  value === undefined || value === null || (Array.isArray(value) && !value.length) ? '' : stableJson(value)

const contents = new WeakMap<SceneElement, { text: string; version?: number; nonce?: number }>()

/**
 * The part of an element that matters. The canvas changes elements in place and gives each change a new nonce, so results can be cached by
 * it.
 */
function contentOf(element: SceneElement): string {
  const { version, versionNonce: nonce } = element
  const known = contents.get(element)
  if (known && known.version === version && known.nonce === nonce) return known.text
  const counting = Object.entries(element).filter(([name, value]) => !BOOKKEEPING.has(name) && valueText(value))
  const text = stableJson(Object.fromEntries(counting))
  contents.set(element, { text, ...(version !== undefined && { version }), ...(nonce !== undefined && { nonce }) })
  return text
}

export const sameElement = (one: SceneElement, other: SceneElement): boolean => one === other || contentOf(one) === contentOf(other)

/** Changes with every edit, but not when scrolling. */
export const sceneVersion = (elements: readonly SceneElement[]): number => elements.reduce((sum, { version = 0 }) => sum + version, 0)

/** The ids of the elements that an element refers to: its container, what is bound to it, and what it is bound to. */
export function linkedElementIds(element: Readonly<Record<string, unknown>>): string[] {
  const bound = Array.isArray(element.boundElements) ? element.boundElements : []
  const named = [
    element.containerId,
    element.frameId,
    ...[element.startBinding, element.endBinding].map((binding) => isRecord(binding) && binding.elementId),
    ...bound.map((link) => isRecord(link) && link.id),
  ]
  return named.filter((id) => typeof id === 'string')
}
