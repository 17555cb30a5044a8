import type { ReactNode } from 'react'

/**
 * The bar across the window's top. What lies free of controls moves the window. Where the page has the window's whole
 * surface, the browser draws its buttons over the bar's end.
 */
export function WindowBar({ leading, tabs, trailing }: { leading?: ReactNode; tabs?: ReactNode; trailing?: ReactNode }) {
  return (
    <header className="flex h-(--bar-height) items-center gap-1 pl-4 text-muted-foreground [app-region:drag] [@media(display-mode:unframed)]:pr-26">
      {leading && <div>{leading}</div>}
      <div className="min-w-0 flex-1">{tabs}</div>
      {trailing && <div data-window-corner>{trailing}</div>}
    </header>
  )
}
