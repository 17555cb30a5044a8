import { REPORT_BYTES, sharedMemory } from '../../../base/system-calls.ts'

// Reports that wait for their answer. They are in memory that outlives the keeper: if it ends in the middle of one, the next keeper goes on
// with it, since the kernel tells each only once. The first slot is for the report at hand, the others are for those that take longer.

const SLOTS = 256
export const SLOTS_BYTES = SLOTS * REPORT_BYTES

export type Report = {
  id: bigint
  thread: number
  call: number
  kind: number
  argument: (index: number) => bigint
}

export function openSlots(file: number) {
  const memory = sharedMemory(file, SLOTS_BYTES)
  const all = Array.from({ length: SLOTS }, (_, slot) => memory.subarray(slot * REPORT_BYTES, (slot + 1) * REPORT_BYTES))
  const idOf = (slot: number) => all[slot].readBigUInt64LE(0)
  return {
    /** The kernel writes here. */
    atHand: all[0],
    idOf,
    read: (slot: number): Report => ({
      id: idOf(slot),
      thread: all[slot].readUInt32LE(8),
      call: all[slot].readInt32LE(16),
      kind: all[slot].readUInt32LE(20),
      argument: (index) => all[slot].readBigUInt64LE(32 + index * 8),
    }),
    /** How often a keeper has begun with a report. The kernel leaves this field alone. */
    begun: (slot: number): number => ++all[slot][12],
    /** Those with a report that an earlier keeper has left. */
    taken: () => Array.from(all.keys()).filter((slot) => idOf(slot) !== 0n),
    /** Makes one of them the report at hand. */
    takeUp(slot: number): void {
      if (slot === 0) return
      all[slot].copy(all[0])
      all[slot].fill(0)
    },
    /** Moves the report at hand to another slot. Returns nothing if all are taken. */
    putAside(): number | undefined {
      const free = all.keys().find((slot) => slot > 0 && idOf(slot) === 0n)
      if (free === undefined) return undefined
      all[0].copy(all[free])
      all[0].fill(0)
      return free
    },
    clear: (slot: number) => void all[slot].fill(0),
  }
}
