/*
 * Gives the browser test a page with known elements, and functions on `window` that run the
 * capture code there. Edits and stamps are applied to a striped picture made on the spot. The
 * resulting image is then reduced to its size and a few colours, which the test can compare as
 * plain values.
 */
import type { CaptureMeta } from '../../../../shared/captures.ts'
import { stampLine, stamped } from '../../../common/problem-reports/band.ts'
import { exportPicture } from './editor/draw.ts'
import type { Edit } from './editor/edit.ts'
import { elementsOnScreen } from './elements.ts'

/** A picture of 600 by 400 pixels with black and white stripes, two pixels each. */
async function stripes(): Promise<HTMLImageElement> {
  const canvas = new OffscreenCanvas(600, 400)
  const ctx = canvas.getContext('2d')!
  for (let x = 0; x < 600; x += 2) {
    // `x` goes up in twos, so `x % 4` is 0 or 2: columns 0 and 1 are black, 2 and 3 white, and so
    // on.
    ctx.fillStyle = x % 4 ? 'white' : 'black'
    ctx.fillRect(x, 0, 2, 400)
  }
  const image = new Image()
  image.src = URL.createObjectURL(await canvas.convertToBlob())
  // Until the picture is decoded, it can't be relied on to draw.
  await image.decode()
  return image
}

/** A picture's size, and the colours at these positions. */
async function pixelsOf(png: Blob, places: [number, number][]) {
  const image = await createImageBitmap(png)
  const ctx = new OffscreenCanvas(image.width, image.height).getContext('2d')!
  ctx.drawImage(image, 0, 0)
  // Leaves out the fourth value, the opacity, so a colour reads like “239 68 68”.
  return [image.width, image.height, ...places.map(([x, y]) => Array.from(ctx.getImageData(x, y, 1, 1).data.subarray(0, 3)).join(' '))]
}

const capturing = {
  elementsOnScreen,
  stampLine,
  edited: async (edit: Edit, places: [number, number][]) => pixelsOf(await exportPicture(await stripes(), edit), places),
  // With no crop and no marks, the export keeps its 600 by 400 pixels, so any further height comes
  // from the stamp.
  stamped: async (meta: CaptureMeta | undefined, places: [number, number][]) =>
    pixelsOf(await stamped({ name: 'capture', stamp: 0, meta }, await exportPicture(await stripes(), { marks: [] })), places),
}
declare global {
  interface Window {
    capturing: typeof capturing
  }
}
Object.assign(window, { capturing })

/**
 * The left 50 pixels are outside the window, so 150 of the 200 remain in view and the button
 * begins at 60 - 50 = 10. The first span ends at -10, fully outside.
 */
export const Elements = () => (
  <div role="main" style={{ position: 'fixed', left: -50, top: 20, width: 200, height: 100 }}>
    <div style={{ visibility: 'hidden' }}>
      <p>A diary in another tab</p>
    </div>
    {' Spring \n tour '}
    <button aria-label={'x'.repeat(100)} style={{ position: 'absolute', left: 60, top: 0, width: 40, height: 40 }} type="button" />
    <span style={{ position: 'absolute', left: 0, top: 0, width: 40, height: 40 }}>out of sight</span>
    <span style={{ position: 'absolute', left: 60, top: 50, width: 4, height: 4 }} />
    <div data-capture-ui="">
      <p style={{ position: 'fixed', left: 0, top: 0, width: 90, height: 90 }}>The thumbnail</p>
    </div>
  </div>
)
