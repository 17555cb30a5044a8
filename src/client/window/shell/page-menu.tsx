import { useDrawnMenu } from './drawn-menu.tsx'
import { usePageContextMenu } from './page-context-menu.ts'

/** The context menu of a window without tabs, such as during setup. */
export function PageMenu() {
  const menu = useDrawnMenu()
  usePageContextMenu(menu.show)
  return menu.drawn
}
