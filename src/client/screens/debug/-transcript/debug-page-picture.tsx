import { createContext, useContext } from 'react'

/** The index of the current frame, for components inside the transcript. */
export const FrameIndexContext = createContext(0)

const LINES = [60, 92, 74, 88, 66, 95, 70]
const FRAMES_A_PAGE = 3

/** Replaces the picture of the page that an agent is using, and changes with the frames. */
export function DebugPagePicture() {
  const shift = 13 * Math.floor(useContext(FrameIndexContext) / FRAMES_A_PAGE)
  return (
    <span className="flex size-full flex-col gap-2 bg-background p-4" data-slot="debug-page-picture">
      <span className="h-2.5 w-1/3 shrink-0 rounded-full bg-muted-foreground/40" />
      <span className="h-12 w-full shrink-0 rounded-sm bg-muted" />
      {LINES.map((line, at) => (
        <span className="h-1.5 shrink-0 rounded-full bg-border" key={line} style={{ width: `${40 + ((line + shift + 7 * at) % 60)}%` }} />
      ))}
    </span>
  )
}
