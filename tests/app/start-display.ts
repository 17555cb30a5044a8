import { spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'
import { onTestFinished } from 'vitest'

/** An X display with a window manager, for tests in which a window must be seen; answers its name, such as ":3". Linux only. */
export async function startDisplay(): Promise<string> {
  // The server picks a free number and tells it when it is ready.
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24'], { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] })
  const [number] = (await once(server.stdio[3] as Readable, 'data')) as [Buffer]
  const display = `:${number.toString().trim()}`
  const manager = spawn('openbox', [], { stdio: 'ignore', env: { ...process.env, DISPLAY: display } })
  onTestFinished(() => {
    manager.kill()
    server.kill()
  })
  return display
}
