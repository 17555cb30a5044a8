import { getComputerFileUrl } from '../../../../../shared/app-files.ts'
import { useTranscriptHostPaths } from '../../../../common/files/use-host-paths.ts'
import { toast } from '../../../../kit/ui/toast/index.ts'

/** A picture in a chat. `modifiedAt` is the time when the tool wrote it, if known. */
export type ChatImage = { filePath: string; modifiedAt?: number }

/** The URL of a chat's picture. "" until its path is known. The URL changes when the picture is written again. */
export function useChatImageSrc(id: string | undefined, filePath?: string, modifiedAt?: number): string {
  const hostPath = useChatImagePlace(id, filePath)
  return hostPath ? getComputerFileUrl({ hostPath, version: modifiedAt }) : ''
}
/** The path of a chat's picture on this computer. */
export function useChatImagePlace(id: string | undefined, filePath: string | undefined): string | undefined {
  const places = useTranscriptHostPaths(filePath === undefined ? NONE : [filePath], id)
  return (filePath !== undefined && places[filePath]) || undefined
}
const NONE: readonly string[] = []

/** Copies a picture to the clipboard as an image. After an error, tells the person and throws, so that the button doesn't confirm it. */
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
  const answer = await fetch(src)
  if (!answer.ok) throw new Error(answer.statusText)
  const picture = await createImageBitmap(await answer.blob())
  const canvas = new OffscreenCanvas(picture.width, picture.height)
  canvas.getContext('2d')?.drawImage(picture, 0, 0)
  picture.close()
  return canvas.convertToBlob({ type: 'image/png' })
}
