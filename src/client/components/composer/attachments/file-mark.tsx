import { File } from 'lucide-react'
import { useState } from 'react'
import { fileTint } from './file-tint.ts'

/** What stands before an attached file's name: the picture itself, or the icon of the file's type. */
export function FileMark({ filename, picture }: { filename: string; picture: string | undefined }) {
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
  return <File absoluteStrokeWidth className="shrink-0" size={16} strokeWidth={1.5} style={{ color: fileTint(filename) }} />
}
