import { Files } from 'lucide-react'
import { useSyncExternalStore } from 'react'
import { nameOf } from '../../../../shared/host-path.ts'
import { FileSystemFolderGlyph } from '../../../common/file-visuals/folder-glyph.tsx'
import { getFileType } from '../../../common/file-visuals/file-kinds.ts'
import { usePickedRows, type PickedRows } from './picked-rows.ts'

/**
 * Whether the person has gone from an open picture to a folder or to several things in the list beside it. They are shown in its place then,
 * because keys such as Delete are for them.
 */
export function useIsPictureCovered(file: string | undefined, { now, watch }: PickedRows): boolean {
  const isOther = useSyncExternalStore(watch, () => now().length > 1 || now()[0]?.entry.kind === 'folder')
  return isOther && file !== undefined && getFileType({ filename: nameOf(file) }) === 'image'
}

/** What is selected, in place of the open picture. */
export function PickedInstead({ rows }: { rows: PickedRows }) {
  const [one, ...others] = usePickedRows(rows)
  return (
    <div className="absolute inset-0 z-10 flex flex-col items-center justify-center gap-3 bg-muted p-6 text-center" role="status">
      {others.length ? (
        <Files absoluteStrokeWidth className="text-muted-foreground" size={56} strokeWidth={1.5} />
      ) : (
        <FileSystemFolderGlyph className="w-28" src={one?.entry.glyphSrc} />
      )}
      <p className="max-w-full text-base font-medium wrap-anywhere">
        {others.length ? `${others.length + 1} items selected` : one?.entry.name}
      </p>
    </div>
  )
}
