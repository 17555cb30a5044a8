/** One step of a filter for system calls. The second and third tell how many steps to skip if its comparison holds, and if not. */
export type Step = [code: number, whenEqual: number, otherwise: number, value: number]

/** A filter in the kernel's format. */
export function callFilter(steps: readonly Step[]): Buffer {
  const filter = Buffer.alloc(steps.length * 8)
  // All kinds of processor that are listed are little-endian.
  steps.forEach(([code, whenEqual, otherwise, value], index) => {
    filter.writeUInt16LE(code, index * 8)
    filter.writeUInt8(whenEqual, index * 8 + 2)
    filter.writeUInt8(otherwise, index * 8 + 3)
    filter.writeUInt32LE(value, index * 8 + 4)
  })
  return filter
}
