import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { PAGE_EDIT_PARAM, withoutPageEditParam } from '../../src/shared/browser/page-edit-address.ts'
import type { EarlyWords } from '../../src/shared/page-editor/messages.ts'
import { stampPageSource } from '../../src/shared/page-editor/page-source.ts'

/** A page of a file that is open for editing. */
export type PageEdit = {
  /** Each load for editing has the next one. */
  generation: number
  path: string
  /** The text that the editor starts from. */
  src: string
  state: unknown
  url: string
  /** Of the text that was on disk. */
  version: string
  /** Where the page was that this load takes the place of. */
  before: string | undefined
  /** What the person typed there since the load began. */
  typed: EarlyWords
}

const edits = new Map<string, PageEdit>()

/** The page that is being edited in each guest, by the guest's DevTools id. */
export const pageEdits = {
  of: (guest: Pick<Guest, 'targetId'> | null | undefined): PageEdit | undefined => (guest ? edits.get(guest.targetId) : undefined),
  begin: (guest: Pick<Guest, 'targetId'>, edit: PageEdit): void => void edits.set(guest.targetId, edit),
  /** The page as its guest loads it: each element has the id by which the editor knows it. */
  stamped: ({ src }: PageEdit): string => stampPageSource(src),
  /** What the editor holds by now: the next load of the address begins with it. */
  keep(guest: Pick<Guest, 'targetId'>, { state, text }: { state: unknown; text: string }): void {
    const edit = edits.get(guest.targetId)
    if (edit) edits.set(guest.targetId, { ...edit, src: text, state })
  },
  /** The page that is about to go still hears the person. */
  typed(guest: Pick<Guest, 'targetId'>, words: EarlyWords): void {
    const edit = edits.get(guest.targetId)
    if (edit) edit.typed = words
  },
  end: (guest: Pick<Guest, 'targetId'>): void => void edits.delete(guest.targetId),
}

export const isPageEditAddress = (address: string): boolean => withoutPageEditParam(address) !== address

/** Whether a file's page is the document that was loaded, whatever address a script gave it since. */
export function showsFile(document: string | undefined, edit: PageEdit | undefined, path: string): boolean {
  if (document === undefined) return false
  return isPageEditAddress(document) ? edit?.path === path : hostPathOfFileUrl(document) === path
}

/** Where a file is open for editing. It keeps what the page was shown with. */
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
