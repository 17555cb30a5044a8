import { isRecord } from '@tesselwick/shared/is-record.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { linkedElementIds, type ImageFiles, type SceneElement } from './element.ts'
import { hasId, nameElements, type RawElement } from './names.ts'
import { settingsOf, type SceneSettings } from './settings.ts'
import { elementSpans, type Span } from './spans.ts'

/** A drawing as read from its file. */
export type Scene = {
  /** The very text that it was read from. */
  text: string
  /** The elements that the canvas shows. */
  elements: readonly SceneElement[]
  files: ImageFiles
  settings: SceneSettings
  /** The ids written in the file, including those of deleted elements. */
  ownIds: ReadonlySet<string>
  /** The entries of the file's list of elements, by name. An entry without a name isn't an element. */
  entries: readonly Entry[]
}
export type Entry = Span & { id?: string }

/** Completes the elements of a file. Those that can't be shown are left out. */
export type Restore = (raws: readonly RawElement[]) => SceneElement[]

/** Reads a drawing's text. Returns undefined if it isn't a valid drawing. `before` lets unchanged elements be reused. */
export function readScene(text: string, restore: Restore, before?: Scene): Scene | undefined {
  const root = rootOf(text)
  if (!root) return undefined
  const raws = Array.isArray(root.elements) ? root.elements : []
  const named = nameElements(raws)
  const spans = (raws.length && elementSpans(text)?.items) || []
  const entries = spans.map((span, index): Entry => ({ ...span, ...(named[index] && { id: named[index].id }) }))
  const there = named.filter((raw) => raw !== undefined)
  const elements = before ? restoreChanged(there, { entries, text }, before, restore) : restore(there)
  return {
    text,
    elements: elements.filter(({ isDeleted }) => !isDeleted),
    files: filesOf(root.files),
    settings: settingsOf(root.appState),
    ownIds: new Set(raws.filter(hasId).map(({ id }) => id)),
    entries,
  }
}

function rootOf(text: string): Record<string, unknown> | undefined {
  if (!text.trim()) return {}
  const root = jsonOf(text.trimStart())
  return isRecord(root) ? root : undefined
}

const filesOf = (files: unknown): ImageFiles =>
  isRecord(files) ? Object.fromEntries(Object.entries(files).flatMap(([id, file]) => (isRecord(file) ? [[id, { ...file, id }]] : []))) : {}

/** Restoring measures text and repairs bindings, so a changed element is restored together with those it is bound to. */
function restoreChanged(
  raws: readonly RawElement[],
  now: Pick<Scene, 'entries' | 'text'>,
  before: Scene,
  restore: Restore,
): readonly SceneElement[] {
  const [sources, sourcesBefore] = [sourcesOf(now), sourcesOf(before)]
  const changed = new Set([
    ...Array.from(sources.keys()).filter((id) => sourcesBefore.get(id) !== sources.get(id)),
    ...Array.from(sourcesBefore.keys()).filter((id) => !sources.has(id)),
  ])
  const links = new Map(raws.map((raw) => [raw.id, linkedElementIds(raw)]))
  const touched = new Set(changed)
  for (const [id, linked] of links)
    if (changed.has(id)) linked.forEach((other) => touched.add(other))
    else if (linked.some((other) => changed.has(other))) touched.add(id)
  const needed = new Set(Array.from(touched).flatMap((id) => [id, ...(links.get(id) ?? [])]))
  const fresh = byId(restore(raws.filter(({ id }) => needed.has(id))))
  const known = byId(before.elements)
  return raws.flatMap(({ id }) => (touched.has(id) ? fresh : known).get(id) ?? [])
}

const sourcesOf = ({ entries, text }: Pick<Scene, 'entries' | 'text'>) =>
  new Map(entries.flatMap(({ from, id, to }) => (id === undefined ? [] : [[id, text.slice(from, to)]])))

export const byId = <Element extends { id: string }>(elements: readonly Element[]): Map<string, Element> =>
  new Map(elements.map((element) => [element.id, element]))
