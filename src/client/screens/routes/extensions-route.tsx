/*
 * Puts the browser's start controls above the list of extensions, and gives the controls the
 * window's own `openPage` for opening pages.
 */
import { BrowserStartControls } from '../../features/browser/start-page/browser-start-controls.tsx'
import { useWindow } from '../../common/tabs/context.ts'
import { ExtensionsPage } from '../../features/browser/extensions-page/extensions-page.tsx'

/** The built-in browser's extensions, under the browser's row. */
export function ExtensionsRoute() {
  const { openPage } = useWindow()
  return (
    <>
      <BrowserStartControls onOpenPage={openPage} />
      <ExtensionsPage />
    </>
  )
}
