const MOST_BYTES_A_CHAR = 4

/** A file as far as it was read. */
export type ReadFile = { bytes: Blob; isCut: boolean }

/** A file that was asked for. One that is longer is read a little beyond `mostChars`. */
export async function readFile(response: Response, mostChars = Infinity): Promise<ReadFile> {
  const mostBytes = mostChars * MOST_BYTES_A_CHAR
  // The browser takes a file in by itself, where the window would stand still.
  const length = response.headers.get('content-length')
  if (length !== null && Number(length) <= mostBytes) return { bytes: await response.blob(), isCut: false }
  const chunks: Uint8Array<ArrayBuffer>[] = []
  const reader = response.body?.getReader()
  let size = 0
  while (reader && size <= mostBytes) {
    const { done, value } = await reader.read()
    if (done) break
    chunks.push(value)
    size += value.length
  }
  const isCut = size > mostBytes
  if (isCut) await reader?.cancel()
  return { bytes: new Blob(chunks), isCut }
}

export async function textOf({ bytes, isCut }: ReadFile): Promise<string> {
  // It knows the alphabets of half the world, which few windows ever need.
  const { textToShow } = await import('../../../../shared/file-text.ts')
  return textToShow(new Uint8Array(await bytes.arrayBuffer()), isCut)
}

/** The whole lines of a text that is longer than it may be. */
export function cutText(text: string, mostChars: number): { isCut: boolean; text: string } {
  const isCut = text.length > mostChars
  return { isCut, text: isCut ? text.slice(0, text.lastIndexOf('\n', mostChars) + 1 || mostChars) : text }
}
