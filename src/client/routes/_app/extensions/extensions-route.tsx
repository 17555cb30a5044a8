/*
 * Takes `openPage` from `useWindow` and hands it to the start controls, so pages opened there go
 * through the window; the extensions page below gets no props.
 */
import { BrowserStartControls } from '../../../components/window/browser/start-page/browser-start-controls.tsx'
import { useWindow } from '../../../components/window/context.ts'
import { ExtensionsPage } from '../../../components/window/extensions-page/extensions-page.tsx'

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
