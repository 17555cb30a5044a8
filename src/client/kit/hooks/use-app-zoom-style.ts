import { createContext, useContext, type CSSProperties } from 'react'

/** The zoom factor of the window's interface, provided by the zoom root. */
export const AppZoomContext = createContext(1)

/**
 * The style for content that is rendered in a portal, outside the zoomed root, and must apply the window's zoom itself. To turn lengths
 * measured on screen into the content's own, divide them by `--content-zoom`.
 */
export function useAppZoomStyle(style?: CSSProperties): CSSProperties {
  const zoom = useContext(AppZoomContext)
  return { ...style, zoom, '--content-zoom': zoom } as CSSProperties
}

/** Returns a maximum size for such content that also fits into the window at any zoom. */
export function zoomMaxSize(axis: 'width' | 'height', size: string): string {
  return `min(${size}, calc((${axis === 'width' ? '100vw' : '100vh'} - 1rem) / var(--content-zoom, 1)))`
}
