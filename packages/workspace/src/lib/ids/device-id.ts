import type { z } from 'zod'
import { createIdSchema } from './id-schema.ts'
import { nextUlid } from './mint.ts'

/** Identifies one installation of the app. It writes its own files in a workspace under this id. */
export const DeviceIdSchema = createIdSchema('dev_', 'DeviceId')
export type DeviceId = z.infer<typeof DeviceIdSchema>

export const newDeviceId = () => `dev_${nextUlid()}` as DeviceId

type DeviceIdChoice = {
  deviceId: DeviceId
  /** The hash of the machine's own id, if that is known. */
  hardwareId?: string
  reason: 'kept' | 'kept-machine-id-unreadable' | 'new-install' | 'new-machine-id-unreadable' | 'other-hardware'
  /** Whether the caller must save this result. If it has no `hardwareId`, the saved one must be removed. */
  store: boolean
}

/**
 * Chooses the device id for this launch. An id is only valid on the hardware for which it was made, because a copied or restored
 * installation must not write to the files of the original computer.
 */
export function chooseDeviceId(given: {
  stored: { deviceId?: unknown; hardwareId?: unknown }
  /** The machine's own id, or undefined if it can't be read. */
  machineId: string | undefined
  /** Returns the SHA-256 hash of a text. Any encoding will do, because hashes are only compared with each other. */
  digest: (text: string) => string
  newId?: () => DeviceId
}): DeviceIdChoice {
  const { stored, machineId, digest, newId = newDeviceId } = given
  const keptId = DeviceIdSchema.safeParse(stored.deviceId).data
  const keptHardware = typeof stored.hardwareId === 'string' ? stored.hardwareId : undefined
  if (machineId === undefined) {
    if (!keptId) return { deviceId: newId(), reason: 'new-machine-id-unreadable', store: true }
    const known = keptHardware === undefined ? {} : { hardwareId: keptHardware }
    return { deviceId: keptId, ...known, reason: 'kept-machine-id-unreadable', store: false }
  }
  const hardwareId = digest(machineId)
  if (keptId && keptHardware === hardwareId) return { deviceId: keptId, hardwareId, reason: 'kept', store: false }
  return { deviceId: newId(), hardwareId, reason: keptId ? 'other-hardware' : 'new-install', store: true }
}
