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
  const root = document.documentElement
  const colour = getComputedStyle(root).getPropertyValue('--shell')
  const known = document.querySelector<HTMLMetaElement>('meta[name=theme-color]')
  const meta = known ?? Object.assign(document.createElement('meta'), { name: 'theme-color' })
  meta.content = colour
  if (!known) document.head.append(meta)
}
