/*
 * Joins parsing, font loading and text measuring into the one reader that a drawing session uses.
 */
import type { SceneReader } from './excalidraw-session.ts'
import { loadFontsOf } from './fonts.ts'
import { readDiskScene, restore } from './restore.ts'
import { byId, readScene } from './scene/read.ts'

export const sceneReader: SceneReader = {
  read: readDiskScene,
  // Ids in the text without a given element are dropped.
  readOwn(text, before, elements) {
    const own = byId(elements)
    return readScene(text, (raws) => raws.flatMap(({ id }) => own.get(id) ?? []), before)
  },
  loadFonts: loadFontsOf,
  // An element that restoring drops is compared with itself, so it isn't reported.
  resized(elements) {
    const measured = byId(restore(elements))
    return elements.flatMap((element) => {
      const { height, width, x, y } = measured.get(element.id) ?? element
      return element.type === 'text' && (height !== element.height || width !== element.width) ? { ...element, height, width, x, y } : []
    })
  },
}
