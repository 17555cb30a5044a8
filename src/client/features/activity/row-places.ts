/*
 * Works out where an activity row leads and which search finds more rows like it. `placeOfEntry`
 * and `moreFromOf` both split turns from actions: a turn is judged by its lead request, an action
 * by its kind. Undefined means that there is nowhere to go or nothing to search for, and callers
 * must expect it.
 */
import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { folderOf, nameOf } from '../../../shared/host-path.ts'
import { APPS_HREF, chatHref, fileHref, folderHref, LINK_ADDRESSES, pathOf, SCREEN_ROUTES } from '../../../shared/screen-routes.ts'
import type { OpenTarget } from '../../kit/tools/open-gestures.ts'
import { originHref } from './requests/origin.ts'
import { fileOfPage, siteNameOf } from './row-words.ts'
import { SCREEN_SEPARATOR } from './screen-in-front/screen-action-of.ts'
import type { Entry } from './timeline/timeline.ts'
import { leadOf } from './timeline/turn-row.ts'

export type PlaceTarget = Exclude<OpenTarget, { kind: 'path' }>

const screen = (href: string): PlaceTarget => ({ kind: 'screen', href })
const setting = (name: string) => screen(pathOf(LINK_ADDRESSES.setting, { name }))

/** Logged like a setting, but chosen in a new chat rather than in Settings. */
const MODEL_OF_NEW_CHATS = 'Default model'

/** Where an action's row leads. Undefined for things that are gone or were only seen. */
export function placeOfAction(action: PersonAction): PlaceTarget | undefined {
  switch (action.kind) {
    case 'folder':
    case 'new-folder':
      return screen(folderHref(action.path))
    case 'file':
    case 'edit':
    case 'open-with':
    case 'download':
      return screen(fileHref(action.path))
    case 'rename':
      // Opens the folder with the renamed item selected, under its new name: "/a/2" gives folder
      // "/a" and selection "2".
      return screen(folderHref(folderOf(action.to), nameOf(action.to)))
    case 'move':
    case 'copy':
      // Only the first moved item is selected. With no names the folder opens without a selection.
      return screen(folderHref(action.to, action.names.at(0)))
    case 'chat':
    case 'permission': {
      // The logged id must have the form of a chat id before it goes into an address. One like
      // "../x" fails and the row leads nowhere.
      const chat = ChatIdSchema.safeParse(action.id)
      return chat.success ? screen(chatHref(chat.data)) : undefined
    }
    case 'page': {
      // Tried before the web address, because a page that is a file on this computer opens in the
      // files screen.
      const path = fileOfPage(action)
      if (path !== undefined) return screen(fileHref(path))
      // Only http and https addresses can be opened. Others, such as "javascript:alert(1)", still
      // have a row but no target.
      return /^https?:\/\//i.test(action.url) ? { kind: 'page', url: action.url } : undefined
    }
    case 'setting':
      return action.name === MODEL_OF_NEW_CHATS ? undefined : setting(action.name)
    case 'screen': {
      // "Settings › Memory" splits into the place and its tab, and "Settings" alone falls back to
      // General. For Apps the second part is ignored.
      const [place, part = 'General'] = action.name.split(SCREEN_SEPARATOR)
      if (place === 'Settings') return setting(part)
      return place === 'Apps' ? screen(APPS_HREF) : undefined
    }
    case 'app':
      return screen(APPS_HREF)
    case 'update':
      return screen(SCREEN_ROUTES.releaseNotes)
    case 'error':
    case 'trash':
    case 'capped':
      return undefined
  }
}

/** Where any row leads. A turn leads to the place that its requests came from. */
export function placeOfEntry(entry: Entry): PlaceTarget | undefined {
  if (entry.kind === 'action') return placeOfAction(entry.action)
  const lead = leadOf(entry.turn)
  // A turn may have no lead request, and a lead request may come from a place without an address.
  // Both end as undefined.
  const href = lead && originHref(lead)
  return href === undefined ? undefined : screen(href)
}

/** A search for more rows of the same place, labelled with the place's name. */
type MoreFrom = { label: string; q: string }

export function moreFromOf(entry: Entry): MoreFrom | undefined {
  if (entry.kind === 'turn') return named(leadOf(entry.turn)?.chatTitle)
  const { action } = entry
  switch (action.kind) {
    case 'page': {
      // A local page is grouped by the folder of its file, other pages by the name of their site.
      const path = fileOfPage(action)
      return path === undefined ? named(siteNameOf(action.url)) : folder(folderOf(path))
    }
    case 'file':
    case 'open-with':
    case 'edit':
    case 'new-folder':
    case 'download':
      return folder(folderOf(action.path))
    case 'folder':
      return folder(action.path)
    case 'move':
    case 'copy':
      return folder(action.to)
    case 'rename':
      return folder(folderOf(action.to))
    case 'chat':
    case 'permission':
      return named(action.title)
    default:
      return undefined
  }
}

/**
 * An empty name counts as none, since a search for nothing would match no particular place.
 */
const named = (name: string | undefined): MoreFrom | undefined => (name ? { label: name, q: name } : undefined)
/**
 * The label is short but the search uses the whole path: "/a/Choir" is labelled "Choir", which
 * keeps folders of the same name elsewhere apart.
 */
const folder = (path: string): MoreFrom => ({ label: nameOf(path), q: path })
