import { useAtomValue } from 'jotai'
import { filesCutAtom } from '../../../common/files/files-cut.ts'
import type { ListingItem } from '../listing/contracts.ts'
import { hostPathIn } from './host-paths.ts'

type CutRowsProps = { items: readonly ListingItem[]; listing: string; root: string }

/** Shows the rows of cut files faintly until they are pasted. `listing` names the element around the rows. */
export function CutRows({ items, listing, root }: CutRowsProps) {
  const cut = new Set(useAtomValue(filesCutAtom).map(({ key, path }) => key ?? path))
  const rows = cut.size ? items.filter(({ key, path }) => cut.has(key ?? hostPathIn(root, path) ?? '')) : []
  const selectors = rows.map(({ path }) => `[data-file-system-item="${CSS.escape(path)}"]`)
  if (!selectors.length) return null
  return <style>{`[data-files-listing="${CSS.escape(listing)}"] :is(${selectors.join()}) { opacity: 0.5 }`}</style>
}
