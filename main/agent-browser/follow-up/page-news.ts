import { CHAT_FOLDER_NAMES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DownloadEnd } from '../../../src/shared/browser/downloads.ts'
import { clip } from './live-regions.ts'

// News about a page that the program driving it doesn't report to the agent.

const MAX_ALERT_CHARS = 500

/** The program dismisses alerts by itself, yet often only the alert says why a form was refused. */
export const alertNews = (message: string): string =>
  `The page showed an alert: "${clip(message.replace(/\s+/g, ' ').trim(), MAX_ALERT_CHARS)}"`

/** Without this note, a click on a link to a file looks as if it had done nothing. */
export const downloadNews = ({ filename, path }: DownloadEnd): string =>
  path === undefined
    ? `The download of ${filename} failed.`
    : `The page gave a file, which is in the user's downloads now: ${path}. For one in your own folders, use \`agent-browser download @ref ${CHAT_FOLDER_NAMES.downloads}/<name>\`.`

/** The page may have sent something before it was kept. */
export const PAGE_WAS_KEPT =
  'The page was about to go elsewhere, but was kept, because it holds what the user has entered. If you were sending, ordering or saving something there, that may well have been done: look in a tab of your own (`agent-browser tab new <address>`) whether it was, and do nothing a second time before you know. If you only followed a link, open its address in a tab of your own.'

export const DEVICES_REFUSED =
  'The page wanted the microphone or camera, and was refused: only the user can let it have them. The tab is marked, and they can allow it there.'
