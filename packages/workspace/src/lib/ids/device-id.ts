import type { z } from 'zod'
import { createIdSchema } from './id-schema.ts'
import { nextUlid } from './mint.ts'

/** The id under which one install of the app writes its own files into a workspace. */
export const DeviceIdSchema = createIdSchema('dev_', 'DeviceId')
export type DeviceId = z.infer<typeof DeviceIdSchema>

export const newDeviceId = () => `dev_${nextUlid()}` as DeviceId

type DeviceIdChoice = {
  deviceId: DeviceId
  /** The digest of the machine's own id, absent where none is known. */
  hardwareId?: string
  reason: 'kept' | 'kept-machine-id-unreadable' | 'new-install' | 'new-machine-id-unreadable' | 'other-hardware'
  /** Whether the caller must store this answer (and drop a stored hardware id that it lacks). */
  store: boolean
}

/**
 * Which device id this launch writes as. An id belongs to the hardware that it was made on: a copied
 * or restored install must not write into the files of the computer that it came from.
 */
export function chooseDeviceId(given: {
  stored: { deviceId?: unknown; hardwareId?: unknown }
  /** The machine's own id, absent when it cannot be read. */
  machineId: string | undefined
  /** SHA-256 of a text, in any one encoding: it is only compared with itself. */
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
