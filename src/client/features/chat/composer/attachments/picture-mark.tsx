import { useState } from 'react'
import { FileTypeIcon } from '../../../../common/file-visuals/file-type-icon.tsx'

/** Shown before an attached file's name: the picture itself, or the icon of the file's type. */
export function PictureMark({ filename, picture }: { filename: string; picture: string | undefined }) {
  const [failed, setFailed] = useState<string>()
  if (picture && failed !== picture)
    return (
      <img
        alt=""
        className="size-4 shrink-0 rounded-xs object-cover"
        decoding="async"
        loading="lazy"
        onError={() => setFailed(picture)}
        src={picture}
      />
    )
  return <FileTypeIcon fileName={filename} />
}
