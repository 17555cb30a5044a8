import type { FileType } from '@tesselwick/shared/kinds-of-file.ts'
import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { getFileType, isToldByBytes } from '../../../../common/file-visuals/file-kinds.ts'
import type { FileRef } from '../../../../common/files/file-ref.ts'

const TEXT_SNIFF_BYTES = 4096
/** Control characters that programs do write into text: line ends, tabs, page breaks and the escape of terminal colours. */
const CONTROLS_IN_TEXT = new Set([8, 9, 10, 12, 13, 27])

type Asked = Pick<FileRef, 'filename' | 'mimeType' | 'url'>

/** Finds a file's type. Returns undefined while it reads the first bytes of a file whose name doesn't tell. */
export function useFileType({ filename, mimeType, url }: Asked): FileType | undefined {
  const file = { filename, ...(mimeType !== undefined && { mimeType }) }
  const named = getFileType(file)
  const isSniffed = isToldByBytes(file)
  const { data, isPending } = useQuery({
    queryKey: ['file-looks-like-text', url],
    queryFn: ({ signal }) => fileLooksLikeText({ signal, url }),
    enabled: isSniffed,
    placeholderData: keepPreviousData,
    retry: false,
  })
  if (!isSniffed) return named
  if (isPending) return undefined
  return data ? 'text' : named
}

/** Whether a file begins like text. Reads only the beginning. */
export async function fileLooksLikeText({ signal, url }: { signal?: AbortSignal; url: string }): Promise<boolean> {
  const response = await fetch(url, { ...(signal && { signal }) })
  if (!response.ok || !response.body) return false
  const reader = response.body.getReader()
  const { value = new Uint8Array() } = await reader.read()
  await reader.cancel()
  return looksLikeText(value.subarray(0, TEXT_SNIFF_BYTES))
}

function looksLikeText(bytes: Uint8Array): boolean {
  const isMarkedUtf16 = (bytes[0] === 0xff && bytes[1] === 0xfe) || (bytes[0] === 0xfe && bytes[1] === 0xff)
  if (isMarkedUtf16) return true
  const odd = bytes.reduce((count, byte) => count + Number(byte < 32 && !CONTROLS_IN_TEXT.has(byte)), 0)
  return !bytes.includes(0) && odd <= bytes.length / 100
}
