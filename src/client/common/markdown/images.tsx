import { Image as ImageGlyph, ImageOff } from 'lucide-react'
import { useContext, useState, type ComponentProps } from 'react'
import { useImageArrival } from '../../kit/hooks/use-image-arrival.ts'
import { cn } from '../../kit/tools/cn.ts'
import { useReleaseAutoScroll } from '../../kit/tools/transcript-scroll.ts'
import { ChipBody, ChipButton, INLINE_CHIP_CLASS_NAME, INLINE_CHIP_ICON_CLASS_NAME } from '../links/chip.tsx'
import { LinkDestination } from '../links/link-destination.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../kit/ui/tooltip.tsx'
import { late } from '../../kit/ui/late.tsx'
import { hostPathOfComputerFileUrl } from '../../../shared/app-files.ts'
import { lastingAddress } from '../../../shared/lasting-addresses.ts'
import { FilePiecesContext, HeldPicturesContext, IsInLinkContext, MarkdownSurfaceContext } from './contexts.ts'
import { FileLink } from './file-link.tsx'
import { chatFilePathFromImageSrc, isImageKindAllowed, resolveImageSource } from './image-policy.ts'

const LargeImage = late(async () => (await import('./large-image.tsx')).LargeImage)

/** A picture in a text. It is loaded only if the surface allows it. */
export function MarkdownImage({ alt = '', className, src = '', ...props }: ComponentProps<'img'>) {
  const { documentUrl, hideImages, imageKinds } = useContext(MarkdownSurfaceContext)
  const { FileImage } = useContext(FilePiecesContext)
  const held = useContext(HeldPicturesContext).get(src)
  // An icon that was copied from the app together with a link.
  if (lastingAddress(src) === undefined) return null
  const { kind, source } = resolveImageSource(src, documentUrl)
  if (!isImageKindAllowed(kind, imageKinds)) {
    if (hideImages) return null
    if (kind === 'remote' && !imageKinds) return <RemoteImage alt={alt} source={source} />
    return <BlockedImage alt={alt} source={source} />
  }
  const path = documentUrl === undefined ? chatFilePathFromImageSrc(src) : undefined
  if (path === undefined) return <OpenableImage {...props} alt={alt} className={className} src={held ?? source} />
  return FileImage ? <FileImage alt={alt} path={path} /> : <FileLink path={path}>{alt || path}</FileLink>
}

/** A picture that appears only once it has loaded completely, so that a large one doesn't fill in from the top. */
export function ArrivingImage({ alt, className, onError, src, ...props }: ComponentProps<'img'>) {
  const { attach, className: arriving, onLoad } = useImageArrival(src)
  const [hasFailed, setFailed] = useState(false)
  return (
    <img
      {...props}
      alt={alt}
      // After an error, the alternative text must be visible.
      className={cn(!hasFailed && arriving, className)}
      // Otherwise a file's picture couldn't be copied. Other hosts don't allow this.
      crossOrigin={hostPathOfComputerFileUrl(src ?? '') === undefined ? undefined : 'use-credentials'}
      onError={(event) => {
        setFailed(true)
        onError?.(event)
      }}
      onLoad={onLoad}
      ref={attach}
      src={src}
    />
  )
}

/** A picture that opens large when clicked. Inside a link, a click follows the link. */
function OpenableImage({ alt = '', src = '', ...props }: ComponentProps<'img'>) {
  const [isOpen, setOpen] = useState(false)
  const releaseAutoScroll = useReleaseAutoScroll()
  const image = <ArrivingImage {...props} alt={alt} src={src} />
  if (useContext(IsInLinkContext)) return image
  const open = () => {
    releaseAutoScroll()
    setOpen(true)
  }
  return (
    <>
      <button
        aria-label={alt ? undefined : 'Image'}
        className="inline-block max-w-full cursor-zoom-in align-bottom"
        onClick={open}
        type="button"
      >
        {image}
      </button>
      {isOpen && <LargeImage alt={alt} onOpenChange={setOpen} src={src} />}
    </>
  )
}

/** Shown in place of a picture that isn't loaded. */
function BlockedImage({ alt, source }: { alt: string; source: string }) {
  return (
    <span className={cn(INLINE_CHIP_CLASS_NAME, 'text-muted-foreground')} title={source.startsWith('data:') ? undefined : source}>
      <ChipBody icon={<ImageOff absoluteStrokeWidth className={INLINE_CHIP_ICON_CLASS_NAME} strokeWidth={1.5} />}>
        {alt || 'Image not shown'}
      </ChipBody>
    </span>
  )
}

/** A picture on another computer. It is requested only when the person asks for it. */
function RemoteImage({ alt, source }: { alt: string; source: string }) {
  const [state, setState] = useState<'asked' | 'failed' | 'waiting'>('waiting')
  const releaseAutoScroll = useReleaseAutoScroll()
  const address = source.startsWith('//') ? `https:${source}` : source
  if (state === 'asked') return <OpenableImage alt={alt} onError={() => setState('failed')} referrerPolicy="no-referrer" src={address} />
  if (state === 'failed') return <BlockedImage alt={`Couldn’t load ${alt || 'the image'}`} source={address} />
  const show = () => {
    releaseAutoScroll()
    setState('asked')
  }
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <ChipButton onActivate={show}>
          <ChipBody icon={<ImageGlyph absoluteStrokeWidth className={INLINE_CHIP_ICON_CLASS_NAME} strokeWidth={1.5} />}>
            {alt ? `Show “${alt}”` : `Show image from ${URL.parse(address)?.hostname ?? 'the web'}`}
          </ChipBody>
        </ChipButton>
      </TooltipTrigger>
      <TooltipContent>
        <LinkDestination url={address} />
      </TooltipContent>
    </Tooltip>
  )
}
