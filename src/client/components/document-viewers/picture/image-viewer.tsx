import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { useImagePanzoom } from '../../../hooks/use-image-panzoom/use-image-panzoom.ts'
import { isZoomedIn } from '../../../hooks/use-image-panzoom/panzoom-view.ts'
import { cn } from '../../../lib/cn.ts'
import { useHasWaited } from '../../ui/delayed.tsx'
import type { FileRef } from '../registry/types.ts'
import { FileLoading } from '../states/file-loading.tsx'
import { ZoomLevelMenu, ZoomStepperControl } from '../toolbar/zoom-controls.tsx'
import { holdPictureBefore, useDrawnPicture } from './drawn-picture.ts'
import { LARGE_PIXELS, LargePicture } from './large-picture.tsx'

const IMAGE_PANZOOM_VIEWPORT_CLASS = 'image-panzoom-viewport'
/** Most pictures are there sooner, and need no smaller one in their place. */
const PREVIEW_AFTER_MS = 120
/** So long the picture before may stand for the next one. */
const BEFORE_MS = 500

type ImageViewerProps = {
  /** Where the zoom's controls go. */
  controlsInto?: HTMLElement | null
  file: Pick<FileRef, 'filename' | 'url'> & { hostPath?: string }
  /** The picture can't be shown. */
  onError: () => void
  /** A smaller picture of the file: it stands in while the file loads, and for one that the browser can't read. */
  previewUrl?: string
}

/** A picture, fitted into its pane, to be zoomed and moved. Callers key it by the file's path. */
export function ImageViewer({ controlsInto, file: { filename, url: newest }, onError, previewUrl }: ImageViewerProps) {
  const { follow, pane, paneRef, panzoom, pictureRef, shown } = useImagePanzoom()
  const [unread, setUnread] = useState<string>()
  const [isDrawn, setDrawn] = useState(false)
  const url = useWholeVersion(newest, isDrawn)
  const src = unread === url && previewUrl ? previewUrl : url
  const [large, setLarge] = useState<{ url: string; width: number; height: number }>()
  const isLarge = large?.url === src
  // After a large picture its next version is not known to be a smaller one until it has loaded.
  const isHidden = !isDrawn || (large !== undefined && !isLarge)
  useDrawnPicture(isLarge ? previewUrl : src, isDrawn)
  const isSlow = useHasWaited(PREVIEW_AFTER_MS)
  const isBeforeOver = useHasWaited(BEFORE_MS)
  const [isPreviewThere, setPreviewThere] = useState(false)
  // A drawing has no pixels: it is drawn anew at each size, where a photo is moved as it is.
  const isVector = /\.svgz?$/i.test(filename)

  async function reveal(picture: HTMLImageElement) {
    const { naturalHeight: height, naturalWidth: width } = picture
    if (width * height > LARGE_PIXELS && !isVector) {
      setDrawn(false)
      setLarge({ height, url: src, width })
      return
    }
    setLarge(undefined)
    // One that the browser can't decode is drawn as far as it goes.
    await picture.decode().catch(() => undefined)
    if (!picture.isConnected) return
    setDrawn(true)
    panzoom.current?.measure()
  }

  return (
    <div
      aria-label={filename}
      className={cn(
        IMAGE_PANZOOM_VIEWPORT_CLASS,
        'absolute inset-0 grid touch-none grid-cols-[minmax(0,1fr)] grid-rows-[minmax(0,1fr)] place-items-center overflow-clip bg-muted p-4 outline-none select-none',
        // Over the picture: the ring of the keyboard's focus, and what dims it in the dark. A filter would have it drawn anew with each move.
        'after:pointer-events-none after:absolute after:inset-0 after:z-1 focus-visible:after:inset-ring-3 focus-visible:after:inset-ring-ring/50 dark:after:bg-black/12',
        shown && shown.canPan && 'cursor-grab active:cursor-grabbing',
        shown && !shown.canPan && (shown.actualScale ?? 0) > 1.01 && '[&>[data-picture]]:cursor-zoom-in',
      )}
      ref={paneRef}
      role="group"
      tabIndex={0}
    >
      {!isDrawn && !isPreviewThere && !isBeforeOver && (
        <img alt="" className={STANDS_IN} decoding="sync" draggable={false} ref={holdPictureBefore} />
      )}
      {!isDrawn && isSlow && previewUrl && src !== previewUrl && (
        <img
          alt=""
          className={cn(STANDS_IN, 'size-full object-contain', !isPreviewThere && 'opacity-0')}
          draggable={false}
          onLoad={() => setPreviewThere(true)}
          src={previewUrl}
        />
      )}
      {!isDrawn && !isPreviewThere && (
        <div className="col-start-1 row-start-1 size-full">
          <FileLoading />
        </div>
      )}
      {isLarge ? (
        <LargePicture
          {...large}
          className={cn(PICTURE, !isDrawn && 'opacity-0')}
          follow={follow}
          key={src}
          name={filename}
          onSettled={(isThere) => (isThere ? setDrawn(true) : onError())}
          pane={pane}
          ref={pictureRef}
        />
      ) : (
        <img
          alt={filename}
          className={cn(PICTURE, !isVector && 'will-change-transform', isHidden && 'invisible')}
          data-picture
          draggable={false}
          onError={() => (src === url && previewUrl ? setUnread(url) : onError())}
          onLoad={({ currentTarget }) => void reveal(currentTarget)}
          ref={pictureRef}
          src={src}
        />
      )}
      {controlsInto &&
        shown &&
        createPortal(
          <ZoomStepperControl
            canZoomIn={shown.scale < shown.maxScale}
            canZoomOut={shown.scale > 1}
            onZoomIn={() => panzoom.current?.step('in')}
            onZoomOut={() => panzoom.current?.step('out')}
            readout={
              shown.actualScale !== undefined && (
                <ZoomLevelMenu
                  compact
                  fitLabel="Fit to window"
                  isFit={!isZoomedIn({ ...shown, x: 0, y: 0 })}
                  max={shown.maxScale / shown.actualScale}
                  min={1 / shown.actualScale}
                  onFit={() => panzoom.current?.fit()}
                  onSelect={(level) => panzoom.current?.zoomTo(level * shown.actualScale!)}
                  zoom={shown.scale / shown.actualScale}
                />
              )
            }
            size="sm"
          />,
          controlsInto,
        )}
    </div>
  )
}

const PICTURE = 'col-start-1 row-start-1 max-h-full max-w-full dark:bg-gray-200'
const STANDS_IN = 'pointer-events-none col-start-1 row-start-1 max-h-full max-w-full'

/** A version that can't be read may be half written: it counts once the file has been left alone for so long. */
const HALF_WRITTEN_MS = 3000

/** Which of a picture's versions to draw: the newest that has come whole. `isDrawn` is whether there is one to stay with until then. */
function useWholeVersion(url: string, isDrawn: boolean): string {
  const [whole, setWhole] = useState(url)
  const isNext = isDrawn && whole !== url
  useEffect(() => {
    if (!isNext) return undefined
    const picture = new Image()
    const gone = new AbortController()
    const { signal } = gone
    let wait: ReturnType<typeof setTimeout> | undefined
    picture.addEventListener('load', () => setWhole(url), { signal })
    picture.addEventListener('error', () => (wait = setTimeout(() => setWhole(url), HALF_WRITTEN_MS)), { signal })
    picture.src = url
    return () => {
      gone.abort()
      clearTimeout(wait)
    }
  }, [isNext, url])
  if (!isDrawn && whole !== url) setWhole(url)
  return isDrawn ? whole : url
}
