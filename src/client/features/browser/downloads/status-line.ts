/*
 * Turns a download's state into the one line of text that describes it.
 */
import { formatBytes } from '@tesselwick/shared/format-bytes.ts'
import type { ListedDownload } from '../../../../shared/browser/downloads.ts'

export function statusLine({ exists, isDiskFull, receivedBytes, state, totalBytes, url }: ListedDownload): string {
  switch (state) {
    case 'progressing':
      // A total of 0 counts as unknown, leaving only the received size.
      return totalBytes ? `${formatBytes(receivedBytes)} of ${formatBytes(totalBytes)}` : formatBytes(receivedBytes)
    case 'interrupted':
      return 'Waiting for the connection to come back'
    case 'canceled':
      return 'Stopped'
    case 'failed':
      return isDiskFull ? 'The disk is full' : 'Couldn’t finish downloading'
    case 'completed': {
      if (!exists) return 'Moved or deleted'
      // A `data:` address has an empty hostname, so the site and its dot are left out.
      const site = URL.parse(url)?.hostname.replace(/^www\./, '')
      return [formatBytes(totalBytes || receivedBytes), ...(site ? [site] : [])].join(' · ')
    }
  }
}
