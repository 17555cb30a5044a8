/**
 * Changes a streamed text line by line, wherever its chunks are split. `atEnd` adds text at the end, where the last line may be incomplete.
 */
export function changeLines(
  change: (line: string, isOpen: boolean) => string,
  atEnd: () => string = () => '',
): TransformStream<Uint8Array, Uint8Array> {
  const decoder = new TextDecoder()
  const encoder = new TextEncoder()
  /** The current line in pieces, since a long one may arrive byte by byte. */
  let line: string[] = []
  const read = (text: string, controller: TransformStreamDefaultController<Uint8Array>) => {
    const [rest, ...further] = text.split('\n')
    line.push(rest)
    for (const next of further) {
      controller.enqueue(encoder.encode(`${change(line.join(''), false)}\n`))
      line = [next]
    }
  }
  return new TransformStream({
    transform: (chunk, controller) => read(decoder.decode(chunk, { stream: true }), controller),
    flush(controller) {
      read(decoder.decode(), controller)
      const last = line.join('')
      const rest = (last && change(last, true)) + atEnd()
      if (rest) controller.enqueue(encoder.encode(rest))
    },
  })
}
