import type { ReactNode } from 'react'

type WindowSlots = {
  bar: ReactNode
  rail: ReactNode
  /** A side column on the frame's background, such as the inbox. It sets its own width, and is hidden in a narrow window. */
  column?: ReactNode
  content?: ReactNode
  /** Shown beside the screen on the same surface. It sets its own width. */
  pane?: ReactNode
}

/** The parts of a window: bar, rail and column on the quiet background, and the bright surface beside them. */
export const WindowFrame = ({ bar, column, content, pane, rail }: WindowSlots) => (
  <div className="flex h-full flex-col overflow-hidden bg-shell text-sm text-foreground select-none">
    {bar}
    <div className="flex min-h-0 flex-1">
      {rail}
      {column}
      <div className="flex min-w-0 flex-1 border-t border-l border-border bg-background">
        <main className="min-w-0 flex-1 overflow-auto">{content}</main>
        {pane}
      </div>
    </div>
  </div>
)
