// Decodes very large pictures off the window's main thread.

/** The part of the picture to draw on a canvas, and where on the canvas it goes. */
export type PicturePart = { canvas: Size; from: Area; to: Area }
type Size = { width: number; height: number }
type Area = Size & { x: number; y: number }

/** The first request sends the file, and gets a copy of the given size. */
export type PictureRequest = { file: Blob; copy: Size } | { part: PicturePart; turn: number }
export type PictureAnswer = { copy: ImageBitmap } | { part: ImageBitmap; turn: number } | { failed: string }

let file = new Blob()
/** Takes four bytes a pixel, so it is decoded only once somebody zooms in. */
let whole: Promise<ImageBitmap> | undefined

const answer = (given: PictureAnswer, bitmap?: ImageBitmap) => postMessage(given, { transfer: bitmap ? [bitmap] : [] })

onmessage = async ({ data }: MessageEvent<PictureRequest>) => {
  try {
    if ('file' in data) {
      file = data.file
      const { height: resizeHeight, width: resizeWidth } = data.copy
      const copy = await createImageBitmap(file, { resizeHeight, resizeQuality: 'medium', resizeWidth })
      answer({ copy }, copy)
      return
    }
    whole ??= createImageBitmap(file)
    const { canvas, from, to } = data.part
    const drawn = new OffscreenCanvas(canvas.width, canvas.height)
    // Draw on the CPU. To draw on the graphics card, the browser would first have to upload the whole picture.
    const context = drawn.getContext('2d', { willReadFrequently: true })
    context?.drawImage(await whole, from.x, from.y, from.width, from.height, to.x, to.y, to.width, to.height)
    const part = drawn.transferToImageBitmap()
    answer({ part, turn: data.turn }, part)
  } catch (error) {
    // If only the full-size pixels fail, the copy still shows the picture.
    if ('file' in data) answer({ failed: String(error) })
  }
}
