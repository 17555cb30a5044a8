import { CONFLICT_MARKER } from '../../files/conflict-copies.ts'
import { DeviceIdSchema, type DeviceId } from '../../ids/device-id.ts'
import { StoreId, type SessionId } from '../../ids/store-id.ts'

export type LogFile = {
  kind: 'log'
  session: SessionId
  device: DeviceId
  /** A device may write several logs for one session. This is the log's number, from 1. */
  generation: number
  /** Identifies the log among those of its session. A conflict copy has the stem of the original. */
  stem: string
  /** What a sync service added to the name when it kept two versions of the file. */
  copy?: string
}
export type SettingsFile = { kind: 'settings'; device: DeviceId; copy?: string }

/** A device's id, which ends where a sync service may add text after an underscore. */
const DEVICE = '([a-z]+_[0-9A-Z]+)'
const LOG = new RegExp(String.raw`^(\w+)\.${DEVICE}(?:\.([2-9]|[1-9]\d{1,8}))?(${CONFLICT_MARKER})?\.jsonl$`)
const SETTINGS = new RegExp(String.raw`^settings\.${DEVICE}(${CONFLICT_MARKER})?\.jsonl$`)

/** What kind of record file a name in a chat's folder stands for. Undefined if it isn't a record file. */
export function parseRecordFileName(name: string): LogFile | SettingsFile | undefined {
  const settings = SETTINGS.exec(name)
  if (settings) {
    const device = DeviceIdSchema.safeParse(settings[1]).data
    return device && { kind: 'settings', device, ...copyOf(settings[2]) }
  }
  const log = LOG.exec(name)
  const session = StoreId.SessionSchema.safeParse(log?.[1]).data
  const device = DeviceIdSchema.safeParse(log?.[2]).data
  if (!log || !session || !device) return undefined
  const generation = Number(log[3] ?? 1)
  return { kind: 'log', session, device, generation, stem: logStem(device, generation), ...copyOf(log[4]) }
}

const copyOf = (marker: string | undefined) => (marker ? { copy: marker } : {})

export function logFileName(session: SessionId, device: DeviceId, generation = 1): string {
  return `${session}.${logStem(device, generation)}.jsonl`
}

export const settingsFileName = (device: DeviceId) => `settings.${device}.jsonl`

/** Never change this form, because headers refer to logs by their stems. */
export const logStem = (device: DeviceId, generation: number) => (generation === 1 ? device : `${device}.${generation}`)

/** The device that writes a log, by the log's stem. */
export const deviceOfStem = (stem: string): DeviceId | undefined => DeviceIdSchema.safeParse(stem.split('.', 1)[0]).data

/** Whether a stem names one of this device's logs. */
export const isStemOf = (stem: string, device: DeviceId) => stem === device || stem.startsWith(`${device}.`)
