import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { PAGE_EDIT_PARAM, withoutPageEditParam } from '../../src/shared/browser/page-edit-address.ts'
import type { EarlyWords } from '../../src/shared/page-editor/messages.ts'

/** A file that is open for editing as a page. */
export type PageEdit = {
  /** Increases with each load for editing. */
  generation: number
  path: string
  /** The text with which the editor starts. */
  src: string
  state: unknown
  url: string
  /** The version of the text on disk. */
  version: string
  /** The address that the page had before this load. */
  before: string | undefined
  /** What the person has typed in the page since the load began. */
  typed: EarlyWords
}

const edits = new Map<string, PageEdit>()

/** The page being edited in each guest, by the guest's DevTools id. */
export const pageEdits = {
  of: (guest: Pick<Guest, 'targetId'> | null | undefined): PageEdit | undefined => (guest ? edits.get(guest.targetId) : undefined),
  begin: (guest: Pick<Guest, 'targetId'>, edit: PageEdit): void => void edits.set(guest.targetId, edit),
  /** The page's source as loaded in its guest. Each element has an id by which the editor recognizes it. */
  stamped: async ({ src }: PageEdit): Promise<string> => (await import('../../src/shared/page-editor/page-source.ts')).stampPageSource(src),
  /** Stores the editor's current content, with which the next load of the address begins. */
  keep(guest: Pick<Guest, 'targetId'>, { state, text }: { state: unknown; text: string }): void {
    const edit = edits.get(guest.targetId)
    if (edit) edits.set(guest.targetId, { ...edit, src: text, state })
  },
  /** Notes what the person still types in the page that is about to be replaced. */
  typed(guest: Pick<Guest, 'targetId'>, words: EarlyWords): void {
    const edit = edits.get(guest.targetId)
    if (edit) edit.typed = words
  },
  end: (guest: Pick<Guest, 'targetId'>): void => void edits.delete(guest.targetId),
}

export const isPageEditAddress = (address: string): boolean => withoutPageEditParam(address) !== address

/** Whether the loaded document is the page of that file, whatever address a script has given it since. */
export function showsFile(document: string | undefined, edit: PageEdit | undefined, path: string): boolean {
  if (document === undefined) return false
  return isPageEditAddress(document) ? edit?.path === path : hostPathOfFileUrl(document) === path
}

/** The address for editing a file. Keeps the query and fragment with which the page was shown. */
export function editAddress(shown: string, fileUrl: string): string {
  const url = new URL(fileUrl)
  const before = URL.parse(withoutPageEditParam(shown))
  if (before?.protocol === 'file:' && before.pathname === url.pathname) {
    url.search = before.search
    url.hash = before.hash
  }
  url.search = `${url.search ? `${url.search}&` : '?'}${PAGE_EDIT_PARAM}=${crypto.randomUUID()}`
  return url.href
}
