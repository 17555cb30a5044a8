/*
 * Draws an attached file as a chip with its name, a tooltip, and optional buttons at its end. The
 * callbacks decide what the chip can do: each button appears only if its handler is given, and the
 * name itself is a button only with `onClick`. With a host path, the chip can also be dragged.
 */
import { CornerDownLeft, X } from 'lucide-react'
import { formatBytes } from '@tesselwick/shared/format-bytes.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { useFileDrag } from '../../../common/files/drag/file-drag.ts'
import { PictureMark } from '../composer/attachments/picture-mark.tsx'
import type { OpenGestures } from '../../../kit/tools/open-gestures.ts'
import { Badge } from '../../../kit/ui/badge.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../kit/ui/tooltip.tsx'

/**
 * The gestures are optional, so the same chip works where a file cannot be opened.
 */
type AttachedFilePreviewProps = Partial<OpenGestures> & {
  filename: string
  /** The file's path on this computer. */
  hostPath?: string
  isSelected?: boolean
  mimeType: string
  onPutInMessage?: () => void
  onRemove?: () => void
  /** In bytes. */
  size?: number
  /** The URL of its content, if the window can show it. */
  url?: string
}

/** A file attached to a message, shown by its name. */
export function AttachedFilePreview(props: AttachedFilePreviewProps) {
  // An unknown size becomes 0, and 0 shows no badge, so an empty file looks the same as one of
  // unknown size.
  const { filename, hostPath, isSelected, mimeType, onAuxClick, onClick, onContextMenu, onPutInMessage, onRemove, size = 0, url } = props
  // A plain `span` keeps a chip without a click action out of the tab order. `aria-pressed` and
  // `type` are added only together with `onClick`, as they belong to a button.
  const Label = onClick ? 'button' : 'span'
  // The hook must be called in any case, so a missing path is passed on as undefined instead of
  // skipping the call.
  const drag = useFileDrag(hostPath === undefined ? undefined : { hostPath })
  return (
    <span
      className={cn(
        'inline-flex h-7 max-w-60 items-stretch rounded-md text-sm inset-ring inset-ring-border select-none',
        isSelected ? 'bg-brand-soft' : 'bg-card',
      )}
      data-host-path={hostPath}
      data-slot="attached-file"
      {...drag}
    >
      <Tooltip>
        <TooltipTrigger asChild>
          <Label
            className={cn('flex min-w-0 items-center gap-1.75 rounded-md px-2', onClick && 'transition-colors hover:bg-accent')}
            onAuxClick={onAuxClick}
            onContextMenu={onContextMenu}
            {...(onClick && { 'aria-pressed': isSelected, onClick, type: 'button' as const })}
          >
            <PictureMark filename={filename} picture={mimeType.startsWith('image/') ? url : undefined} />
            <span className="truncate">{filename}</span>
          </Label>
        </TooltipTrigger>
        <TooltipContent>
          {filename}
          {size > 0 && <Badge>{formatBytes(size)}</Badge>}
        </TooltipContent>
      </Tooltip>
      {onPutInMessage && <ChipButton icon={CornerDownLeft} label={`Put ${filename} in the message`} onClick={onPutInMessage} />}
      {onRemove && <ChipButton icon={X} label={`Remove ${filename}`} onClick={onRemove} />}
    </span>
  )
}

/**
 * The icon has no text, so `label` is what a screen reader announces. These buttons are siblings
 * of the name, because HTML does not allow a button inside another.
 */
const ChipButton = ({ icon: Icon, label, onClick }: { icon: typeof X; label: string; onClick: () => void }) => (
  <button
    aria-label={label}
    className="grid w-6.5 shrink-0 place-items-center rounded-md text-muted-foreground hover:text-foreground"
    onClick={onClick}
    type="button"
  >
    <Icon size={12} strokeWidth={2} />
  </button>
)
