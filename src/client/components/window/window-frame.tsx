import type { ReactNode } from 'react'

type WindowSlots = {
  /** The bar across the top. */
  bar: ReactNode
  rail: ReactNode
  /** A side column on the frame's ground, such as the inbox. It brings its width, and gives way in a narrow window. */
  column?: ReactNode
  /** The screen of the tab that is up. */
  content?: ReactNode
  /** What stands beside the screen on the sheet; it brings its width. */
  pane?: ReactNode
}

/** The window's parts: bar, rail and column on the quiet ground, the lit sheet beside them. */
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
