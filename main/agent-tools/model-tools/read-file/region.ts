import type { ReadFileOutput, Region } from '@tesselwick/workspace/lib/agent-tools/tools/files.ts'
import type { Crop, Size } from '../../images/render-image.ts'

/** A smaller rectangle is a mistake of the model. */
const MIN_SIDE = 4

/** Whether a rectangle means anything. Models fill in this field on every call, even with nothing to magnify. */
export const aimsSomewhere = ({ x1, x2, y1, y2 }: Region): boolean => !(x1 === 0 && y1 === 0 && x2 <= 1 && y2 <= 1)

type Cropped =
  | { ignored: 'whole-image' | 'too-small' }
  /** `region` is in pixels of the picture that the model saw, `crop` in pixels of the file. */
  | { region: Region; crop: Crop }

/** Returns the part of a picture that a rectangle names, limited to the picture. */
export function cropRegion(asked: Region, view: Size, file: Size): Cropped {
  const within = (one: number, other: number, side: number) => {
    const [from, to] = [Math.min(one, other), Math.max(one, other)].map((edge) => Math.round(Math.min(Math.max(edge, 0), side)))
    return [from ?? 0, to ?? 0] as const
  }
  const [x1, x2] = within(asked.x1, asked.x2, view.width)
  const [y1, y2] = within(asked.y1, asked.y2, view.height)
  if (!aimsSomewhere(asked) || x2 - x1 < MIN_SIDE || y2 - y1 < MIN_SIDE) return { ignored: 'too-small' }
  if (x2 - x1 === view.width && y2 - y1 === view.height) return { ignored: 'whole-image' }
  const [across, down] = [file.width / view.width, file.height / view.height]
  const [left, top] = [Math.floor(x1 * across), Math.floor(y1 * down)]
  const crop = {
    left,
    top,
    width: Math.max(1, Math.min(Math.ceil(x2 * across), file.width) - left),
    height: Math.max(1, Math.min(Math.ceil(y2 * down), file.height) - top),
  }
  return { region: { x1, y1, x2, y2 }, crop }
}

const describeRegion = ({ x1, x2, y1, y2 }: Region): string => `(${x1}, ${y1})-(${x2}, ${y2})`

const isSame = (one: Region, other: Region) => describeRegion(one) === describeRegion(other)

const describeClamp = ({ region, requestedRegion }: Sizes) =>
  region && requestedRegion && !isSame(region, requestedRegion)
    ? `; you asked for ${describeRegion(requestedRegion)}, which was held to the image`
    : ''

type Sizes = Omit<Extract<ReadFileOutput, { state: 'image' }>, 'state' | 'filePath' | 'modifiedAt' | 'mimeType' | 'base64Data' | 'blob'>

/**
 * Tells the model a picture's size. The size that it sees must come first, because it takes the first pair of numbers as the coordinates
 * for naming a region.
 */
export function describeImageSize(output: Sizes): string {
  const { height, region, regionIgnored, renderedHeight, renderedWidth, requestedRegion, viewHeight, viewWidth, width } = output
  if (!width || !height) return ''
  const file = `${width}x${height}`
  const view = viewWidth && viewHeight ? `${viewWidth}x${viewHeight}` : file
  const isDownscaled = view !== file
  const size = isDownscaled ? ` (shown to you at ${view} px; the file on disk is ${file} px)` : ` (${file} px)`
  if (regionIgnored) {
    const asked = requestedRegion ? ` -- the region ${describeRegion(requestedRegion)} you asked for ` : ' -- the region you asked for '
    const why =
      regionIgnored === 'whole-image'
        ? 'covers the whole image, so there is nothing in it to magnify'
        : 'is too small to be a place on the image'
    return `${size}${asked}${why}. This is the whole image; to magnify part of it, give a smaller rectangle in that ${view} space`
  }
  if (region) {
    const from = isDownscaled ? ` of the ${view} view, cropped from the ${file} original and` : ` of the ${file} image,`
    return ` -- region ${describeRegion(region)}${from} magnified to ${renderedWidth}x${renderedHeight}${describeClamp(output)}`
  }
  if (!isDownscaled) return size
  return `${size}. Small text and closely spaced lines may not survive at that size; read it again with a \`region\` to magnify part of it. A region's corners are pixels in that ${view} space, not in the file's larger one`
}
