import { Mic, Square, X } from 'lucide-react'
import type { MouseEvent } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { pressProps } from '../composer/bar-button.tsx'
import { buttonVariants } from '../../../kit/ui/button.tsx'
import { Spinner } from '../../../kit/ui/spinner.tsx'
import { ToolbarTooltip } from '../../../kit/ui/toolbar-tooltip.tsx'
import { DictationWave } from './dictation-wave.tsx'
import { isDictating } from './session/dictation.ts'
import type { DictationSession } from './session/use-dictation.ts'

type Size = 'sm' | 'md'
type PartProps = { dictation: DictationSession; size?: Size }

const SIZES = { sm: 'size-7', md: 'size-8' }
const round = (size: Size) => cn(buttonVariants({ variant: 'ghost', size: 'icon' }), SIZES[size], 'rounded-full')

/** The row of dictation controls: the volume, Cancel, and the microphone, which becomes Stop while recording. */
export const DictationControls = ({
  className,
  dictation,
  disabled,
  size = 'md',
}: PartProps & { className?: string; disabled?: boolean }) => (
  <div className={cn('flex items-center gap-0.5', className)} data-slot="dictation-controls">
    {isDictating(dictation.phase) && <DictationWave className="mr-1" stream={dictation.stream} />}
    <DictationCancel dictation={dictation} size={size} />
    <DictationButton dictation={dictation} disabled={disabled} size={size} />
  </div>
)

/** Discards the recording. While the words are being transcribed, the button is invisible but keeps its space, so that nothing moves. */
function DictationCancel({ dictation: { cancel, phase }, size = 'md' }: PartProps) {
  if (!isDictating(phase)) return null
  const isTooLate = phase.kind === 'transcribing'
  const press = pressProps(cancel)
  return (
    <ToolbarTooltip label="Cancel">
      <button
        aria-hidden={isTooLate || undefined}
        className={cn(round(size), isTooLate && 'invisible')}
        disabled={isTooLate}
        {...press}
        onClick={(event: MouseEvent<HTMLElement>) => {
          // The button disappears with the recording, so move the focus to its neighbour.
          const { nextElementSibling: beside } = event.currentTarget
          if (event.detail === 0 && beside instanceof HTMLElement) beside.focus()
          press.onClick(event)
        }}
        type="button"
      >
        <X />
      </button>
    </ToolbarTooltip>
  )
}

const LABELS = { idle: 'Dictate', starting: 'Starting…', recording: 'Stop dictating', transcribing: 'Transcribing…' }

/** Starts and stops a recording. It keeps the focus even while it is disabled. */
function DictationButton({ dictation: { phase, start, stop }, disabled = false, size = 'md' }: PartProps & { disabled?: boolean }) {
  const isWaiting = phase.kind === 'starting' || phase.kind === 'transcribing'
  const press = () => {
    if (phase.kind === 'idle') start()
    if (phase.kind === 'recording') void stop()
  }
  return (
    <ToolbarTooltip label={LABELS[phase.kind]}>
      <button
        aria-disabled={isWaiting || undefined}
        className={cn(
          buttonVariants({ variant: phase.kind === 'recording' ? 'secondary' : 'ghost', size: 'icon' }),
          SIZES[size],
          phase.kind === 'recording' && 'rounded-full text-brand-ink',
        )}
        disabled={disabled && phase.kind === 'idle'}
        {...pressProps(press)}
        type="button"
      >
        {isWaiting ? <Spinner /> : phase.kind === 'recording' ? <Square className="size-3 fill-current" /> : <Mic />}
      </button>
    </ToolbarTooltip>
  )
}
