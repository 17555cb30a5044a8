import { SCREEN_ROUTES } from '../../../../shared/screen-routes.ts'
import { useWindow } from '../../../common/tabs/context.ts'

const CHROME_WEB_STORE = 'https://chromewebstore.google.com/category/extensions'

/** Opens the extension store, and the page that manages extensions. */
export function useExtensionActions() {
  const { openPage, openScreen } = useWindow()
  return {
    openStore: () => openPage(CHROME_WEB_STORE, { newTab: true }),
    manage: () => openScreen(SCREEN_ROUTES.extensions, { newTab: true }),
  }
}
