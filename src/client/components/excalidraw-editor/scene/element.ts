import { isRecord } from '@tesselwick/shared/is-record.ts'

/** An element of a drawing, as the canvas has it. Only what every kind has is named; all else is carried and compared whole. */
export type SceneElement = {
  id: string
  type?: string
  isDeleted?: boolean
  version?: number
  versionNonce?: number
  updated?: number
  [property: string]: unknown
}

/** A picture that elements show, by its id. */
export type ImageFile = { id: string; [property: string]: unknown }
export type ImageFiles = Readonly<Record<string, ImageFile>>

/** What the canvas notes down about an element by itself. Two elements that differ in nothing else are the same. */
export const BOOKKEEPING: ReadonlySet<string> = new Set([
  'index',
  'isDeleted',
  'lastCommittedPoint',
  'status',
  'updated',
  'version',
  'versionNonce',
])

/** One text for equal values, in whatever order their properties stand. */
export function stableJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stableJson).join()}]`
  if (!isRecord(value)) return JSON.stringify(value) ?? 'null'
  const members = Object.keys(value)
    .filter((name) => value[name] !== undefined)
    .toSorted()
  return `{${members.map((name) => `${JSON.stringify(name)}:${stableJson(value[name])}`).join()}}`
}

/** Equal for equal values. Writers leave out what is empty, or write it as null or as an empty list. */
export const valueText = (value: unknown): string =>
  value === undefined || value === null || (Array.isArray(value) && !value.length) ? '' : stableJson(value)

const contents = new WeakMap<SceneElement, { text: string; version?: number; nonce?: number }>()

/** All of an element that counts. The canvas changes its elements in place, and gives each change another nonce. */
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

/** Moves with every edit, and not with a scroll. */
export const sceneVersion = (elements: readonly SceneElement[]): number => elements.reduce((sum, { version = 0 }) => sum + version, 0)

/** The elements that an element names: what holds it, what is bound to it, and what it is bound to. */
export function linksOf(element: Readonly<Record<string, unknown>>): string[] {
  const bound = Array.isArray(element.boundElements) ? element.boundElements : []
  const named = [
    element.containerId,
    element.frameId,
    ...[element.startBinding, element.endBinding].map((binding) => isRecord(binding) && binding.elementId),
    ...bound.map((link) => isRecord(link) && link.id),
  ]
  return named.filter((id) => typeof id === 'string')
}
