import { getComputerFileUrl } from '../../../../shared/app-files.ts'
import { useTranscriptHostPaths } from '../../../hooks/use-host-paths.ts'
import { toast } from '../../ui/toast/index.ts'

/** A picture of a chat; as the tool wrote it, where it says when. */
export type ChatImage = { filePath: string; modifiedAt?: number }

/** The address of a chat's picture; empty while nobody knows where it lies. One that was written again has another one. */
export function useChatImageSrc(id: string | undefined, filePath?: string, modifiedAt?: number): string {
  const hostPath = useChatImagePlace(id, filePath)
  return hostPath ? getComputerFileUrl({ hostPath, version: modifiedAt }) : ''
}
/** Where a chat's picture lies on this computer. */
export function useChatImagePlace(id: string | undefined, filePath: string | undefined): string | undefined {
  const places = useTranscriptHostPaths(filePath === undefined ? NONE : [filePath], id)
  return (filePath !== undefined && places[filePath]) || undefined
}
const NONE: readonly string[] = []

/** Puts a picture itself on the clipboard, to be pasted into a letter. A failure is told, and thrown for the button. */
export async function copyImage(src: string): Promise<void> {
  try {
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': pngOf(src) })])
  } catch (cause) {
    toast.error('Couldn’t copy the image', { cause })
    throw cause
  }
}

/** The one format that every clipboard takes. */
async function pngOf(src: string): Promise<Blob> {
  const answer = await fetch(src)
  if (!answer.ok) throw new Error(answer.statusText)
  const picture = await createImageBitmap(await answer.blob())
  const canvas = new OffscreenCanvas(picture.width, picture.height)
  canvas.getContext('2d')?.drawImage(picture, 0, 0)
  picture.close()
  return canvas.convertToBlob({ type: 'image/png' })
}
