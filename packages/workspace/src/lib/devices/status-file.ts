import { rmSync } from 'node:fs'
import path from 'node:path'
import { makeFolderInData, makeFolderInDataSync } from '../files/data-folder.ts'
import { readJsonRecord, type JsonRecord } from '../files/json-record.ts'
import { replaceOwnFile, replaceOwnFileSync, temporaryFileFor } from '../files/replace-file.ts'
import { workspaceLayout } from '../files/workspace-layout.ts'
import { host } from '../host.ts'
import type { DeviceId } from '../ids/device-id.ts'
import { getWorkspaceConfig } from '../workspace-config.ts'

/** What phones that share the workspace can see about this computer. */
type DeviceStatus = {
  /** `closed` once the app has quit. */
  app: 'open' | 'closed'
  /** The number of agents that are working. */
  busyAgents?: number
}

type StatusWrite = {
  device: DeviceId
  devicesDir: string
  status: DeviceStatus
  /** The file as this process last wrote it. Fields from other builds are kept. */
  written?: JsonRecord
  writtenAt?: Date
}

const statusFile = ({ device, devicesDir }: Pick<StatusWrite, 'device' | 'devicesDir'>) => path.join(devicesDir, device, 'status.json')

function deviceStatusFile({ status, written = {}, writtenAt = new Date() }: StatusWrite): JsonRecord {
  const fields = { ...written, app: status.app, busyAgents: status.busyAgents, writtenAt: writtenAt.toISOString() }
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined))
}

const textOf = (record: JsonRecord) => JSON.stringify(record, null, 2)

/** Writes the status while the app is running. Returns the new contents of the file. */
export async function writeDeviceStatusFile(write: StatusWrite): Promise<JsonRecord> {
  const file = statusFile(write)
  const record = deviceStatusFile(write)
  await makeFolderInData(path.dirname(file))
  await replaceOwnFile(file, textOf(record), { flush: false })
  return record
}

/** Writes the status when the app quits. Doesn't read the file, because there is no time to wait if a sync service has to download it. */
export function writeDeviceStatusFileSync(write: StatusWrite): JsonRecord {
  const file = statusFile(write)
  const record = deviceStatusFile(write)
  makeFolderInDataSync(path.dirname(file))
  // Keeps an earlier write that is still under way from replacing this one.
  rmSync(temporaryFileFor(file), { force: true })
  replaceOwnFileSync(file, textOf(record), { flush: false, temporary: temporaryFileFor(file, 'closing.') })
  return record
}

const LOOK_EVERY_MS = 30_000
/** How often the file is rewritten without changes. If it is older than this, the computer lost power. */
const REFRESH_EVERY_MS = 15 * 60_000

export type DeviceStatusKeeper = {
  /** Records that the app has quit. Call this at the very end. */
  close(): void
}

type KeepStatus = {
  countBusy: () => Promise<number>
  deviceId: DeviceId
  /** Resolves with true once a phone has used the workspace. Until then nothing is written, because nobody would read it. */
  phone: Promise<boolean>
  lookEveryMs?: number
}

/** Keeps this computer's status file up to date for as long as the app runs. */
export function startDeviceStatus({ countBusy, deviceId: device, phone, lookEveryMs = LOOK_EVERY_MS }: KeepStatus): DeviceStatusKeeper {
  const { devicesDir } = workspaceLayout(getWorkspaceConfig().rootDir)
  let written: JsonRecord | undefined
  let lastBusy: number | undefined
  let lastWriteAt = -Infinity
  let isClosed = false
  let timer: NodeJS.Timeout | undefined

  async function look() {
    try {
      const busyAgents = await countBusy()
      const isDue = busyAgents !== lastBusy || performance.now() - lastWriteAt > REFRESH_EVERY_MS
      if (isDue && !isClosed) {
        written = await writeDeviceStatusFile({ device, devicesDir, status: { app: 'open', busyAgents }, written })
        lastBusy = busyAgents
        lastWriteAt = performance.now()
      }
    } catch (error) {
      host.logger.warn('Could not write the status of this computer', error)
    }
    if (!isClosed) timer = setTimeout(() => void look(), lookEveryMs).unref()
  }

  async function begin() {
    if (!(await phone) || isClosed) return
    const before = await readJsonRecord(statusFile({ device, devicesDir }))
    written = before.kind === 'read' ? before.record : {}
    if (!isClosed) await look()
  }
  begin().catch((error: unknown) => host.captureException(error))

  return {
    close() {
      if (isClosed) return
      isClosed = true
      clearTimeout(timer)
      if (!written) return
      try {
        written = writeDeviceStatusFileSync({ device, devicesDir, status: { app: 'closed' }, written })
      } catch (error) {
        host.logger.warn('Could not write the last status of this computer', error)
      }
    },
  }
}
