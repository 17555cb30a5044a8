import { useSyncExternalStore } from 'react'

/** No frame is wider; a larger difference is a bar or a toolbar of the system's. */
const WIDEST_PX = 12

function subscribe(onChange: () => void) {
  addEventListener('resize', onChange)
  return () => removeEventListener('resize', onChange)
}

/** How wide the frame is that the browser draws around the window's page: on Linux it does, unless the window is maximised. */
export const useBrowserFrame = (): number =>
  useSyncExternalStore(subscribe, () => {
    const width = (outerWidth - innerWidth) / 2
    return width > 0 && width <= WIDEST_PX ? width : 0
  })

/** Paints that frame in the colour of the window's own, so that both are one. */
export function matchBrowserFrame(): void {
  const known = document.querySelector<HTMLMetaElement>('meta[name=theme-color]')
  const meta = known ?? Object.assign(document.createElement('meta'), { name: 'theme-color' })
  meta.content = getComputedStyle(document.documentElement).getPropertyValue('--shell')
  // Taken out first: the browser passes over a colour that it was told before.
  meta.remove()
  document.head.append(meta)
}

/** Does so again with the window's first picture, since a browser with a new profile forgets what it was told before. */
export function matchPaintedFrame(): () => void {
  const pictures = new PerformanceObserver(matchBrowserFrame)
  pictures.observe({ type: 'paint', buffered: true })
  return () => pictures.disconnect()
}
