// The kernel keeps keys for whoever belongs to the person's session: Kerberos tickets, passwords of disks, keys of
// mounted folders. No path leads to them, so a filter refuses the calls that do.

const [LOAD, AND, EQUALS, ANSWER] = [0x20, 0x54, 0x15, 0x06]
const ALLOWED = 0x7fff0000
const NO_SUCH_CALL = 0x00050000 | 38
const [CALL_NUMBER, ARCHITECTURE] = [0, 4]
/** The second set of 64-bit calls on x86 has the same numbers with this bit. */
const WITHOUT_X32 = 0xbfffffff

/** `add_key`, `request_key` and `keyctl`, by the kernel's name for the kind of program that calls. */
const KEY_CALLS = {
  x64: { 0xc000003e: [248, 249, 250], 0x40000003: [286, 287, 288] },
  arm64: { 0xc00000b7: [217, 218, 219], 0x40000028: [309, 310, 311] },
}

/** The filter as the kernel takes it, or nothing for a processor whose numbers are not known here. */
export function keyCallFilter(processor: string = process.arch): Buffer | undefined {
  if (processor !== 'x64' && processor !== 'arm64') return undefined
  const steps: [code: number, whenEqual: number, otherwise: number, value: number][] = []
  for (const [architecture, calls] of Object.entries(KEY_CALLS[processor])) {
    steps.push(
      [LOAD, 0, 0, ARCHITECTURE],
      [EQUALS, 0, calls.length + 4, Number(architecture)],
      [LOAD, 0, 0, CALL_NUMBER],
      [AND, 0, 0, WITHOUT_X32],
      ...calls.map((call, index): (typeof steps)[number] => [EQUALS, calls.length - index, 0, call]),
      [ANSWER, 0, 0, ALLOWED],
      [ANSWER, 0, 0, NO_SUCH_CALL],
    )
  }
  steps.push([ANSWER, 0, 0, ALLOWED])
  const filter = Buffer.alloc(steps.length * 8)
  // Both kinds of processor put the low byte first.
  steps.forEach(([code, whenEqual, otherwise, value], index) => {
    filter.writeUInt16LE(code, index * 8)
    filter.writeUInt8(whenEqual, index * 8 + 2)
    filter.writeUInt8(otherwise, index * 8 + 3)
    filter.writeUInt32LE(value, index * 8 + 4)
  })
  return filter
}
