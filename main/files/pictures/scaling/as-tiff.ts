const [SHORT, LONG, BYTES] = [3, 4, 7]

/** Wraps pixels of red, green, blue and opacity into a file, because `sharp` takes color profiles only from files. */
export function asTiff(pixels: Uint8Array, { height, width }: { height: number; width: number }, profile: Uint8Array): Buffer {
  const tags = 11
  const profileAt = 8 + 2 + tags * 12 + 4
  const directory = [
    [256, LONG, 1, width],
    [257, LONG, 1, height],
    [258, SHORT, 1, 8], // bits of each channel
    [259, SHORT, 1, 1], // not compressed
    [262, SHORT, 1, 2], // RGB
    [273, LONG, 1, profileAt + profile.length],
    [277, SHORT, 1, 4], // channels
    [278, LONG, 1, height],
    [279, LONG, 1, pixels.length],
    [338, SHORT, 1, 2], // The fourth channel is opacity.
    [34675, BYTES, profile.length, profileAt],
  ]
  const head = Buffer.alloc(profileAt)
  head.write('II*\0', 'latin1')
  head.writeUInt32LE(8, 4)
  head.writeUInt16LE(tags, 8)
  for (const [index, [tag, type, count, value]] of directory.entries()) {
    const at = 10 + index * 12
    head.writeUInt16LE(tag, at)
    head.writeUInt16LE(type, at + 2)
    head.writeUInt32LE(count, at + 4)
    head.writeUInt32LE(value, at + 8)
  }
  return Buffer.concat([head, profile, pixels])
}
