/*
 * Draws the small pill that stands for the state of an update. The state's type picks the label
 * and colors from a table and the icon from a switch, while the accessible name comes from
 * `getAriaLabel`. The pill keeps no state and doesn't act by itself: what a click does is up to
 * the caller's props. The progress ring is exported for use elsewhere too.
 */
import { ArrowUp, CircleCheck, TriangleAlert } from 'lucide-react'
import type { ComponentProps } from 'react'
import { cn } from '../../kit/tools/cn.ts'
import { Spinner } from '../../kit/ui/spinner.tsx'
import { getAriaLabel, type BadgeState } from './badge-state.ts'

const QUIET = 'bg-secondary text-soft-foreground hover:bg-secondary/90'

/**
 * The `Record` type demands an entry for each type of state, so a new one doesn't compile until it
 * has a label and colors here.
 */
const BADGE_META: Record<BadgeState['type'], { label: string; className: string }> = {
  checking: { label: 'Checking', className: QUIET },
  downloading: { label: 'Downloading', className: QUIET },
  downloaded: { label: 'Update', className: 'bg-brand-soft text-brand-ink hover:bg-brand-soft/80' },
  installing: { label: 'Restarting', className: QUIET },
  error: { label: 'Update failed', className: 'bg-warning-soft text-warning-ink' },
  'not-available': { label: 'Up to date', className: QUIET },
  'cant-update': { label: 'Can’t update', className: 'bg-warning-soft text-warning-ink' },
}

type UpdateStatusBadgeProps = ComponentProps<'button'> & { state: BadgeState }

/** The badge that shows the status of an update. */
export function UpdateStatusBadge({ className, state, ...props }: UpdateStatusBadgeProps) {
  const meta = BADGE_META[state.type]
  // The remaining props are spread last. This lets the tooltip and hover card triggers, which
  // render through `asChild`, put their handlers on the button, but it also means that a caller's
  // `aria-label` or `type` replaces the one set here.
  return (
    <button
      aria-label={getAriaLabel(state)}
      className={cn(
        'flex h-5 flex-none items-center gap-1 rounded-full pr-2 pl-1 text-2xs font-semibold whitespace-nowrap transition-colors select-none [app-region:no-drag]',
        meta.className,
        className,
      )}
      type="button"
      {...props}
    >
      <span className="grid size-3.5 place-items-center">{renderTriggerIcon(state)}</span>
      {meta.label}
    </button>
  )
}

/**
 * Has no default case, so a new type of state needs an icon here as well as its entry in
 * `BADGE_META`.
 */
function renderTriggerIcon(state: BadgeState) {
  switch (state.type) {
    case 'checking':
    case 'installing':
      return <Spinner className="size-3" delay={0} thickness={1.5} />
    case 'downloading':
      return <CircularProgressIcon progress={state.progress} sizeClassName="size-3" />
    case 'cant-update':
    case 'error':
      return <TriangleAlert className={FILLED} size={12} />
    case 'not-available':
      return <CircleCheck className={FILLED} size={12} />
    case 'downloaded':
      return <ArrowUp size={12} strokeWidth={2.5} />
  }
}
const FILLED = 'fill-current/22'

/**
 * In the 16-unit view box, the radius of 7 plus half of the stroke width of 2 reaches exactly to
 * the edge at 8. A larger radius or stroke would be clipped.
 */
const RADIUS = 7
const PROGRESS_RING_CIRCUMFERENCE = 2 * Math.PI * RADIUS

/** A ring that fills from its top. `progress` goes from 0 to 100. */
export function CircularProgressIcon({ progress, sizeClassName = 'size-4' }: { progress: number; sizeClassName?: string }) {
  const circle = { cx: 8, cy: 8, fill: 'none', r: RADIUS, stroke: 'currentColor', strokeWidth: 2 }
  // Values outside the range are clamped, so the ring can't overshoot. The circumference is about
  // 43.98, so a progress of 40 gives a part of 0.4 and an offset of 26.39, which leaves 17.59 of
  // the ring drawn. A circle's stroke starts at the right, and the rotation of the svg moves that
  // point to the top.
  const part = Math.min(100, Math.max(0, progress)) / 100
  return (
    <svg aria-hidden className={cn('-rotate-90', sizeClassName)} viewBox="0 0 16 16">
      <circle {...circle} opacity={0.2} />
      <circle
        {...circle}
        className="transition-[stroke-dashoffset] duration-(--time-settle) ease-out"
        strokeDasharray={PROGRESS_RING_CIRCUMFERENCE}
        strokeDashoffset={PROGRESS_RING_CIRCUMFERENCE * (1 - part)}
        strokeLinecap="round"
      />
    </svg>
  )
}
