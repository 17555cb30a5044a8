import { spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'

/** An X display with a window manager, for tests in which a window must be seen. Its name is such as ":3". Linux only. */
export async function startDisplay(): Promise<{ name: string; stop: () => void }> {
  // The server picks a free number and tells it when it is ready.
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24'], { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] })
  const [number] = (await once(server.stdio[3] as Readable, 'data')) as [Buffer]
  const name = `:${number.toString().trim()}`
  const manager = spawn('openbox', [], { stdio: 'ignore', env: { ...process.env, DISPLAY: name } })
  return {
    name,
    stop: () => {
      manager.kill()
      server.kill()
    },
  }
}

/** Where the window stands on its display. */
export async function placeWindow(page: Page, bounds: { left: number; top: number; width: number; height: number }): Promise<void> {
  const session = await page.context().newCDPSession(page)
  const { windowId } = await session.send('Browser.getWindowForTarget')
  await session.send('Browser.setWindowBounds', { windowId, bounds })
  await session.detach()
  await expect.poll(() => page.evaluate(() => outerWidth)).toBe(bounds.width)
}
