import { blobOf } from '../../../common/files/blob-of.ts'
import { fileAnswerOf } from '../viewers/states/file-answer.ts'
import { toast } from '../../../kit/ui/toast/index.ts'

type Downloaded = { filename: string; url: string }

/** Downloads a file. After an error, tells the person and throws. */
export async function downloadFile({ filename, url }: Downloaded): Promise<void> {
  let isRefused = false
  try {
    const response = await fetch(url)
    isRefused = fileAnswerOf(response).kind === 'refused'
    if (!response.ok) throw new Error(`Failed to fetch file: ${response.statusText}`)
    downloadBlob(await blobOf(response), filename)
  } catch (cause) {
    toast.error('Couldn’t save the file', { cause, ...(isRefused && { description: 'You don’t have permission to open it.' }) })
    throw cause
  }
}

/** The browser reads the URL only once it has started to save, so it must stay valid for a while. */
const KEPT_FOR_MS = 60_000

export function downloadBlob(blob: Blob, filename: string): void {
  const href = URL.createObjectURL(blob)
  Object.assign(document.createElement('a'), { download: filename, href }).click()
  setTimeout(() => URL.revokeObjectURL(href), KEPT_FOR_MS)
}
