import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import type { ShownMenu } from '../../../src/shared/menus.ts'
import type { WindowPages } from '../windows/window-pages.ts'
import { drawnMenu, type MenuTemplate } from './template.ts'

/** Shows a menu in the window's page, and runs what the person picks. */
export async function popUpMenu(
  pages: Pick<WindowPages, 'ask'>,
  window: AppWindow,
  template: readonly MenuTemplate[],
  place: Omit<ShownMenu, 'rows'> = {},
): Promise<void> {
  const { rows, clicks } = drawnMenu(template)
  const picked = await pages.ask(window, { type: 'showMenu', rows, ...place })
  if (typeof picked === 'string') await clicks.get(picked)?.(window)
}
