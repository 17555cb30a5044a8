/*
 * Works out what the canvas holds beyond the file, and puts such a remainder back onto a later
 * canvas. The remainder carries both the changed elements and their state in the file, because the
 * later merge needs that state as its base. Elements are matched by id throughout.
 */
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { sameElement, type ImageFile, type SceneElement } from './element.ts'
import { mergeProperties } from './merge.ts'
import { byId, type Scene } from './read.ts'
import { changedSettings, type SceneSettings } from './settings.ts'
import type { DrawnScene } from './write.ts'

/** What the canvas has and the file doesn't. */
export type UnsavedDrawing = {
  elements: SceneElement[]
  /** The same elements as they are in the file. */
  before: SceneElement[]
  files: ImageFile[]
  settings: Partial<SceneSettings>
}

export function unsavedDrawingOf(disk: Scene, { elements, files, settings }: DrawnScene): UnsavedDrawing {
  const onDisk = byId(disk.elements)
  // A deleted element counts only if the file still has it. One that was drawn and deleted between
  // two saves leaves nothing to write.
  const unsaved = elements.filter((element) => {
    const before = onDisk.get(element.id)
    return element.isDeleted ? before !== undefined : !before || !sameElement(before, element)
  })
  return {
    elements: unsaved,
    before: unsaved.flatMap(({ id }) => onDisk.get(id) ?? []),
    files: unsaved.flatMap(({ fileId }) => (typeof fileId === 'string' && !disk.files[fileId] ? (files[fileId] ?? []) : [])),
    settings: changedSettings(disk.settings, settings),
  }
}

/**
 * Files needn't be checked, because they are collected only from unsaved elements: without
 * elements there are no files either.
 */
export const isSaved = ({ elements, settings }: UnsavedDrawing): boolean => !elements.length && !Object.keys(settings).length

/** Reads what was kept of an earlier canvas. Undefined if it can't be read. */
export const keptDrawing = (edits: unknown): UnsavedDrawing | undefined =>
  isRecord(edits) && [edits.elements, edits.before, edits.files].every(Array.isArray) && isRecord(edits.settings)
    ? (edits as UnsavedDrawing)
    : undefined

/** Adds what an earlier canvas left unsaved. Newer changes to the same elements stay. */
export function withUnsaved(now: DrawnScene, left: UnsavedDrawing): DrawnScene {
  const [there, before, kept] = [now.elements, left.before, left.elements].map(byId) as [ById, ById, ById]
  // A deletion that was left unsaved wins over the element's present state. The version ends above
  // both sides: 4 and 7 give 8.
  const putBack = (element: SceneElement): SceneElement => {
    const own = kept.get(element.id)
    if (!own) return element
    const merged = own.isDeleted ? { ...element, isDeleted: true } : merge(before.get(element.id), own, element)
    return { ...merged, version: Math.max(own.version ?? 0, element.version ?? 0) + 1 }
  }
  // Left elements that this canvas lacks go to the end of the list, unless they were deleted. Left
  // settings and files replace the present ones.
  return {
    elements: [...now.elements.map(putBack), ...left.elements.filter(({ id, isDeleted }) => !there.has(id) && !isDeleted)],
    files: { ...now.files, ...Object.fromEntries(left.files.map((file) => [file.id, file])) },
    settings: { ...now.settings, ...left.settings },
  }
}
type ById = Map<string, SceneElement>

/**
 * If the element has since been deleted, the unsaved edit brings it back whole.
 */
const merge = (base: SceneElement | undefined, ours: SceneElement, theirs: SceneElement) =>
  theirs.isDeleted ? ours : mergeProperties({ base, ours, theirs }).element
