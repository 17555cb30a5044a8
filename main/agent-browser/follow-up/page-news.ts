import type { Guest, GuestDialog } from '@tesselwick/desktop/types/guests.ts'
import { CHAT_FOLDER_NAMES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DownloadEnd } from '../../../src/shared/browser/downloads.ts'
import { clip } from './live-regions.ts'

// What a page does of which the program that drives it tells the agent nothing.

const MAX_ALERT_CHARS = 500

/** The program closes alerts by itself. A refused form often says only there what is wrong. */
export function tellAlerts(guest: Pick<Guest, 'on'>, tell: (news: string) => void): void {
  let last: GuestDialog | undefined
  guest.on('changed', ({ dialog }) => {
    if (dialog !== last && dialog?.kind === 'alert')
      tell(`The page showed an alert: "${clip(dialog.message.replace(/\s+/g, ' ').trim(), MAX_ALERT_CHARS)}"`)
    last = dialog
  })
}

/** A click on a link to a file looks as if it had done nothing. */
export const downloadNews = ({ filename, path }: DownloadEnd): string =>
  path === undefined
    ? `The download of ${filename} failed.`
    : `The page gave a file, which is in the user's downloads now: ${path}. For one in your own folders, use \`agent-browser download @ref ${CHAT_FOLDER_NAMES.downloads}/<name>\`.`
