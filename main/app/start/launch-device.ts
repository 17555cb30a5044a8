import { createHash } from 'node:crypto'
import { hostname } from 'node:os'
import path from 'node:path'
import { readMachineId, type MachineIdReading } from '@tesselwick/workspace/lib/devices/machine-id.ts'
import { DEVICE_FILE_NAME } from '@tesselwick/workspace/lib/files/device-file.ts'
import { updateJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { chooseDeviceId, newDeviceId, type DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { logger } from '../../base/logger.ts'
import { runProgram } from '../../base/run-program.ts'
import { markWorkspaceOpen, openElsewhereBy } from '../workspaces/opening/open-mark.ts'
import { getResolvedWorkspace, workspaceMachineDir } from '../workspaces/run.ts'
import { getMachineState, type MachineState } from './machine-state.ts'

const log = logger.scope('workspace')
const NAME_TIMEOUT_MS = 5000

type LaunchDeviceSources = {
  readId?: () => Promise<MachineIdReading>
  /** Returns the id of another running process that has the workspace open, or null. */
  holder?: () => number | null
  state?: Pick<MachineState, 'all' | 'change'>
}

/**
 * Returns the device id under which this launch writes. Two processes must never append to the same log, so the second one that opens a
 * workspace gets a temporary id of its own.
 */
export async function chooseLaunchDeviceId(sources: LaunchDeviceSources = {}): Promise<DeviceId> {
  const { readId = () => readMachineId({ run: runProgram }), holder = holderNow } = sources
  const pid = holder()
  if (pid !== null) {
    const deviceId = newDeviceId()
    log.info(`Device id ${deviceId}: for this launch only, since pid ${pid} has the workspace open`)
    return deviceId
  }
  const { state = getMachineState() } = sources
  const reading = await readId()
  const machineId = reading.kind === 'read' ? reading.id : undefined
  const choice = chooseDeviceId({ stored: state.all(), machineId, digest: sha256 })
  log.info(`Device id ${choice.deviceId}: ${choice.reason}${reading.kind === 'unreadable' ? ` (${reading.why})` : ''}`)
  // Store the id before anything is written under it.
  if (choice.store) state.change({ deviceId: choice.deviceId, hardwareId: choice.hardwareId })
  return choice.deviceId
}

/** Tries to take the mark first, because the process that had the workspace open may have ended meanwhile. */
function holderNow(): number | null {
  const machineDir = workspaceMachineDir()
  try {
    markWorkspaceOpen(machineDir)
  } catch (error) {
    log.warn('Could not mark the workspace as open', error)
  }
  return openElsewhereBy(machineDir)
}

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')

/** Tells the workspace's other computers this one's name. Never rejects, since records name their device anyway. */
export async function describeLaunchDevice(device: DeviceId): Promise<void> {
  try {
    const { devicesDir } = workspaceLayout(getResolvedWorkspace().path)
    const described = { name: await computerName(), platform: process.platform }
    await updateJsonRecord(path.join(devicesDir, device, DEVICE_FILE_NAME), () => described)
  } catch (error) {
    log.error(`Could not describe device ${device}`, error)
  }
}

/** On a Mac, returns the name that the person gave it, because the host name lacks spaces and accents. */
async function computerName(): Promise<string> {
  if (process.platform !== 'darwin') return hostname()
  const { code, stdout } = await runProgram('/usr/sbin/scutil', ['--get', 'ComputerName'], { timeoutMs: NAME_TIMEOUT_MS })
  return (code === 0 && stdout.trim()) || hostname()
}
