import { type CSSProperties, type ReactNode, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { extensionOf } from '@tesselwick/shared/file-extensions.ts'
import { PAGE_ASPECT } from '../../../shared/app-files.ts'
import { cn } from '../../kit/tools/cn.ts'
import { FileTypeIcon } from './file-type-icon.tsx'
import { useSeenSrc } from './seen-src.ts'

/** The properties of a listed file that its visual needs. */
type VisualFile = {
  name: string
  contentType?: string
  previewImageUrl?: string
  /** The preview is a program's icon, not a picture of the file's content. */
  previewIsIcon?: boolean
  previewAspectRatio?: number
}

/** A picture that loads this soon after its thumbnail appears isn't faded in. */
const INSTANT_REVEAL_MS = 80

/** Previews that this window has shown. */
const revealedPreviewImageUrls = new Set<string>()
/** Previews that failed to load last time. While they are tried again, the generic page is shown instead of empty space. */
const lackingPreviewImageUrls = new Set<string>()

type FileVisualProps = {
  className?: string
  file: VisualFile
  /** Shown instead of the generic page if the file has no picture. */
  generic?: ReactNode
  /** The ratio of width to height until the picture has loaded. */
  pageAspect?: number
}

/** A small view of a file: its picture once that has loaded, or else a page with the icon of its type. Set its width with `className`. */
export function FileVisual({ className, file, generic, pageAspect = PAGE_ASPECT }: FileVisualProps) {
  const url = file.previewImageUrl || undefined
  const { ref, src } = useSeenSrc(url)
  const { hasFailed, onError, onLoad, revealed } = useReveal(url)
  const isRevealed = revealed !== undefined
  // The current picture stays until the file's next one has loaded.
  const drawn = src ?? revealed
  const shape = useFileAspectRatio(file)
  const plain = generic ?? <FileGenericPreview file={file} />
  const isPicture = url !== undefined && !hasFailed
  return (
    <span
      className={cn(
        'relative block shrink-0 overflow-clip rounded-xs',
        !(isPicture && file.previewIsIcon) && 'shadow-xs dark:brightness-[0.88]',
        className,
      )}
      data-file-visual
      ref={ref}
      style={{ aspectRatio: (isPicture && shape) || pageAspect }}
    >
      {(!isPicture || (!isRevealed && lackingPreviewImageUrls.has(url))) && plain}
      {isPicture && drawn && (
        <img
          alt=""
          className={cn('relative size-full object-contain', !isRevealed && 'opacity-0')}
          decoding="async"
          draggable={false}
          onError={onError}
          onLoad={({ currentTarget }) => drawn === url && onLoad(currentTarget)}
          src={drawn}
        />
      )}
      {isPicture && (
        <FileThumbnailWaiting isWaiting={!isRevealed}>
          {plain}
          {!isRevealed && src && <FileThumbnailLoadingOverlay />}
        </FileThumbnailWaiting>
      )}
    </span>
  )
}

/** Whether a thumbnail's picture can be shown, and the event handlers that find out. */
function useReveal(url: string | undefined) {
  const [revealed, setRevealed] = useState(() => (url && revealedPreviewImageUrls.has(url) ? url : undefined))
  const [failed, setFailed] = useState<string>()
  const appearedAt = useRef(0)
  const frame = useRef(0)
  useEffect(() => {
    appearedAt.current = performance.now()
    return () => cancelAnimationFrame(frame.current)
  }, [url])
  const onError = () => {
    if (url) lackingPreviewImageUrls.add(url)
    setFailed(url)
  }
  const onLoad = (image: HTMLImageElement) => {
    if (!url) return
    if (!image.naturalWidth || !image.naturalHeight) {
      onError()
      return
    }
    setFailed(undefined)
    lackingPreviewImageUrls.delete(url)
    recordNaturalAspectRatio(url, image)
    revealedPreviewImageUrls.add(url)
    cancelAnimationFrame(frame.current)
    if (performance.now() - appearedAt.current < INSTANT_REVEAL_MS) setRevealed(url)
    // The picture must be painted invisibly once, or there is no transition.
    else frame.current = requestAnimationFrame(() => (frame.current = requestAnimationFrame(() => setRevealed(url))))
  }
  return {
    hasFailed: url !== undefined && failed === url,
    onError,
    onLoad,
    /** The picture to show: this file's, or the previous one. */
    revealed: url && revealed,
  }
}

/**
 * A file's ratio of width to height. Undefined until its picture has loaded. When the file changes, the ratio stays until the next picture
 * has loaded.
 */
function useFileAspectRatio({ previewAspectRatio, previewImageUrl }: VisualFile): number | undefined {
  const known = useNaturalAspectRatio(previewImageUrl) ?? previewAspectRatio
  const [last, setLast] = useState(known)
  if (known !== undefined && known !== last) setLast(known)
  return previewImageUrl ? (known ?? last) : undefined
}

/** Covers a thumbnail until its picture has loaded. Its content appears after a delay, so that a short wait shows nothing. */
const FileThumbnailWaiting = ({ children, isWaiting }: { children?: ReactNode; isWaiting: boolean }) => (
  <span
    aria-hidden
    className={cn(
      'absolute inset-0 transition-opacity duration-160 ease-[cubic-bezier(0.22,1,0.36,1)] motion-reduce:transition-none',
      !isWaiting && 'pointer-events-none opacity-0',
    )}
  >
    <span className="absolute inset-0 transition-opacity delay-300 duration-300 starting:opacity-0">{children}</span>
  </span>
)

const FileThumbnailLoadingOverlay = () => (
  <span aria-hidden className="absolute inset-0 transition-opacity delay-300 duration-300 starting:opacity-0">
    <span className="absolute inset-0 animate-pulse bg-background/55 motion-reduce:animate-none" />
  </span>
)

/**
 * A class that gives elements on a white background the light theme's colours in both themes. Such a background also has the attribute
 * `data-file-system-on-light`.
 */
export const ON_LIGHT = 'light'

/** The view of a file without a picture: a page with its extension and the icon of its type. The page is white in both themes. */
export function FileGenericPreview({
  file: { contentType, name },
  width,
}: {
  file: Pick<VisualFile, 'contentType' | 'name'>
  /** The width in pixels, if known. The page then doesn't have to be measured, which is noticeable with hundreds of tiles. */
  width?: number
}) {
  const extension = name.lastIndexOf('.') > 0 ? extensionOf(name) : ''
  return (
    <span
      className={cn(ON_LIGHT, 'absolute inset-0 flex flex-col items-center justify-center gap-[6%] bg-white', !width && '@container')}
      data-file-system-on-light
      data-slot="file-generic-preview"
    >
      <FileTypeIcon className="size-1/3 min-h-4 min-w-4" contentType={contentType} fileName={name} />
      {extension && (
        <span
          className="max-w-full truncate px-[6%] text-[min(0.625rem,18cqw)]/none font-semibold text-muted-foreground uppercase"
          style={width ? { fontSize: Math.min(10, 0.18 * width) } : undefined}
        >
          {extension}
        </span>
      )}
    </span>
  )
}

/** In rem. */
type Box = { width: number; height: number }

type FittedFileVisualProps = FileVisualProps & {
  /** The space that the visual fills as far as its shape allows. */
  box: Box
  /** Sets the width while the shape is unknown. */
  pageClassName?: string
}

/** A file's visual in the largest size that fits into a box. */
export function FittedFileVisual({ box, className, file, generic, pageClassName }: FittedFileVisualProps) {
  const shape = useFileAspectRatio(file)
  const style: CSSProperties = shape === undefined ? {} : { width: `${fittedWidth(box, shape)}rem` }
  return (
    <span className={cn('block', shape === undefined && pageClassName)} style={style}>
      <FileVisual className={cn('w-full', className)} file={file} generic={generic} pageAspect={PAGE_ASPECT} />
    </span>
  )
}

const fittedWidth = ({ height, width }: Box, shape: number): number => Math.min(width, height * shape)

/** The ratio of width to height of every picture that this window has loaded. */
const naturalAspectRatios = new Map<string, number>()
const readers = new Set<() => void>()

function subscribeToNaturalAspectRatios(onChange: () => void): () => void {
  readers.add(onChange)
  return () => readers.delete(onChange)
}

function recordNaturalAspectRatio(url: string, { naturalHeight, naturalWidth }: HTMLImageElement): void {
  if (naturalAspectRatios.has(url)) return
  naturalAspectRatios.set(url, naturalWidth / naturalHeight)
  for (const reader of readers) reader()
}

/** A picture's ratio of width to height, once it has been loaded anywhere in the window. */
const useNaturalAspectRatio = (previewImageUrl: string | undefined): number | undefined =>
  useSyncExternalStore(subscribeToNaturalAspectRatios, () => (previewImageUrl ? naturalAspectRatios.get(previewImageUrl) : undefined))
