import { useAtomValue } from 'jotai'
import { filesCutAtom } from '../../../common/files/files-cut.ts'
import { listingPathOf } from './host-paths.ts'

/** Shows the rows of cut files faintly until they are pasted. `listing` names the element around the rows. */
export function CutRows({ listing, root }: { listing: string; root: string }) {
  const rows = useAtomValue(filesCutAtom).flatMap((hostPath) => [true, false].map((isFolder) => listingPathOf(root, hostPath, isFolder)))
  const selectors = rows.flatMap((row) => (row === undefined ? [] : [`[data-file-system-item="${CSS.escape(row)}"]`]))
  if (!selectors.length) return null
  return <style>{`[data-files-listing="${CSS.escape(listing)}"] :is(${selectors.join()}) { opacity: 0.5 }`}</style>
}
