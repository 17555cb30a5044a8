import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import { getComputerThumbnailUrl } from '../../../shared/app-files.ts'
import { cn } from '../../lib/cn.ts'
import { listedModifiedAt } from '../../lib/folders/computer-folder.ts'
import { FileTypeIcon } from '../file-visuals/file-type-icon.tsx'
import { useTheme } from '../theme-provider.tsx'

/** A file drawn large, or the icon of its kind where nothing can draw it. */
export function LargePicture({ hostPath, name }: { hostPath: string; name: string }) {
  const { resolvedTheme } = useTheme()
  const client = useQueryClient()
  // The picture that its row has shown already. One that is written to all the time is not drawn again and again.
  const [version] = useState(() => listedModifiedAt(client, hostPath))
  const url = getComputerThumbnailUrl({ hostPath, size: 512, theme: resolvedTheme, version })
  const [loaded, setLoaded] = useState<string>()
  const [failed, setFailed] = useState<string>()
  return (
    // In a low window it leaves the room to the facts below it.
    <div className="flex h-52 min-h-24 shrink-[99] items-center justify-center overflow-hidden border-b border-border bg-muted p-4">
      {url && failed !== url ? (
        <img
          alt=""
          className={cn('max-h-full max-w-full rounded-xs object-contain shadow-xs dark:brightness-[0.88]', loaded !== url && 'invisible')}
          draggable={false}
          onError={() => setFailed(url)}
          onLoad={() => setLoaded(url)}
          src={url}
        />
      ) : (
        <FileTypeIcon className="size-16" fileName={name} />
      )}
    </div>
  )
}

/** A picture's size in pixels as it is seen, turned where it says so; nothing until it is known. */
export function useImageShape(url: string | undefined): { width: number; height: number } | undefined {
  const [known, setKnown] = useState<{ url: string; width: number; height: number }>()
  useEffect(() => {
    if (!url) return undefined
    const image = new Image()
    image.onload = () => setKnown({ url, width: image.naturalWidth, height: image.naturalHeight })
    image.src = url
    return () => {
      image.onload = null
      image.src = ''
    }
  }, [url])
  return known && known.url === url && known.width > 0 ? { width: known.width, height: known.height } : undefined
}
