import path from 'node:path'
import type { DeviceId } from '../ids/device-id.ts'
import { readJsonRecord } from './json-record.ts'

/** In a device's own folder: its name and platform, as it describes itself. */
export const DEVICE_FILE_NAME = 'device.json'

/** The name that a computer gives itself, or nothing while its file has not arrived or names nothing. */
export async function readDeviceName({ device, devicesDir }: { device: DeviceId; devicesDir: string }): Promise<string | undefined> {
  const read = await readJsonRecord(path.join(devicesDir, device, DEVICE_FILE_NAME))
  const name = read.kind === 'read' ? read.record.name : undefined
  return typeof name === 'string' && name.trim() ? name : undefined
}
