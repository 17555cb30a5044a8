import { spawn, spawnSync, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Readable } from 'node:stream'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'

/** An X display with a window manager, for tests that need a visible window. Its name is something like ":3". Linux only. */
export async function startDisplay() {
  // The server chooses a free number and reports it when it is ready.
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24'], { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] })
  const [number] = (await once(server.stdio[3] as Readable, 'data')) as [Buffer]
  const name = `:${number.toString().trim()}`
  // Don't use the person's own settings for the window manager, and don't let it write into their home.
  const environment = { PATH: process.env.PATH, DISPLAY: name, HOME: mkdtempSync(path.join(tmpdir(), 'display-')) }
  const manager = spawn('openbox', ['--startup', 'echo ready'], { stdio: ['ignore', 'pipe', 'ignore'], env: environment })
  await new Promise<void>((resolve) => manager.stdout.on('data', (said: Buffer) => said.includes('ready') && resolve()))
  const end = async (child: ChildProcess) => {
    if (child.exitCode === null && child.kill()) await once(child, 'exit')
  }
  return {
    name,
    /** Acts like the person, for example with `xdo('key', 'ctrl+w')`. */
    xdo(...given: string[]) {
      const { status, stderr } = spawnSync('xdotool', given, { encoding: 'utf8', env: environment })
      if (status !== 0) throw new Error(`xdotool ${given.join(' ')}: ${stderr}`)
    },
    stop: async () => {
      await end(manager)
      await end(server)
    },
  }
}

/** Moves the window to this position on its display. */
export async function placeWindow(page: Page, bounds: { left: number; top: number; width: number; height: number }): Promise<void> {
  const session = await page.context().newCDPSession(page)
  const { windowId } = await session.send('Browser.getWindowForTarget')
  await session.send('Browser.setWindowBounds', { windowId, bounds })
  await session.detach()
  await expect.poll(() => page.evaluate(() => outerWidth)).toBe(bounds.width)
}
