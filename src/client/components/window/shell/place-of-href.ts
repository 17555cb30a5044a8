import { matchScreen } from '../../../../shared/screen-routes.ts'
import type { Place } from '../tab-model/places.ts'

/** The place that an address belongs to; none for what belongs to the whole window. */
export function placeOfHref(href: string): Place | undefined {
  switch (matchScreen(href).kind) {
    case 'inbox':
    case 'chat':
    case 'chatOfSession':
    case 'chatLink':
    case 'task':
    case 'newTab':
      return 'chat'
    case 'computer':
      return 'files'
    case 'browser':
    case 'site':
      return 'browser'
    case 'app':
    case 'apps':
      return 'apps'
    default:
      return undefined
  }
}
