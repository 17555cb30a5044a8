/*
 * Offers an empty address field and opens what is entered there as a page, provided that the words
 * resolve to an address.
 */
import { useWindow } from '../../context.ts'
import { resolveUrlOrSearch } from '../../../../lib/resolve-url-or-search.ts'
import { AddressField } from './address-field.tsx'

/** Where browsing begins. */
export function BrowserStart() {
  const { openPage } = useWindow()
  const open = (words: string) => {
    const url = resolveUrlOrSearch(words)
    if (url !== undefined) openPage(url)
    // False leaves the keyboard and the draft in the field, since AddressField blurs only on true.
    return url !== undefined
  }
  return (
    <div className="grid size-full grid-rows-[1fr_2fr] justify-items-center p-6">
      <div className="flex w-full max-w-140 self-end">
        <AddressField onOpenPage={open} url="" />
      </div>
    </div>
  )
}
