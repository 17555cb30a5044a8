import { FONT_FAMILY } from '@excalidraw/excalidraw'
import type { SceneReader } from './excalidraw-session.ts'
import { readDiskScene, restore } from './restore.ts'
import { byId, readScene } from './scene/read.ts'
import type { SceneElement } from './scene/element.ts'

export const sceneReader: SceneReader = {
  read: readDiskScene,
  readOwn(text, before, elements) {
    const own = byId(elements)
    return readScene(text, (raws) => raws.flatMap(({ id }) => own.get(id) ?? []), before)
  },
  loadFonts: loadFontsOf,
  resized(elements) {
    const measured = byId(restore(elements))
    return elements.flatMap((element) => {
      const { height, width, x, y } = measured.get(element.id) ?? element
      return element.type === 'text' && (height !== element.height || width !== element.width) ? { ...element, height, width, x, y } : []
    })
  },
}

const FONT_PROBE_SIZE = '20px'
const NAMES = new Map(Object.entries(FONT_FAMILY).map(([name, id]): [unknown, string] => [id, name]))

const loaded = new Set<FontFace>()

/** Loads the fonts of the texts, for the characters that they use. Returns whether any font is new to the window. */
async function loadFontsOf(elements: readonly SceneElement[]): Promise<boolean> {
  const letters = new Map<string, Set<string>>()
  for (const { fontFamily, isDeleted, text, type } of elements) {
    const name = NAMES.get(fontFamily)
    if (type !== 'text' || isDeleted || name === undefined) continue
    const known = letters.get(name) ?? new Set()
    letters.set(name, known)
    for (const letter of String(text)) known.add(letter)
  }
  const loads = Array.from(letters, ([name, used]) => document.fonts.load(`${FONT_PROBE_SIZE} "${name}"`, Array.from(used).join('')))
  const before = loaded.size
  // If a font can't be loaded, its text keeps the size measured with the fallback font.
  for (const load of await Promise.allSettled(loads)) if (load.status === 'fulfilled') load.value.forEach((face) => loaded.add(face))
  return loaded.size > before
}
