/*
 * Sends one zoom value two ways: as a CSS variable that scales the box, and as a number, through a
 * context, to descendants.
 */
import { useAtomValue } from 'jotai'
import type { CSSProperties, ReactNode } from 'react'
import { zoomAtom } from './window-layout.ts'
import { AppZoomContext } from '../../kit/hooks/use-app-zoom-style.ts'

/** Renders its children at the interface's zoom, filling exactly the window. */
export function ZoomRoot({ children }: { children?: ReactNode }) {
  const zoom = useAtomValue(zoomAtom)
  // The size is divided by the zoom that then enlarges it: at 1.25, a box of 80vw is drawn 100vw
  // wide.
  const style = {
    '--app-zoom': zoom,
    zoom: 'var(--app-zoom)',
    width: 'calc(100vw / var(--app-zoom))',
    height: 'calc(100vh / var(--app-zoom))',
  } as CSSProperties
  return (
    <AppZoomContext value={zoom}>
      <div className="relative overflow-clip" style={style}>
        {children}
      </div>
    </AppZoomContext>
  )
}
