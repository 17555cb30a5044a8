import { toast } from '../../kit/ui/toast/index.ts'

/** Copies a picture to the clipboard as an image. After an error, tells the person and throws, so that a button doesn't confirm it. */
export async function copyImage(src: string): Promise<void> {
  try {
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': pngOf(src) })])
  } catch (cause) {
    toast.error('Couldn’t copy the image', { cause })
    throw cause
  }
}

/** PNG is the only format that every clipboard accepts. */
async function pngOf(src: string): Promise<Blob> {
  // An element also reads drawings. Without the file's own bytes, the canvas couldn't be read.
  const answer = await fetch(src)
  if (!answer.ok) throw new Error(answer.statusText)
  const address = URL.createObjectURL(await answer.blob())
  try {
    const picture = new Image()
    picture.src = address
    await picture.decode()
    const canvas = new OffscreenCanvas(picture.naturalWidth, picture.naturalHeight)
    canvas.getContext('2d')?.drawImage(picture, 0, 0)
    return await canvas.convertToBlob({ type: 'image/png' })
  } finally {
    URL.revokeObjectURL(address)
  }
}
