import { openClickGestures } from '../../../hooks/open-files/click-gestures.ts'
import { useWindow } from '../context.ts'

/** The clicks of a part that leads somewhere: a plain one takes the tab there, the others open a tab or a window as links do. */
export function useCrumbClicks(onVisit: (href: string) => void) {
  const { openScreen } = useWindow()
  return (href: string) =>
    openClickGestures({
      open: () => onVisit(href),
      openInNewTab: () => openScreen(href, { behind: true, newTab: true }),
      openInNewWindow: () => openScreen(href, { newWindow: true }),
    })
}
