import { useSyncExternalStore } from 'react'

/** No frame is wider than this. A larger difference comes from a sidebar or toolbar of the system. */
const WIDEST_PX = 12

function subscribe(onChange: () => void) {
  addEventListener('resize', onChange)
  return () => removeEventListener('resize', onChange)
}

/** The width of the frame that the browser draws around the window's page. It exists on Linux, unless the window is maximised. */
export const useBrowserFrame = (): number =>
  useSyncExternalStore(subscribe, () => {
    const width = (outerWidth - innerWidth) / 2
    return width > 0 && width <= WIDEST_PX ? width : 0
  })

/** Gives that frame the colour of the window's own, so that they look like one. */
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
