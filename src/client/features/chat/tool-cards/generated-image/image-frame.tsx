/*
 * Shows chat pictures as previews, finished results and source thumbnails, with buttons to open
 * and copy a result. Paths and times are turned into URLs by `useChatImageSrc`, which gives ""
 * while the path is unknown. Load failures are remembered by URL, not as a flag, so a picture that
 * is written again gets a new attempt. Previews and results use the same frame of fixed height, so
 * the card doesn't jump when one replaces the other.
 */
import { Copy, Image, Maximize2 } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { nameOfPath } from '../../../../../shared/host-path.ts'
import { copyImage } from '../../../../common/pictures/copy-image.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { useFileDrag } from '../../../../common/files/drag/file-drag.ts'
import { ConfirmedIconButton } from '../../../../kit/ui/confirmed-icon-button.tsx'
import { IconButton } from '../../../../kit/ui/icon-button.tsx'
import { useOpenGestures } from '../../../../kit/tools/open-gestures.ts'
import { ShimmerSweep } from '../../../../kit/ui/shimmer-sweep.tsx'
import { formatClock, useNow } from '../../transcript/time.ts'
import { ToolCardActions } from '../tool-card/tool-card.tsx'
import { useChatImagePlace, useChatImageSrc, type ChatImage } from './chat-image.ts'
import { ImageWaitBloom } from './image-wait-bloom.tsx'

type OfChat = { /** The chat's id. */ id?: string }

/** The space for a picture, which is reserved as soon as it is requested. Previews and the result replace each other in it. */
const ImageFrame = ({ children }: { children: ReactNode }) => (
  <div className="relative h-72 overflow-clip bg-muted" data-slot="image-frame">
    {children}
  </div>
)

/** A finished picture. Pressing it opens it large. */
export const GeneratedImage = ({ filePath, id, modifiedAt }: ChatImage & OfChat) => (
  <ImageFrame>
    <PressablePicture
      className="size-full"
      fallback={
        <span className="flex size-full flex-col items-center justify-center gap-2 text-xs text-muted-foreground">
          <PictureGlyph size={24} />
          Image not available
        </span>
      }
      filePath={filePath}
      id={id}
      modifiedAt={modifiedAt}
    />
  </ImageFrame>
)

/** A picture that the request was based on. */
export const SourceThumbnail = (image: ChatImage & OfChat) => (
  <PressablePicture
    className="h-14 rounded-xs"
    fallback={
      <span className="grid size-14 place-items-center rounded-xs bg-muted">
        <PictureGlyph size={20} />
      </span>
    }
    {...image}
  />
)

/**
 * `className` only reaches the button. The fallback replaces that button, so it must bring its own
 * size.
 */
type PressablePictureProps = ChatImage & OfChat & { className: string; fallback: ReactNode }

/** A clickable picture. If it can't be loaded, shows the fallback, until there is a new version. */
function PressablePicture({ className, fallback, filePath, id, modifiedAt }: PressablePictureProps) {
  const src = useChatImageSrc(id, filePath, modifiedAt)
  const gestures = useOpenGestures({ kind: 'path', path: filePath, ...(id !== undefined && { chatId: id }) })
  const hostPath = useChatImagePlace(id, filePath)
  const drag = useFileDrag(hostPath === undefined ? undefined : { hostPath })
  // The URL that couldn't be loaded. If the version with `modifiedAt` 1000 fails, a later 2000
  // gives another URL, the comparison below no longer matches, and the picture is tried again.
  const [failed, setFailed] = useState<string>()
  // This must stay below the hooks, which React needs in the same order in each render. While the
  // path is unknown, `src` is "" and `failed` is undefined, so an empty button is shown and not
  // the fallback.
  if (failed === src) return fallback
  const name = nameOfPath(filePath)
  return (
    <button className={cn('block cursor-zoom-in focus-visible:-outline-offset-3', className)} type="button" {...gestures} {...drag}>
      {src && (
        <img alt={name} className="size-full object-contain" draggable={false} onError={() => setFailed(src)} src={src} title={name} />
      )}
    </button>
  )
}

/**
 * A picture in the making: the latest preview, or an animated light before there is one. A newer preview replaces it once it has loaded.
 */
export function StreamingImagePreview({ id, image }: OfChat & { image?: ChatImage }) {
  const src = useChatImageSrc(id, image?.filePath, image?.modifiedAt)
  // The URL of the last preview that has loaded. With A drawn and B arriving, a hidden image loads
  // B while A stays visible. Its `onLoad` then moves B here, and the hidden image goes away
  // because `src` equals `drawn`. If B fails, A remains.
  const [drawn, setDrawn] = useState('')
  // Also keeps the hidden image from being mounted again for a URL that failed. The skeleton only
  // appears if nothing has been drawn yet.
  const [failed, setFailed] = useState<string>()
  return (
    <ImageFrame>
      {drawn ? (
        <>
          <img alt="Generating preview" className="size-full object-contain" src={drawn} />
          <span aria-hidden className="pointer-events-none absolute inset-0 animate-pulse inset-ring-2 inset-ring-ring/50" />
        </>
      ) : src && failed === src ? (
        <PreviewSkeleton />
      ) : (
        <ImageWaitBloom fallback={<PreviewSkeleton />} />
      )}
      {src && src !== drawn && src !== failed && (
        <img alt="" hidden onError={() => setFailed(src)} onLoad={() => setDrawn(src)} src={src} />
      )}
      <GeneratingPill />
    </ImageFrame>
  )
}

/**
 * Used when the first preview fails to load, and in place of the animated light when WebGL can't
 * draw it.
 */
const PreviewSkeleton = () => (
  <span className="grid size-full animate-pulse place-items-center bg-muted">
    <PictureGlyph size={24} />
  </span>
)

/**
 * `absoluteStrokeWidth` keeps the lines equally thick at both sizes, 20 and 24.
 */
const PictureGlyph = ({ size }: { size: number }) => (
  <Image absoluteStrokeWidth aria-hidden className="text-muted-foreground opacity-60" size={size} strokeWidth={1.5} />
)

/** Shorter waits don't show a clock. */
const CLOCK_AFTER_MS = 3000

function GeneratingPill() {
  const now = useNow(1000)
  // Only the first render sets this, so it stays at the time of mounting, and mounting again
  // restarts the count. After 2000 ms only the word is shown, from 3000 ms on also the clock.
  const [startedAt] = useState(now)
  return (
    <span className="absolute bottom-2 left-2 flex items-center gap-1.5 rounded-full bg-popover/80 px-2 py-0.5 text-2xs font-medium inset-ring inset-ring-border backdrop-blur-sm">
      <span className="shiny-text">
        Generating
        <ShimmerSweep text="Generating" />
      </span>
      {now - startedAt >= CLOCK_AFTER_MS && (
        <span className="text-[10px] font-normal text-muted-foreground tabular-nums">{formatClock(now - startedAt)}</span>
      )}
    </span>
  )
}

const ACTION_CLASS_NAME = 'size-5 p-0 text-muted-foreground hover:text-foreground'

export function ImageActions({ filePath, id, modifiedAt }: ChatImage & OfChat) {
  // While this is "", the copy button is disabled, so `copyImage` isn't called without a URL.
  const src = useChatImageSrc(id, filePath, modifiedAt)
  const { onClick } = useOpenGestures({ kind: 'path', path: filePath, ...(id !== undefined && { chatId: id }) })
  return (
    <ToolCardActions>
      <IconButton className={ACTION_CLASS_NAME} icon={Maximize2} onClick={onClick} tooltip="Open" />
      <ConfirmedIconButton
        className={ACTION_CLASS_NAME}
        disabled={!src}
        icon={Copy}
        onClick={() => copyImage(src)}
        successTooltip="Copied!"
        tooltip="Copy image"
      />
    </ToolCardActions>
  )
}
