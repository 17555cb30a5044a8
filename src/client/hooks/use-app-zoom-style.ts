import { createContext, useContext, type CSSProperties } from 'react'

/** The factor by which the window's interface is zoomed; the zoom root provides it. */
export const AppZoomContext = createContext(1)

/**
 * The style of content that is drawn through a portal, outside the zoomed root: it takes the window's zoom itself. Lengths that
 * were measured on screen become the content's own when divided by `--content-zoom`.
 */
export function useAppZoomStyle(style?: CSSProperties): CSSProperties {
  const zoom = useContext(AppZoomContext)
  return { ...style, zoom, '--content-zoom': zoom } as CSSProperties
}

/** A largest size for such content that also fits into the window, however far that is zoomed. */
export function zoomMaxSize(axis: 'width' | 'height', size: string): string {
  return `min(${size}, calc((${axis === 'width' ? '100vw' : '100vh'} - 1rem) / var(--content-zoom, 1)))`
}
