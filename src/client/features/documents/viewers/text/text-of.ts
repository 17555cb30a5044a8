import { blobOf } from '../../../../common/files/blob-of.ts'

const MOST_BYTES_A_CHAR = 4

/** A file, or its beginning if `isCut`. */
export type ReadFile = { bytes: Blob; isCut: boolean }

/** Reads a response's file. Stops a little beyond `mostChars` if the file is longer. */
export async function readFile(response: Response, mostChars = Infinity): Promise<ReadFile> {
  const mostBytes = mostChars * MOST_BYTES_A_CHAR
  // The browser reads a blob in the background, where reading chunks would block the window.
  const length = response.headers.get('content-length')
  if (length !== null && Number(length) <= mostBytes) return { bytes: await blobOf(response), isCut: false }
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

export async function decodedText({ bytes, isCut }: ReadFile): Promise<string> {
  // Loaded on demand: it includes tables for many old encodings, which few windows need.
  const { textToShow } = await import('../../../../../shared/file-text.ts')
  return textToShow(new Uint8Array(await bytes.arrayBuffer()), isCut)
}

/** Shortens a text that is too long, at the end of a line. */
export function cutText(text: string, mostChars: number): { isCut: boolean; text: string } {
  const isCut = text.length > mostChars
  return { isCut, text: isCut ? text.slice(0, text.lastIndexOf('\n', mostChars) + 1 || mostChars) : text }
}
