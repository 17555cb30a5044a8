/*
 * Streams a download to disk under a size limit, and hashes a file. `downloadFile` doesn't check
 * the content; `sha256Of` gives the caller the digest to compare. If a download fails halfway, the
 * handle is closed but the partial file stays.
 */
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { open } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'
import { messageOf } from '@tesselwick/shared/message-of.ts'

/** Some hundred megabytes over a slow line. */
const DOWNLOAD_TIMEOUT_MS = 60 * 60_000

export type Download = {
  url: string
  file: string
  /** More than this is never written. */
  maxBytes: number
  /** Hears how many bytes have come, at each further tenth. */
  onTenth: (received: number) => void
}

export async function downloadFile({ file, maxBytes, onTenth, url }: Download): Promise<void> {
  const response = await fetch(url, { signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS) }).catch((error: unknown) => {
    throw new Error(`could not reach ${new URL(url).host} (${causeOf(error)})`)
  })
  if (!response.ok || !response.body) throw new Error(`the download failed with HTTP ${response.status}`)
  // A missing or unreadable length becomes 0, which turns the progress off but not the size limit.
  const total = Number(response.headers.get('content-length')) || 0
  const handle = await open(file, 'w')
  try {
    let [received, lastTenth] = [0, 0]
    for await (const chunk of response.body) {
      received += chunk.length
      // Checked before the write, so the chunk that crosses the limit never reaches the file.
      if (received > maxBytes) throw new Error(`the download is longer than the pinned ${maxBytes} bytes`)
      await handle.writeFile(chunk)
      // With 35 of 100 bytes received this is 3. A chunk that jumps from 1 to 3 is reported once,
      // and the full 10 not at all.
      const tenth = total ? Math.floor((received * 10) / total) : 0
      if (tenth <= lastTenth || tenth >= 10) continue
      lastTenth = tenth
      onTenth(received)
    }
  } finally {
    await handle.close()
  }
}

/**
 * `fetch` rejects with a general message and keeps the network error in `cause`.
 */
function causeOf(error: unknown): string {
  const cause = error instanceof Error ? (error.cause ?? error) : error
  return messageOf(cause)
}

export async function sha256Of(file: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(file), hash)
  return hash.digest('hex')
}
