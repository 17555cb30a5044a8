/*
 * Reads a drawing's text, renders it to an image blob and hands the blob's URL to the image
 * viewer. The query holds the URL, and an effect revokes it when it is replaced or the component
 * goes away. Failures are thrown while rendering, so an error boundary above has to show them.
 */
import { exportToBlob } from '@excalidraw/excalidraw'
import { useQuery } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import { ImageViewer } from '../../../common/pictures/image-viewer.tsx'
import { FileLoading } from '../../../common/pictures/file-loading.tsx'
import { BrokenDrawingError } from '../viewers/states/viewer-errors.ts'
import { useFileText } from '../viewers/text/use-file-text.tsx'
import { useTheme } from '../../../common/base/theme-provider.tsx'
import { isOwnPicture, readDiskScene } from './restore.ts'
import type { Scene } from './scene/read.ts'

type DrawingPictureProps = { controlsInto: HTMLElement | null; filename: string; url: string }

/** A read-only view of a drawing. It is rendered once, and then shown like any other picture. */
export function DrawingPicture({ controlsInto, filename, url }: DrawingPictureProps) {
  const { resolvedTheme } = useTheme()
  const { data: text, error: unread } = useFileText({ url })
  // The key includes the theme, so switching it renders a new picture. A cached URL would be dead
  // once revoked, so the result isn't kept after its last use.
  const { data: picture, error } = useQuery({
    enabled: text !== undefined,
    gcTime: 0,
    queryKey: ['drawing-picture', url, resolvedTheme],
    retry: false,
    staleTime: Infinity,
    // No scene throws, a scene without elements gives an empty string, and any other gives a blob
    // URL. That leaves `undefined` to mean still loading.
    async queryFn() {
      const scene = readDiskScene(text ?? '')
      if (!scene) throw new BrokenDrawingError()
      return scene.elements.length ? URL.createObjectURL(await pictureOf(scene, resolvedTheme === 'dark')) : ''
    },
  })
  useEffect(() => (picture ? () => URL.revokeObjectURL(picture) : undefined), [picture])
  // Holds the URL that failed rather than a flag, so a failure doesn't carry over to the next
  // picture.
  const [failed, setFailed] = useState<string>()
  if (unread ?? error) throw unread ?? error
  if (picture === undefined) return <FileLoading />
  if (!picture) return <p className="grid size-full place-items-center p-6 text-sm text-muted-foreground">This drawing is empty.</p>
  if (failed === picture) throw new Error('The drawing could not be drawn')
  return <ImageViewer controlsInto={controlsInto} file={{ filename, url: picture }} onError={() => setFailed(picture)} />
}

/** Looks sharp on a high-resolution screen. Very large drawings use less, to save memory. */
const SCALE = 2
const MOST_PIXELS = 24_000_000
const LONGEST_SIDE = 8000

function pictureOf({ elements, files, settings }: Scene, isDark: boolean): Promise<Blob> {
  const given = {
    appState: { ...settings, exportBackground: true, exportWithDarkMode: isDark },
    elements,
    files: Object.fromEntries(Object.entries(files).filter(([, file]) => isOwnPicture(file))),
    exportPadding: 24,
    getDimensions(width: number, height: number) {
      // The smallest of three limits wins. A drawing of 10000 by 6000 is allowed 0.8 by its
      // longest side but about 0.63 by its pixels, so it becomes about 6325 by 3795.
      const scale = Math.min(SCALE, Math.sqrt(MOST_PIXELS / (width * height)), LONGEST_SIDE / Math.max(width, height))
      return { width: width * scale, height: height * scale, scale }
    },
  }
  return exportToBlob(given as unknown as Parameters<typeof exportToBlob>[0])
}
