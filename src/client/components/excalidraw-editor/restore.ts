import { restoreElements } from '@excalidraw/excalidraw'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { type SceneElement } from './scene/element.ts'
import type { RawElement } from './scene/names.ts'
import { readScene, type Restore, type Scene } from './scene/read.ts'
import { isColour } from './scene/settings.ts'

type GivenElements = Parameters<typeof restoreElements>[0]

/** A file's elements as the canvas has them, with their text measured and what is bound to each other put right. */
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
    // Somebody wrote an element that the canvas cannot read. The others can still be shown.
    return whole(readable.filter(isRestored))
  }
}

/** Reads a drawing as the canvas will show it. */
export const readDiskScene = (text: string, before?: Scene): Scene | undefined => readScene(text, restore, before)

function isRestored(raw: RawElement): boolean {
  try {
    restoreElements([raw] as unknown as GivenElements, null, { refreshDimensions: true, repairBindings: true })
    return true
  } catch {
    return false
  }
}

/** The canvas drops what has no size and stops at a line without points; a writer that can't measure leaves both to the reader. */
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

/** Colours go on to the page's styles, where other text could fetch something. */
function harmless(raw: RawElement): RawElement {
  const { backgroundColor, strokeColor } = raw
  if ([backgroundColor, strokeColor].every((colour) => colour === undefined || colour === null || isColour(colour))) return raw
  return {
    ...raw,
    ...(!isColour(backgroundColor) && { backgroundColor: 'transparent' }),
    ...(!isColour(strokeColor) && { strokeColor: '#1e1e1e' }),
  }
}

/** Whether a picture is in the drawing itself. One that lies elsewhere is never asked for. */
export const isOwnPicture = (file: unknown): boolean =>
  isRecord(file) && typeof file.dataURL === 'string' && /^data:image\//i.test(file.dataURL)
