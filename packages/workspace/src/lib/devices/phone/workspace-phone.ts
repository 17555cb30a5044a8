import path from 'node:path'
import { DEVICE_FILE_NAME } from '../../files/device-file.ts'
import { readJsonRecord } from '../../files/json-record.ts'
import { deviceFolders, watchDevices } from '../../files/watch-devices.ts'

/** The platform in a phone's device file. */
export const PHONE_PLATFORM = 'ios'

/** A sync service writes several files at once. Wait this long and check them together. */
const PHONE_SETTLE_MS = 1_000
/** How often to check without being notified, because not every folder reports its changes. */
const PHONE_LOOK_EVERY_MS = 5 * 60_000

/** Whether a phone has ever used the workspace. */
export async function workspaceHasPhone(devicesDir: string): Promise<boolean> {
  for (const device of deviceFolders(devicesDir)) {
    const read = await readJsonRecord(path.join(devicesDir, device, DEVICE_FILE_NAME))
    if (read.kind === 'read' && read.record.platform === PHONE_PLATFORM) return true
  }
  return false
}

type Wait = { devicesDir: string; platform?: NodeJS.Platform; settleMs?: number; signal: AbortSignal }

/** Resolves with true once a phone has used the workspace, or with false if the signal aborts first. */
export function whenWorkspaceHasPhone({
  devicesDir,
  platform = process.platform,
  settleMs = PHONE_SETTLE_MS,
  signal,
}: Wait): Promise<boolean> {
  if (signal.aborted) return Promise.resolve(false)
  return new Promise((resolve) => {
    let settling: NodeJS.Timeout | undefined
    const look = async () => {
      if (await workspaceHasPhone(devicesDir)) end(true)
    }
    const stopWatching = watchDevices({
      devicesDir,
      isOurs: (name) => name === DEVICE_FILE_NAME,
      onChange() {
        clearTimeout(settling)
        settling = setTimeout(() => void look(), settleMs).unref()
      },
      persistent: false,
      platform,
    })
    const looking = setInterval(() => void look(), PHONE_LOOK_EVERY_MS).unref()
    const abort = () => end(false)
    const end = (answer: boolean) => {
      clearTimeout(settling)
      clearInterval(looking)
      stopWatching()
      signal.removeEventListener('abort', abort)
      resolve(answer)
    }
    signal.addEventListener('abort', abort, { once: true })
    void look()
  })
}
