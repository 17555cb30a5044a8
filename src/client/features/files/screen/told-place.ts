import { useTabSurface } from '../../../common/tabs/tab-surface.ts'
import { usePickedRows, type PickedRows } from './picked-rows.ts'

type ToldPlaceProps = {
  file: string | undefined
  /** The visible folder. Undefined if it isn't a folder on this computer. */
  folder: string | undefined
  rows: PickedRows
}

/** Tells the row above the tab, and the context of new messages, what the tab shows and what is selected there. */
export function ToldPlace({ file, folder, rows }: ToldPlaceProps) {
  const picked = usePickedRows(rows)
  const walked = folder === undefined ? undefined : { hostPath: folder, walked: folder }
  const isFolderUp = file === undefined
  const selected = picked.flatMap(({ entry, hostPath }) =>
    hostPath === undefined ? [] : [{ kind: entry.kind === 'file' ? ('file' as const) : ('folder' as const), path: hostPath }],
  )
  useTabSurface('view', isFolderUp && folder !== undefined ? { screen: 'files', folder: { display: folder } } : null)
  useTabSurface('walked', (isFolderUp && walked) || null, { stays: true })
  useTabSurface('finder', isFolderUp ? { selected } : null, { stays: true })
  useTabSurface('picked', !isFolderUp && picked.length > 1 ? { count: picked.length, ...(walked && { folder: walked }) } : null)
  return null
}
