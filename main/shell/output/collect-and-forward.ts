import { StringDecoder } from 'node:string_decoder'
import { BoundedText } from './bounded-text.ts'
import { utf8Prefix } from './utf8-cuts.ts'

/** What is kept of a program's output for the command's own result. */
export const RETAIN_HEAD_BYTES = 512 * 1024
export const RETAIN_TAIL_BYTES = 512 * 1024
/** A progress bar or one huge line of JSON still streams, in pieces of this size. */
export const MAX_PARTIAL_LINE_BYTES = 64 * 1024

/** Takes text piece by piece; the program is read no faster than that. */
export type ShellOutputSink = (text: string) => void | Promise<void>

/** Makes text of bytes as they arrive, and holds a character back until the whole of it is there. */
export class DisplayDecoder {
  readonly #decoder = new StringDecoder('utf8')

  write(bytes: Uint8Array): string {
    return this.#decoder.write(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength))
  }

  end(): string {
    return this.#decoder.end()
  }
}

/**
 * Reads a program's merged output to its end, hands whole lines on as they come, and answers the
 * beginning and the end of it all. `all` must be a reader of its own: two readers of one stream
 * would each get a part.
 */
export async function collectAndForward({ all, sink }: { all: AsyncIterable<unknown>; sink: ShellOutputSink }): Promise<string> {
  const kept = new BoundedText(RETAIN_HEAD_BYTES, RETAIN_TAIL_BYTES)
  const decoder = new DisplayDecoder()
  let partialLine = ''

  async function handle(piece: string) {
    if (!piece) return
    kept.write(piece)
    const lastBreak = piece.lastIndexOf('\n')
    if (lastBreak !== -1) {
      const lines = partialLine + piece.slice(0, lastBreak + 1)
      partialLine = piece.slice(lastBreak + 1)
      await sink(lines)
    } else partialLine += piece
    while (Buffer.byteLength(partialLine) > MAX_PARTIAL_LINE_BYTES) {
      const part = utf8Prefix(partialLine, MAX_PARTIAL_LINE_BYTES)
      partialLine = partialLine.slice(part.length)
      await sink(part)
    }
  }

  for await (const chunk of all) await handle(chunk instanceof Uint8Array ? decoder.write(chunk) : String(chunk))
  await handle(decoder.end())
  if (partialLine) await sink(partialLine)
  return kept.toString()
}
