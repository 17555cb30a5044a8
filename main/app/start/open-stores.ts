import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { loadChatIndex } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { startChatListFile } from '@tesselwick/workspace/lib/devices/phone/chat-list-file.ts'
import { keepReserve } from '@tesselwick/workspace/lib/files/reserve.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { RecordArrivals } from '@tesselwick/workspace/lib/records/arrivals/record-arrivals.ts'
import { startRecordArrivals } from '@tesselwick/workspace/lib/records/arrivals/follow-arrivals.ts'
import { installCapabilities } from '../../agent-tools/capabilities/registry.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { logger } from '../../base/logger.ts'
import { publisher } from '../../base/publisher.ts'
import type { WorkspaceConfig } from '../../base/workspace-config.ts'
import type { Room } from '../../room.ts'
import { setupBinDirectory } from '../../runtimes/bin-folder.ts'
import { startLoginShellPath } from '../../runtimes/login-shell-path.ts'
import { fetchedUv } from '../../runtimes/python/uv/install-uv.ts'
import { PNPM_SCRIPT } from '../../shell/environment/pnpm-script.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import { ROOMS } from '../rooms.ts'
import { getAppWindows, hasAppWindows } from '../windows/current-windows.ts'
import { RESOURCES } from './workspace-config.ts'

const capture = captureFor('workspace')

export type OpenStores = {
  /** Stops following the workspace. The chats' records are closed by the workspace's actor. */
  close(): void
}

/** The first window needs a lot when it appears, and its chats are read for the list. */
const AFTER_WINDOW_MS = 2_000

/**
 * Opens what agents and windows read of the workspace, once per process. The workspace's actor must exist. Anything that the first window
 * doesn't need is opened after it.
 */
export async function openStores(config: WorkspaceConfig, firstWindow?: Promise<unknown>): Promise<OpenStores> {
  const reserve = keepReserve([workspaceLayout(config.rootDir).dataDir])
  await loadChatIndex()
  const rooms: readonly Room[] = ROOMS
  installCapabilities(rooms.flatMap(({ capabilities = [] }) => capabilities))
  // The app's own programs come before the person's on the `PATH`.
  const { bin: binDir, uv: uvDir } = runtimeLayout(config.runtimeDir)
  const cacheFile = path.join(config.userDataDir, 'login-shell-path')
  startLoginShellPath({ cacheFile, log: (words) => logger.info(words), ownFolder: binDir })
  setupBinDirectory({
    binDir,
    programs: {
      node: process.execPath,
      ...(PNPM_SCRIPT && { pnpm: PNPM_SCRIPT }),
      uv: isAtOrIn(RESOURCES, config.uvBinPath) ? config.uvBinPath : fetchedUv(uvDir),
    },
  })
  for (const { opens } of rooms) opens?.(config)

  const ended = new AbortController()
  startChatListFile({ signal: ended.signal })

  // Starts later, because it reads every chat's folder.
  let arrivals: RecordArrivals | undefined
  let isInFront = false
  const look = () => {
    const now = hasAppWindows() && getAppWindows().list().length > 0 && getAppWindows().focused() !== undefined
    if (now !== isInFront) arrivals?.setForeground(now)
    if (arrivals) isInFront = now
  }
  const stopLooking = publisher.subscribe('window.focus-changed', look)
  startRecordArrivals({ after: firstWindow?.then(() => wait(AFTER_WINDOW_MS, undefined, { ref: false })), signal: ended.signal })
    .then((started) => {
      arrivals = started
      look()
    })
    .catch(capture)

  return {
    close() {
      ended.abort()
      stopLooking()
      reserve.end()
    },
  }
}
