/*
 * Fetches a release into a temporary folder, checks its digest, then moves the folder to its
 * version's name. The move comes last, so an interrupted or wrong download never appears under a
 * version. Any failure rejects after the temporary folder is deleted.
 */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createWriteStream } from 'node:fs'
import { chmod, mkdir, mkdtemp, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { finished } from 'node:stream/promises'
import { installRoot } from './installed-copy.ts'
import type { ClaudeCodeRelease } from './release.ts'

const REPORT_EVERY_MS = 250

type Progress = { received: number; total: number }

/** Downloads the release and installs it if the file is exactly the published one. */
export async function downloadRelease(release: ClaudeCodeRelease, onProgress: (progress: Progress) => void, root = installRoot()) {
  await mkdir(root, { recursive: true, mode: 0o700 })
  // The leading dot keeps installed-copy.ts from taking the folder for a version. Being inside the
  // root also keeps the later rename within one folder tree.
  const arriving = await mkdtemp(path.join(root, '.arriving-'))
  try {
    const file = path.join(arriving, release.binary)
    const digest = await downloadTo(release.url, file, 'sha256', release.size, onProgress)
    if (digest !== Buffer.from(release.sha256, 'hex').toString('base64')) throw new Error('The download isn’t the file that was published.')
    await chmod(file, 0o755)
    const place = path.join(root, release.version)
    // A rename can't replace a folder that has files in it, so an earlier copy of this version
    // goes first.
    await rm(place, { recursive: true, force: true })
    await rename(arriving, place)
  } finally {
    await rm(arriving, { recursive: true, force: true })
  }
}

/** Downloads an address to a file and returns its digest in base64. */
async function downloadTo(
  url: string,
  file: string,
  algorithm: string,
  expectedSize: number,
  onProgress: (progress: Progress) => void,
): Promise<string> {
  const response = await fetch(url)
  if (!response.ok) {
    await response.body?.cancel()
    throw new Error(`The download was refused with status ${response.status}.`)
  }
  if (!response.body) throw new Error('The download came back empty.')
  // A missing or unreadable length gives 0 or NaN, so the published size is used. It only serves
  // the progress reports.
  const total = Number(response.headers.get('content-length')) || expectedSize
  const digest = createHash(algorithm)
  const output = createWriteStream(file)
  const written = finished(output)
  // Keeps a write error from counting as an unhandled rejection while the loop waits for the
  // network. The awaits below still receive it.
  written.catch(() => {})
  let received = 0
  let reportedAt = performance.now()
  try {
    for await (const chunk of response.body) {
      digest.update(chunk)
      received += chunk.length
      if (!output.write(chunk)) await Promise.race([once(output, 'drain'), written])
      if (performance.now() - reportedAt <= REPORT_EVERY_MS) continue
      reportedAt = performance.now()
      onProgress({ received, total })
    }
    output.end()
    await written
  } catch (error) {
    output.destroy()
    throw error
  }
  // The loop may have skipped the last chunks' report, so this one brings the progress to its end.
  onProgress({ received, total })
  return digest.digest('base64')
}
