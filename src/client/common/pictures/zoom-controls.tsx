import { Minus, Plus } from 'lucide-react'
import type { ReactNode } from 'react'
import { WINDOW_MENU_SHORTCUTS } from '../../../shared/shortcuts.ts'
import { steppedZoom, ZOOM_LADDER_PERCENTS } from '../../../shared/zoom.ts'
import { cn } from '../../kit/tools/cn.ts'
import { formatAcceleratorText } from '../../kit/tools/format-accelerator.ts'
import { IconButton } from '../../kit/ui/icon-button.tsx'
import { Button } from '../../kit/ui/button.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuShortcut,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from '../../kit/ui/dropdown-menu.tsx'

/** The zoom range of document viewers, as factors. */
export const MIN_ZOOM = ZOOM_LADDER_PERCENTS[0] / 100
export const MAX_ZOOM = ZOOM_LADDER_PERCENTS[ZOOM_LADDER_PERCENTS.length - 1] / 100

const FIT = 'fit'
const percentOf = (zoom: number) => Math.round(zoom * 100)

type Fit = {
  /** Left out where fitting isn't possible. */
  onFit?: () => void
  isFit?: boolean
  /** The name of the fitted zoom in the menu. */
  fitLabel?: string
}

type ViewerZoomControlProps = Fit & { max?: number; min?: number; onZoomChange: (zoom: number) => void; zoom: number }

/** The zoom controls of a document: zoom out, the level with its menu, zoom in. `zoom` is a factor. */
export function ViewerZoomControl({ max = MAX_ZOOM, min = MIN_ZOOM, onZoomChange, zoom, ...fit }: ViewerZoomControlProps) {
  const step = (direction: 'in' | 'out') => onZoomChange(steppedZoom({ direction, factor: zoom, max, min }))
  return (
    <ZoomStepperControl
      canZoomIn={zoom < max}
      canZoomOut={zoom > min}
      onZoomIn={() => step('in')}
      onZoomOut={() => step('out')}
      readout={<ZoomLevelMenu compact max={max} min={min} onSelect={onZoomChange} zoom={zoom} {...fit} />}
      size="sm"
    />
  )
}

type ZoomStepperControlProps = {
  canZoomIn: boolean
  canZoomOut: boolean
  className?: string
  onZoomIn: () => void
  onZoomOut: () => void
  /** Shown between the two buttons. */
  readout: ReactNode
  /** "sm" fits a toolbar. */
  size?: 'default' | 'sm'
  /** Negative in a menu, whose arrow keys move only between its rows. */
  tabIndex?: number
}

export function ZoomStepperControl({
  canZoomIn,
  canZoomOut,
  className,
  onZoomIn,
  onZoomOut,
  readout,
  size = 'default',
  tabIndex,
}: ZoomStepperControlProps) {
  const button = { className: size === 'sm' ? 'size-7 p-0' : 'size-8 p-0', tabIndex, variant: 'ghost-toolbar' } as const
  return (
    <div aria-label="Zoom" className={cn('flex flex-none items-center', className)} role="group">
      <IconButton {...button} disabled={!canZoomOut} icon={Minus} onClick={onZoomOut} tooltip="Zoom out" />
      {readout}
      <IconButton {...button} disabled={!canZoomIn} icon={Plus} onClick={onZoomIn} tooltip="Zoom in" />
    </div>
  )
}

type ZoomLevelMenuProps = Fit & {
  compact?: boolean
  max: number
  min: number
  /** Shows the shortcut that resets the zoom beside its level. */
  namesResetKey?: boolean
  /** Draws the menu as a row of the menu around it. */
  nested?: boolean
  onSelect: (zoom: number) => void
  zoom: number
}

export function ZoomLevelMenu({
  compact = false,
  fitLabel = 'Fit to width',
  isFit = false,
  max,
  min,
  namesResetKey = false,
  nested = false,
  onFit,
  onSelect,
  zoom,
}: ZoomLevelMenuProps) {
  const rungs = ZOOM_LADDER_PERCENTS.filter((rung) => rung >= percentOf(min) && rung <= percentOf(max))
  const levels = (
    <DropdownMenuRadioGroup
      onValueChange={(value: string) => (value === FIT ? onFit?.() : onSelect(Number(value) / 100))}
      value={isFit ? FIT : String(percentOf(zoom))}
    >
      {onFit && (
        <>
          <DropdownMenuRadioItem value={FIT}>{fitLabel}</DropdownMenuRadioItem>
          <DropdownMenuSeparator />
        </>
      )}
      {rungs.map((rung) => (
        <DropdownMenuRadioItem className="tabular-nums" key={rung} value={String(rung)}>
          {`${rung}%`}
          {namesResetKey && rung === 100 && (
            <DropdownMenuShortcut>{formatAcceleratorText(WINDOW_MENU_SHORTCUTS.actualSize.accelerator)}</DropdownMenuShortcut>
          )}
        </DropdownMenuRadioItem>
      ))}
    </DropdownMenuRadioGroup>
  )
  if (nested) return <NestedZoomLevelMenu levels={levels} zoom={zoom} />
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          aria-label={`Zoom level, ${percentOf(zoom)}%`}
          className={cn('px-1 font-normal tabular-nums', compact ? 'h-7 min-w-12 text-xs' : 'min-w-14')}
          size="sm"
          variant="ghost"
        >
          {`${percentOf(zoom)}%`}
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="center">{levels}</DropdownMenuContent>
    </DropdownMenu>
  )
}

/** The levels as a submenu of a menu's row. Between the two zoom buttons it opens only on a click, not on hover. */
const NestedZoomLevelMenu = ({ className, levels, zoom }: { className?: string; levels: ReactNode; zoom: number }) => (
  <DropdownMenuSub>
    <DropdownMenuSubTrigger className={cn('justify-center tabular-nums [&>svg]:hidden', className)} openOnHover={false}>
      {`${percentOf(zoom)}%`}
    </DropdownMenuSubTrigger>
    <DropdownMenuSubContent>{levels}</DropdownMenuSubContent>
  </DropdownMenuSub>
)
