import path from 'node:path'
import type { DeviceId } from '../ids/device-id.ts'
import { readJsonRecord } from './json-record.ts'

/** The file in a device's own folder that gives its name and platform. */
export const DEVICE_FILE_NAME = 'device.json'

/** The name that a computer gave itself. Undefined if its file hasn't arrived yet or has no name. */
export async function readDeviceName({ device, devicesDir }: { device: DeviceId; devicesDir: string }): Promise<string | undefined> {
  const read = await readJsonRecord(path.join(devicesDir, device, DEVICE_FILE_NAME))
  const name = read.kind === 'read' ? read.record.name : undefined
  return typeof name === 'string' && name.trim() ? name : undefined
}
