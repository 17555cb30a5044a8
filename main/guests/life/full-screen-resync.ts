import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'

/** As long as a page takes to notice that it has another size. */
const RESIZE_SETTLE_MS = 100

export type FullScreenPages = { entered(): void; left(): void }

/**
 * macOS leaves full screen in a slow move, of which the pages in the window hear nothing: they would stay as large as the screen. Another
 * size tells them. It is only done for a full screen that a page began, not for the person's own. Answers whom to tell of the pages; none
 * on other systems.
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
    // The window is still about to leave it.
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
