import type { Readable } from 'node:stream'

const NEWLINE = 10

/** Calls `onLine` with each whole line of a stream, without its end. What follows the last line end is half a line and is left out. */
export function readLines(stream: Readable, { maxBytes, onLine, onTooLong }: LineReading): void {
  let pieces: Buffer[] = []
  let length = 0
  const take = (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(NEWLINE); end >= 0; end = chunk.indexOf(NEWLINE, start)) {
      const last = chunk.subarray(start, end)
      start = end + 1
      if (length + last.length > maxBytes) return tooLong()
      const line = pieces.length ? Buffer.concat([...pieces, last]) : last
      pieces = []
      length = 0
      onLine(line.toString('utf8'))
    }
    const rest = chunk.subarray(start)
    length += rest.length
    if (length > maxBytes) return tooLong()
    if (rest.length) pieces.push(rest)
  }
  const tooLong = () => {
    pieces = []
    stream.off('data', take).resume()
    onTooLong()
  }
  stream.on('data', take)
}

type LineReading = { maxBytes: number; onLine: (line: string) => void; onTooLong: () => void }
