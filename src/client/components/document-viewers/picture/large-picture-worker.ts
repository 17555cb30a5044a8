// Reads a picture of very many pixels apart from the window's own thread.

/** The parts of the picture that fill a canvas, and where in it they go. */
export type PicturePart = { canvas: Size; from: Area; to: Area }
type Size = { width: number; height: number }
type Area = Size & { x: number; y: number }

/** The first request brings the file, and is answered with a copy of that size. */
export type PictureRequest = { file: Blob; copy: Size } | { part: PicturePart; turn: number }
export type PictureAnswer = { copy: ImageBitmap } | { part: ImageBitmap; turn: number } | { failed: string }

let file = new Blob()
/** It takes four bytes a pixel, and is held only once somebody looks closely. */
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
    // On the graphics card the whole picture would have to be sent there first.
    const context = drawn.getContext('2d', { willReadFrequently: true })
    context?.drawImage(await whole, from.x, from.y, from.width, from.height, to.x, to.y, to.width, to.height)
    const part = drawn.transferToImageBitmap()
    answer({ part, turn: data.turn }, part)
  } catch (error) {
    // Without its own pixels a picture is still shown by its copy.
    if ('file' in data) answer({ failed: String(error) })
  }
}
