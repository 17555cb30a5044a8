import { spawn, spawnSync, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'

/** A screen in memory with a window manager, for what needs real keys, clicks and focus. Sets `DISPLAY` for this process. */
export async function startDisplay() {
  const server = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const [number] = (await once(server.stdout, 'data')) as [Buffer]
  process.env.DISPLAY = `:${number.toString().trim()}`
  delete process.env.WAYLAND_DISPLAY
  const manager = spawn('openbox', [], { stdio: 'ignore' })
  await wait(300)
  const end = async (child: ChildProcess) => {
    if (child.exitCode !== null) return
    child.kill()
    await once(child, 'exit')
  }
  return {
    /** Acts as the person does, such as `xdo('key', 'ctrl+w')`. */
    xdo(...args: string[]) {
      const { status, stderr } = spawnSync('xdotool', args, { encoding: 'utf8' })
      if (status !== 0) throw new Error(`xdotool ${args.join(' ')}: ${stderr}`)
    },
    async stop() {
      await end(manager)
      await end(server)
    },
  }
}
