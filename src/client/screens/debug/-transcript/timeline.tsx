/*
 * Draws one button for each frame and keeps the current one in view. The frames are split into
 * memoized blocks, so that a long chat doesn't redraw its whole list at each step. Clicks are
 * handled once on the list, which reads the frame's index from the button and passes it to the
 * caller.
 */
import { memo, useEffect, useRef } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import type { Frame } from '../-scenarios/frame.ts'
import { describe } from './describe.ts'

/** Each step of the playback redraws at most two blocks of this size. */
const BLOCK = 100

type TimelineProps = { frames: readonly Frame[]; index: number; onPick: (index: number) => void }

/** Lists what happened in each frame. A click goes to that frame. */
export function Timeline({ frames, index, onPick }: TimelineProps) {
  const list = useRef<HTMLDivElement>(null)
  // Runs after the new row is marked. With 'nearest', the list doesn't move while the current row
  // is already visible.
  useEffect(() => {
    list.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' })
  }, [index])
  return (
    <div
      aria-label="Frames"
      className="min-h-0 flex-1 overflow-x-hidden overflow-y-auto p-1.5"
      onClick={({ target }) => {
        // The click may land on the icon or the text, so this looks upwards for the button. The
        // index is still a string here, so '0' is truthy and the first frame can be picked.
        const at = target instanceof Element && target.closest<HTMLElement>('[data-frame]')?.dataset.frame
        if (at) onPick(Number(at))
      }}
      ref={list}
      role="group"
    >
      {Array.from({ length: Math.ceil(frames.length / BLOCK) }, (_, block) => (
        <Block current={Math.floor(index / BLOCK) === block ? index : -1} first={block * BLOCK} frames={frames} key={block} />
      ))}
    </div>
  )
}

/**
 * A block without the current frame gets -1 and so keeps equal props. From index 199 to 200, only
 * the blocks starting at 100 and 200 redraw, as long as `frames` stays the same array.
 */
const Block = memo(function Block({ current, first, frames }: { current: number; first: number; frames: readonly Frame[] }) {
  // Blocks outside the view aren't laid out. Their assumed height of 2400 px is 100 rows of 24 px,
  // so a new block or row size must change it too.
  const shown = frames.slice(first, first + BLOCK)
  return (
    <div className="[contain-intrinsic-height:auto_2400px] [content-visibility:auto]">
      {shown.map((frame, offset) => {
        const at = first + offset
        const { Icon, words } = describe(frame)
        const { phase } = frame.mark
        const isCurrent = at === current
        return (
          <button
            aria-current={isCurrent ? 'step' : undefined}
            className={cn(
              'flex h-6 w-full min-w-0 items-center gap-2 rounded-sm px-1.5 text-left text-xs',
              isCurrent ? 'bg-accent font-medium' : 'text-soft-foreground hover:bg-accent/60',
            )}
            data-frame={at}
            key={at}
            tabIndex={-1}
            type="button"
          >
            <Icon absoluteStrokeWidth className="shrink-0 text-muted-foreground" size={12} strokeWidth={1.5} />
            <span className="min-w-0 flex-1 truncate">{words}</span>
            {phase && <span className="shrink-0 text-muted-foreground">{phase === 'streaming' ? '…' : phase}</span>}
          </button>
        )
      })}
    </div>
  )
})
