import { openClickGestures } from '../../../kit/tools/click-gestures.ts'
import { useWindow } from '../context.ts'

/** Click handlers for a part of the trail. A plain click goes there in the same tab. Other clicks open a tab or window, like links do. */
export function useCrumbClicks(onVisit: (href: string) => void) {
  const { openScreen } = useWindow()
  return (href: string) =>
    openClickGestures({
      open: () => onVisit(href),
      openInNewTab: () => openScreen(href, { behind: true, newTab: true }),
      openInNewWindow: () => openScreen(href, { newWindow: true }),
    })
}
