import { restoreElements } from '@excalidraw/excalidraw'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { type SceneElement } from './scene/element.ts'
import type { RawElement } from './scene/names.ts'
import { readScene, type Restore, type Scene } from './scene/read.ts'
import { isColour } from './scene/settings.ts'

type GivenElements = Parameters<typeof restoreElements>[0]

/** Turns a file's elements into the canvas's, with their text measured and their bindings repaired. */
export const restore: Restore = (raws) => {
  const readable = raws.flatMap((raw) => (raw.type === 'iframe' ? [] : harmless(sizedText(raw))))
  const whole = (elements: readonly RawElement[]) =>
    restoreElements(elements as unknown as GivenElements, null, {
      refreshDimensions: true,
      repairBindings: true,
    }) as unknown as SceneElement[]
  try {
    return whole(readable)
  } catch {
    // The canvas can't read one of the elements. Show the others.
    return whole(readable.filter(isRestored))
  }
}

/** Reads a drawing in the form in which the canvas will show it. */
export const readDiskScene = (text: string, before?: Scene): Scene | undefined => readScene(text, restore, before)

function isRestored(raw: RawElement): boolean {
  try {
    restoreElements([raw] as unknown as GivenElements, null, { refreshDimensions: true, repairBindings: true })
    return true
  } catch {
    return false
  }
}

/** The canvas drops text without a size and crashes on a line without points. Writers that can't measure leave both out. */
function sizedText(raw: RawElement): RawElement {
  const { height, points, type, width } = raw
  if (type === 'text' && !width && !height) {
    const { height: _height, width: _width, ...unsized } = raw
    return unsized as RawElement
  }
  const isLine = type === 'arrow' || type === 'line' || type === 'freedraw' || type === 'draw'
  if (!isLine || (Array.isArray(points) && points.every(isPoint))) return raw
  return { ...raw, points: [[0, 0], ...(type === 'freedraw' ? [] : [[Number(width) || 0, Number(height) || 0]])] }
}
const isPoint = (point: unknown) => Array.isArray(point) && Number.isFinite(point[0]) && Number.isFinite(point[1])

/** Colours end up in the page's styles, where any other text could load something from the web. */
function harmless(raw: RawElement): RawElement {
  const { backgroundColor, strokeColor } = raw
  if ([backgroundColor, strokeColor].every((colour) => colour === undefined || colour === null || isColour(colour))) return raw
  return {
    ...raw,
    ...(!isColour(backgroundColor) && { backgroundColor: 'transparent' }),
    ...(!isColour(strokeColor) && { strokeColor: '#1e1e1e' }),
  }
}

/** Whether a picture is embedded in the drawing. Any other picture is never loaded. */
export const isOwnPicture = (file: unknown): boolean =>
  isRecord(file) && typeof file.dataURL === 'string' && /^data:image\//i.test(file.dataURL)
