/*
 * Puts a logged action into words: a title and a context for its row, and a list of texts for
 * searching. `actionText` picks both by the action's kind, using helpers that shorten paths to
 * names, lists to one phrase and addresses to sites. `actionHaystack` starts from the same two
 * texts and adds the paths and addresses behind them. Nothing is kept between calls, and the word
 * for the trash comes from the caller.
 */
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { nameOf } from '../../../shared/host-path.ts'
import { shownAddress } from '../../common/links/page-address.ts'

// Feedback shows its actions with these words too, after their paths and addresses have become "a folder" or a bare site.

/** Words that depend on the operating system. */
export type SystemWords = { trash: string }
type RowWords = { title: string; context: string }

/**
 * A text that doesn't parse gives undefined here, and an address without a host, such as
 * `about:blank`, gives an empty string. `||` catches both and returns the text as it came.
 */
export const siteNameOf = (url: string): string => URL.parse(url)?.hostname.replace(/^www\./, '') || url

/** The path of a page that is a file on this computer. */
export const fileOfPage = (action: PersonAction): string | undefined => (action.kind === 'page' ? hostPathOfFileUrl(action.url) : undefined)

const NAMES_SHOWN = 3
const LIST = new Intl.ListFormat('en-US', { type: 'conjunction' })
/** Joins names into one phrase. `more` counts those that the log didn't keep. */
function namesOf(paths: readonly string[], more = 0): string {
  const names = paths.map(nameOf)
  // Five paths leave a rest of 2 and read "a, b, c, and 2 more". Four leave a rest of 1 and are
  // all written out, since "1 more" would only take the place of a name.
  const rest = names.length + more - NAMES_SHOWN
  return LIST.format(rest > 1 ? [...names.slice(0, NAMES_SHOWN), `${rest} more`] : names)
}

const APP_WORDS = { 'signed in': 'Signed in', disconnected: 'Disconnected', 'failed to sign in': 'Couldn’t sign in' }

/** The text of the row for something that the person did. */
export function actionText(action: PersonAction, { trash }: SystemWords): RowWords {
  switch (action.kind) {
    case 'folder':
    case 'file':
      return { title: nameOf(action.path), context: '' }
    case 'open-with':
      return { title: nameOf(action.path), context: `Opened in ${action.app || 'another app'}` }
    case 'edit':
      return { title: nameOf(action.path), context: 'Edited' }
    case 'move':
    case 'copy':
      return {
        title: namesOf(action.names, action.more),
        context: `${action.kind === 'move' ? 'Moved' : 'Copied'} to ${nameOf(action.to)}`,
      }
    case 'rename':
      return { title: nameOf(action.to), context: `Renamed from ${nameOf(action.from)}` }
    case 'trash':
      return { title: namesOf(action.paths, action.more), context: `Moved to the ${trash}` }
    case 'new-folder':
      return { title: nameOf(action.path), context: 'New folder' }
    case 'chat':
      return { title: action.title, context: 'Chat' }
    case 'page': {
      const path = fileOfPage(action)
      if (path !== undefined) return { title: action.title || nameOf(path), context: '' }
      // A page without a title is named by its address. If that equals the site, the context stays
      // empty so that the row doesn't say the same thing twice.
      const [title, site] = [action.title || shownAddress(action.url), siteNameOf(action.url)]
      return { title, context: site === title ? '' : site }
    }
    case 'download':
      return { title: nameOf(action.path), context: action.url ? `Downloaded from ${siteNameOf(action.url)}` : 'Downloaded' }
    case 'app':
      return { title: action.name, context: APP_WORDS[action.did] }
    case 'update':
      return { title: `${APP_NAME} ${action.to}`, context: 'Updated' }
    case 'permission':
      return {
        title: action.path === undefined ? (action.app ?? '') : nameOf(action.path),
        context: `${action.did === 'allowed' ? 'Allowed' : 'Didn’t allow'} ${action.title} to use it`,
      }
    case 'error':
      // Drops one full stop at the very end; dots inside the message, as in a file name, stay.
      return { title: action.message.replace(/\.$/, ''), context: action.where ? `Error in ${action.where}` : 'Error' }
    case 'screen':
      return { title: action.name, context: '' }
    case 'setting':
      return { title: action.name, context: `Changed to ${action.value}` }
    case 'capped':
      return { title: '', context: '' }
  }
}

/** The texts that a search looks through for an action: its row's words, and the full paths and addresses. */
export function actionHaystack(action: PersonAction, words: SystemWords): string[] {
  const { context, title } = actionText(action, words)
  return [title, context, ...behind(action)]
}

/**
 * A title holds only the last part of a path, and only three names of a long move. Without these
 * texts, a search for a parent folder or for the fifth of five moved files would find nothing.
 */
function behind(action: PersonAction): string[] {
  switch (action.kind) {
    case 'move':
    case 'copy':
      return [action.from, action.to, ...action.names]
    case 'rename':
      return [action.from, action.to]
    case 'trash':
      return action.paths
    case 'page':
      return [action.url, fileOfPage(action) ?? '']
    case 'download':
      return [action.path, action.url ?? '']
    case 'folder':
    case 'file':
    case 'open-with':
    case 'edit':
    case 'new-folder':
      return [action.path]
    case 'permission':
      return [action.path ?? '', action.title]
    default:
      return []
  }
}
