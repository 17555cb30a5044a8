import { useEffect, useSyncExternalStore, type RefObject } from 'react'

/** No frame is wider than this. A larger difference comes from a sidebar or toolbar of the system. */
const WIDEST_PX = 12

/** For `useSyncExternalStore`: what depends on the window's size. */
export function subscribeToResize(onChange: () => void) {
  addEventListener('resize', onChange)
  return () => removeEventListener('resize', onChange)
}

/** The width of the frame that the browser draws around the window's page. It exists on Linux, unless the window is maximised. */
export const useBrowserFrame = (): number =>
  useSyncExternalStore(subscribeToResize, () => {
    const width = (outerWidth - innerWidth) / 2
    return width > 0 && width <= WIDEST_PX ? width : 0
  })

/** What dims the window behind open dialogs, the lowest first. */
const shades = new Set<Element>()

/** Gives that frame the colour that the window has at its edge, so that they look like one. */
export function matchBrowserFrame(): void {
  const known = document.querySelector<HTMLMetaElement>('meta[name=theme-color]')
  const meta = known ?? Object.assign(document.createElement('meta'), { name: 'theme-color' })
  const shell = getComputedStyle(document.documentElement).getPropertyValue('--shell')
  meta.content = shades.size ? layered([shell, ...Array.from(shades, (shade) => getComputedStyle(shade).backgroundColor)]) : shell
  // Taken out first: the browser passes over a colour that it was told before.
  meta.remove()
  document.head.append(meta)
}

/** The colour that is seen where these lie on each other, the lowest first. */
function layered(colours: readonly string[]): string {
  const context = new OffscreenCanvas(1, 1).getContext('2d')
  if (!context) return colours[0]
  for (const colour of colours) {
    context.fillStyle = colour
    context.fillRect(0, 0, 1, 1)
  }
  const [red, green, blue] = context.getImageData(0, 0, 1, 1).data
  return `rgb(${red} ${green} ${blue})`
}

/** Dims the frame along with the window while `isDimming`. `shade` is what dims the window. */
export function useDimmedFrame(shade: RefObject<Element | null>, isDimming: boolean): void {
  useEffect(() => {
    const { current } = shade
    if (!current || !isDimming) return undefined
    shades.add(current)
    matchBrowserFrame()
    return () => {
      shades.delete(current)
      matchBrowserFrame()
    }
  }, [isDimming, shade])
}

/** Matches the frame again with the window's first picture, since a browser with a new profile forgets what it was told before. */
export function matchPaintedFrame(): () => void {
  const pictures = new PerformanceObserver(matchBrowserFrame)
  pictures.observe({ type: 'paint', buffered: true })
  return () => pictures.disconnect()
}
