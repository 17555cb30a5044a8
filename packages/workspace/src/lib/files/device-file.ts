import path from 'node:path'
import type { DeviceId } from '../ids/device-id.ts'
import { readJsonRecord, readJsonRecordSync, type JsonRecordRead } from './json-record.ts'

/** The file in a device's own folder that gives its name and platform. */
export const DEVICE_FILE_NAME = 'device.json'

type DevicePlace = { device: DeviceId; devicesDir: string }
const fileOf = ({ device, devicesDir }: DevicePlace) => path.join(devicesDir, device, DEVICE_FILE_NAME)

/** The name that a computer gave itself. Undefined if its file hasn't arrived yet or has no name. */
export const readDeviceName = async (place: DevicePlace): Promise<string | undefined> => nameIn(await readJsonRecord(fileOf(place)))
export const readDeviceNameSync = (place: DevicePlace): string | undefined => nameIn(readJsonRecordSync(fileOf(place)))

function nameIn(read: JsonRecordRead): string | undefined {
  const name = read.kind === 'read' ? read.record.name : undefined
  return typeof name === 'string' && name.trim() ? name : undefined
}
