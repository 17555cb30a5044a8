import { useCallback, useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { useCopyShortcut } from '../../kit/hooks/use-copy-shortcut.ts'
import { useImagePanzoom } from '../../kit/panzoom/use-image-panzoom.ts'
import { isZoomedIn } from '../../kit/panzoom/panzoom-view.ts'
import { cn } from '../../kit/tools/cn.ts'
import { useHasWaited } from '../../kit/ui/delayed.tsx'
import type { FileRef } from '../files/file-ref.ts'
import { FileLoading } from './file-loading.tsx'
import { ZoomLevelMenu, ZoomStepperControl } from './zoom-controls.tsx'
import { copyImage } from './copy-image.ts'
import { holdPictureBefore, useDrawnPicture } from './drawn-picture.ts'
import { LARGE_PIXELS, LargePicture } from './large-picture.tsx'

const IMAGE_PANZOOM_VIEWPORT_CLASS = 'image-panzoom-viewport'
/** Most pictures load sooner than this, and need no preview. */
const PREVIEW_AFTER_MS = 120
/** How long the previous picture may be shown in place of the next one. */
const BEFORE_MS = 500

const NOTHING_SELECTED = () => false

type ImageViewerProps = {
  /** The element to draw the zoom controls in. */
  controlsInto?: HTMLElement | null
  file: Pick<FileRef, 'filename' | 'url'> & { hostPath?: string }
  onError: () => void
  /** A smaller version of the picture, shown while the file loads or if the browser can't read the file. */
  previewUrl?: string
}

/** Shows a picture fitted to its pane, with zooming and panning. Callers key it by the file's path. */
export function ImageViewer({ controlsInto, file: { filename, url: newest }, onError, previewUrl }: ImageViewerProps) {
  const { follow, pane, paneRef, panzoom, pictureRef, shown } = useImagePanzoom()
  const [unread, setUnread] = useState<string>()
  const [isDrawn, setDrawn] = useState(false)
  const url = useWholeVersion(newest, isDrawn)
  const src = unread === url && previewUrl ? previewUrl : url
  const [large, setLarge] = useState<{ url: string; width: number; height: number }>()
  const isLarge = large?.url === src
  // After a large picture, the next version may be small, which isn't known until it has loaded.
  const isHidden = !isDrawn || (large !== undefined && !isLarge)
  useDrawnPicture(isLarge ? previewUrl : src, isDrawn)
  const onCopy = useCallback(() => {
    void copyImage(src).catch(() => {}) // The person has been told.
    return true
  }, [src])
  // A right-click offers to copy the picture by itself.
  useCopyShortcut({ canCopy: NOTHING_SELECTED, container: pane, onCopy })
  const isSlow = useHasWaited(PREVIEW_AFTER_MS)
  const isBeforeOver = useHasWaited(BEFORE_MS)
  const [isPreviewThere, setPreviewThere] = useState(false)
  // A vector drawing is redrawn at each size. A photo is only scaled.
  const isVector = /\.svgz?$/i.test(filename)

  async function reveal(picture: HTMLImageElement) {
    const { naturalHeight: height, naturalWidth: width } = picture
    if (width * height > LARGE_PIXELS && !isVector) {
      setDrawn(false)
      setLarge({ height, url: src, width })
      return
    }
    setLarge(undefined)
    // If the browser can't fully decode the picture, show the part that it can.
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
        // An overlay with the focus ring and, in dark mode, the dimming. A filter on the picture would make the browser redraw it with
        // every move.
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
                // A narrow row above the picture has no room for both the level and the file's name.
                <span className="@max-sm:hidden">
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
                </span>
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

/** An unreadable version may still be being written. It counts as broken only once the file has been unchanged for this long. */
const HALF_WRITTEN_MS = 3000

/**
 * Picks the version of a picture to draw: the newest one that has loaded completely. `isDrawn` says whether an earlier one can stay until
 * then.
 */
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
