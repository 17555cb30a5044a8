import { atom } from 'jotai'
import { fileUrlOf, hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'

/** The page tabs that are being edited. Others have no entry. */
export const pageEditTabsAtom = atom<Readonly<Record<string, true>>>({})

/** Where the files of edited pages are now, and where they were when their pages were loaded, by tab. */
export const editedPlaces = new Map<string, () => { path: string; shownAt: string }>()

/** The address that a tab's page has, or will have soon if it is being edited and follows its file to another place. */
export function addressAfterEdit(tabId: string, address: string): string {
  const place = editedPlaces.get(tabId)?.()
  return place && hostPathOfFileUrl(address) === place.shownAt ? fileUrlOf(place.path) : address
}
