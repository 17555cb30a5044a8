export const MALFORMED = "the package's header is malformed"

const LENGTH_DELIMITED = 2
const VARINT_MAX_BYTES = 5

/** The fields of a protobuf message by their numbers, each with its byte strings in the order met. All must be length-delimited. */
export function readFields(message: Uint8Array): Map<number, Uint8Array[]> {
  const fields = new Map<number, Uint8Array[]>()
  let at = 0

  function readVarint(): number {
    let value = 0
    for (let place = 0; place < VARINT_MAX_BYTES; place++) {
      const byte = message[at++]
      if (byte === undefined) break
      // Five times seven bits are more than a shift can hold.
      value += (byte & 0x7f) * 2 ** (7 * place)
      if (byte < 0x80) return value
    }
    throw new Error(MALFORMED)
  }

  while (at < message.length) {
    const tag = readVarint()
    const length = readVarint()
    if (tag % 8 !== LENGTH_DELIMITED || at + length > message.length) throw new Error(MALFORMED)
    const number = Math.floor(tag / 8)
    fields.set(number, [...(fields.get(number) ?? []), message.subarray(at, (at += length))])
  }
  return fields
}
