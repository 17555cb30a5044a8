import { readFileSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { launchBrowser } from '../chromium/launch.ts'
import type { Pipe } from '../chromium/pipe.ts'
import type { DrawingSettings } from './create-drawing.ts'

export type DrawingBrowser = {
  pipe: Pipe
  hosts: readonly string[]
  /** The folder for pages that are drawn from a file. */
  folder: string
  ended: Promise<unknown>
  end(): Promise<unknown>
}

/** The limit for one page's process. Above it, the process is ended and its drawing fails. */
const MOST_MEMORY_BYTES = 1024 * 1024 * 1024
const MEMORY_LOOK_MS = 250
const SCRIPT_HEAP_MB = 512

/** WebRTC sends datagrams without looking up a name, so no other filter stops them. */
const PREFERENCES = { webrtc: { ip_handling_policy: 'disable_non_proxied_udp' } }

/** Starts a browser without visible windows that can't reach any computer, this one included, except the given hosts. */
export async function startDrawingBrowser(settings: DrawingSettings): Promise<DrawingBrowser> {
  const { browserPath, folder, hosts, logger, mostMemoryBytes = MOST_MEMORY_BYTES } = settings
  const flags = [
    // This also holds for numeric addresses, and for connections that no request filter sees, such as sockets. A proxy would look names up
    // itself.
    `--host-resolver-rules=${['MAP * ~NOTFOUND', ...hosts.map((host) => `EXCLUDE ${host}`)].join(', ')}`,
    '--no-proxy-server',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-extensions',
    // Without these, pages that were left would keep taking memory, and each window would load two hidden pages for the suggestions of its
    // address field: half the work of a start.
    '--disable-features=BackForwardCache,SpareRendererForSitePerProcess,WebUIOmniboxPopup,WebUIOmniboxAimPopup',
    `--js-flags=--max-old-space-size=${SCRIPT_HEAP_MB}`,
    '--mute-audio',
  ]
  const profile = path.join(folder, 'profile')
  await mkdir(path.join(profile, 'Default'), { recursive: true, mode: 0o700 })
  await writeFile(path.join(profile, 'Default/Preferences'), JSON.stringify(PREFERENCES))
  const { running } = await launchBrowser({ path: browserPath, profile, headless: true, flags, logger }, ({ browser }) =>
    browser.send('Target.setDiscoverTargets', { discover: true }),
  )
  const { pipe, ended, kill } = running
  // Closes windows that pages open.
  pipe.browser.on('Target.targetCreated', ({ targetInfo: { openerId, targetId } }) => {
    if (openerId) pipe.browser.tell('Target.closeTarget', { targetId })
  })
  const watch = setInterval(() => void endLargeProcesses(pipe, mostMemoryBytes), MEMORY_LOOK_MS).unref()
  void ended.then(() => clearInterval(watch))
  return {
    pipe,
    hosts,
    folder,
    ended,
    // The browser has nothing to save, so kill it.
    end() {
      kill()
      return ended
    },
  }
}

/** Only Linux reports a process's memory cheaply. Elsewhere, the limits on scripts and time must be enough. */
async function endLargeProcesses({ browser }: Pipe, mostBytes: number) {
  if (process.platform !== 'linux') return
  const { processInfo } = await browser.send('SystemInfo.getProcessInfo').catch(() => ({ processInfo: [] }))
  for (const { id, type } of processInfo) {
    if (type === 'renderer' && residentBytes(id) > mostBytes) process.kill(id, 'SIGKILL')
  }
}

function residentBytes(pid: number): number {
  try {
    return Number(/^VmRSS:\s+(\d+) kB/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1] ?? 0) * 1024
  } catch {
    return 0 // The process has ended.
  }
}
