import { CHAT_FOLDER_NAMES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DownloadEnd } from '../../../src/shared/browser/downloads.ts'
import { clip } from './live-regions.ts'

// What a page does of which the program that drives it tells the agent nothing.

const MAX_ALERT_CHARS = 500

/** The program closes alerts by itself. A refused form often says only there what is wrong. */
export const alertNews = (message: string): string =>
  `The page showed an alert: "${clip(message.replace(/\s+/g, ' ').trim(), MAX_ALERT_CHARS)}"`

/** A click on a link to a file looks as if it had done nothing. */
export const downloadNews = ({ filename, path }: DownloadEnd): string =>
  path === undefined
    ? `The download of ${filename} failed.`
    : `The page gave a file, which is in the user's downloads now: ${path}. For one in your own folders, use \`agent-browser download @ref ${CHAT_FOLDER_NAMES.downloads}/<name>\`.`
