import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'

/** How long a page takes to notice that its size has changed. */
const RESIZE_SETTLE_MS = 100

export type FullScreenPages = { entered(): void; left(): void }

/**
 * macOS animates the end of full screen, and the window's pages aren't told: they would stay as large as the screen. Changing the window's
 * size notifies them. This is only done if a page started the full screen, not the person. Returns the functions to call about pages in
 * full screen, or undefined on other systems.
 */
export function resyncPagesAfterFullScreen(
  window: Pick<AppWindow, 'bounds' | 'isOpen' | 'on' | 'setBounds' | 'state'>,
  { logger, platform = process.platform }: { logger: Logger; platform?: NodeJS.Platform },
): FullScreenPages | undefined {
  if (platform !== 'darwin') return undefined
  let isFull = false
  let isOfPage = false
  const isStill = async () => window.isOpen() && (await window.state()) !== 'fullscreen'

  async function resync() {
    if (!(await isStill())) return
    const { height } = await window.bounds()
    await window.setBounds({ height: height + 1 })
    await new Promise((resolve) => setTimeout(resolve, RESIZE_SETTLE_MS).unref())
    if (await isStill()) await window.setBounds({ height })
  }
  window.on('moved', ({ state }) => {
    const hasLeft = isFull && state !== 'fullscreen'
    isFull = state === 'fullscreen'
    if (!hasLeft || !isOfPage) return
    isOfPage = false
    logger.info('full screen: resyncing pages after the window left it')
    // The window is only about to leave full screen.
    setImmediate(() => void resync().catch((error: unknown) => logger.warn('full screen: pages were not resynced', error)))
  })
  return {
    entered() {
      logger.info('full screen: a page entered it')
      isOfPage ||= !isFull
    },
    left: () => logger.info('full screen: a page left it'),
  }
}
