import { type CSSProperties, type ReactNode, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { extensionOf } from '@tesselwick/shared/file-extensions.ts'
import { PAGE_ASPECT } from '../../../shared/app-files.ts'
import { cn } from '../../lib/cn.ts'
import { FileTypeIcon } from './file-type-icon.tsx'
import { useSeenSrc } from './seen-src.ts'

/** What a visual needs of a listed file. */
type VisualFile = {
  name: string
  contentType?: string
  previewImageUrl?: string
  /** The preview is the icon of a program, not a picture of what is in the file. */
  previewIsIcon?: boolean
  previewAspectRatio?: number
}

/** A picture that is there this soon after its thumbnail needs no fade. */
const INSTANT_REVEAL_MS = 80

/** Previews that this window has shown. */
const revealedPreviewImageUrls = new Set<string>()
/** Those that could not be loaded last time: they are tried again, over the plain page and not over nothing. */
const lackingPreviewImageUrls = new Set<string>()

type FileVisualProps = {
  className?: string
  file: VisualFile
  /** Stands for a file that has no picture, in place of a plain page. */
  generic?: ReactNode
  /** The width over the height, until the picture says it. */
  pageAspect?: number
}

/** A file drawn small: its picture as soon as there is one, else a page with the icon of its kind. As wide as `className` says. */
export function FileVisual({ className, file, generic, pageAspect = PAGE_ASPECT }: FileVisualProps) {
  const url = file.previewImageUrl || undefined
  const { ref, src } = useSeenSrc(url)
  const { hasFailed, onError, onLoad, revealed } = useReveal(url)
  const isRevealed = revealed !== undefined
  // What is drawn stays until the file's next picture is there.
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

/** Whether a thumbnail's picture may be seen, and the handlers that find out. */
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
    // The fade begins from what was drawn hidden.
    else frame.current = requestAnimationFrame(() => (frame.current = requestAnimationFrame(() => setRevealed(url))))
  }
  return {
    hasFailed: url !== undefined && failed === url,
    onError,
    onLoad,
    /** The picture to be seen: this file's, or the one before it. */
    revealed: url && revealed,
  }
}

/**
 * A file's shape, its width over its height; nothing while its picture has not told it. A file that changes keeps its shape until its
 * next picture is there.
 */
function useFileAspectRatio({ previewAspectRatio, previewImageUrl }: VisualFile): number | undefined {
  const known = useNaturalAspectRatio(previewImageUrl) ?? previewAspectRatio
  const [last, setLast] = useState(known)
  if (known !== undefined && known !== last) setLast(known)
  return previewImageUrl ? (known ?? last) : undefined
}

/** Lies over a thumbnail until its picture is there. What it holds comes late, so that a short wait shows nothing. */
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

/** Gives what stands on white the light colours in both themes. Such a ground also says so by `data-file-system-on-light`. */
export const ON_LIGHT = 'light'

/** A file without a picture: a white page, in both themes, with the icon of its kind and its extension. */
export function FileGenericPreview({
  file: { contentType, name },
  width,
}: {
  file: Pick<VisualFile, 'contentType' | 'name'>
  /** In pixels, where it is known: the page then needs no measuring, of which hundreds of tiles feel the cost. */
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
  /** The room that the visual fills as far as its shape allows. */
  box: Box
  /** Gives a width while the shape is not known. */
  pageClassName?: string
}

/** A file's visual at the largest size at which its shape fits into a box. */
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

/** The shape of every picture that was loaded in this window: its width over its height. */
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

/** The shape of a picture as soon as it has been loaded anywhere in the window. */
const useNaturalAspectRatio = (previewImageUrl: string | undefined): number | undefined =>
  useSyncExternalStore(subscribeToNaturalAspectRatios, () => (previewImageUrl ? naturalAspectRatios.get(previewImageUrl) : undefined))
