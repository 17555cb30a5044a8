import { Mic, MicOff, Pause, Video, VideoOff } from 'lucide-react'
import type { CaptureKinds, PageCapture } from '../../../../shared/browser/captures.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { deviceWords } from './device-words.ts'

type CaptureTabIconProps = Pick<PageCapture, 'paused' | 'using'> & { className?: string }

/** Replaces a page's icon while the page is using the microphone or camera. */
export function CaptureTabIcon({ className, paused, using }: CaptureTabIconProps) {
  const Mark = paused ? Pause : using.video && !using.audio ? Video : Mic
  return (
    <Mark
      absoluteStrokeWidth
      aria-hidden={false}
      aria-label={`${paused ? 'Paused' : 'Using'} your ${deviceWords(using)}`}
      className={cn('fill-current/22', paused ? 'text-muted-foreground' : 'text-brand-ink', className)}
      role="img"
      size={16}
      strokeWidth={1.5}
    />
  )
}

/** Replaces a page's icon while it says that the page was refused the microphone or camera. */
export function RefusedTabIcon({ refused }: { refused: CaptureKinds }) {
  const Mark = refused.video && !refused.audio ? VideoOff : MicOff
  return (
    <Mark
      absoluteStrokeWidth
      aria-hidden={false}
      aria-label={`Wanted to use your ${deviceWords(refused)}`}
      className="text-warning-ink"
      role="img"
      size={16}
      strokeWidth={1.5}
    />
  )
}
