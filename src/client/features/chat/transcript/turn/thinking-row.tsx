/*
 * Shows a live row with a running clock once the model has been quiet for 700 ms. The outer
 * component only decides whether the row is due. The inner one holds the ticking clock and the
 * open state, so neither exists before the row is visible.
 */
import { useState } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'
import { useReleaseAutoScroll } from '../../../../kit/tools/transcript-scroll.ts'
import { SessionMarkdown } from '../../../../common/markdown/session-markdown.tsx'
import { MidDot, RowLine, waitWords } from '../activity-row/index.ts'
import { formatClock, usePassed, useTicking } from '../time.ts'
import { WorkingMark } from '../working-mark/working-mark.tsx'
import type { Thinking } from './use-thinking.ts'

/** Most pauses between an agent's steps are shorter than this, and too short to read anything. */
const THINKING_AFTER_MS = 700

/** Shown while the model is thinking, or while its provider holds it up. Once visible, it stays until something replaces it. */
export function ThinkingRow({ isOver = false, since, thought, waitsFor }: Thinking) {
  const isDue = usePassed(isOver ? undefined : since.getTime() + THINKING_AFTER_MS)
  // Keeps the value of the first render. A row that is already due when it mounts, say 5 seconds
  // into a thought, appears at once, and one that becomes due later fades in.
  const [wasDue] = useState(isDue)
  const [hasShown, setHasShown] = useState(isDue)
  // Setting state while rendering makes React render again before it draws the child. The check of
  // `hasShown` keeps this from looping, and `hasShown` is never set back.
  if (isDue && !hasShown) setHasShown(true)
  return hasShown ? <ShownThinkingRow fadesIn={!wasDue} since={since} thought={thought} waitsFor={waitsFor} /> : null
}

function ShownThinkingRow({ fadesIn, since, thought, waitsFor }: Thinking & { fadesIn: boolean }) {
  const [isOpen, setOpen] = useState(false)
  const releaseAutoScroll = useReleaseAutoScroll()
  const now = useTicking(true)
  const wait = waitsFor && waitWords(waitsFor, now)
  const toggle = () => {
    // Comes before the row changes its height, so that scrolling no longer follows the end when
    // the thought unfolds.
    releaseAutoScroll()
    setOpen(!isOpen)
  }
  return (
    <div className={cn(fadesIn && 'transition-opacity duration-(--time-travel) starting:opacity-0')} data-slot="thinking-row">
      <RowLine
        isLive
        isOpen={isOpen && thought !== undefined}
        label={wait?.why ?? 'Thinking'}
        mark={<WorkingMark />}
        onClick={thought === undefined ? undefined : toggle}
        places={
          <span className="flex shrink-0 items-center text-xs font-normal text-muted-foreground tabular-nums">
            <MidDot />
            {wait?.next ?? formatClock(now - since.getTime())}
          </span>
        }
      >
        {thought !== undefined && <SessionMarkdown className="pl-7 text-soft-foreground" isStreaming markdown={thought} size="xs" />}
      </RowLine>
    </div>
  )
}
