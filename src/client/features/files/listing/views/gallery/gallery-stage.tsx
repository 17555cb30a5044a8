import { useState } from 'react'
import { PAGE_ASPECT } from '../../../../../../shared/app-files.ts'
import { viewerKindForFile } from '../../../../../common/file-visuals/file-kinds.ts'
import { FileVisual } from '../../../../../common/file-visuals/file-visual.tsx'
import type { ListingEntry } from '../../contracts.ts'

/** A large view of a file. Pictures are shown directly, everything else as its thumbnail. So are pictures that can't be decoded. */
export function FileSystemGalleryStage({ file }: { file: ListingEntry }) {
  const { name, url } = file
  const [failed, setFailed] = useState<string>()
  return viewerKindForFile(file) === 'image' && url && url !== failed ? (
    <img
      alt={name}
      className="max-h-full max-w-full rounded-md object-contain"
      decoding="async"
      draggable={false}
      onError={() => setFailed(url)}
      src={url}
    />
  ) : (
    <FileVisual className="w-56 max-w-full" file={file} pageAspect={PAGE_ASPECT} />
  )
}
