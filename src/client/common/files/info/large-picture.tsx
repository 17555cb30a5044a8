import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import { getComputerThumbnailUrl } from '../../../../shared/app-files.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { listedVersion } from '../folders/computer-folder.ts'
import { FileTypeIcon } from '../../file-visuals/file-type-icon.tsx'
import { useTheme } from '../../base/theme-provider.tsx'

/** A large preview of a file, or the icon of its type if there is none. */
export function LargePicture({ hostPath, name }: { hostPath: string; name: string }) {
  const { resolvedTheme } = useTheme()
  const client = useQueryClient()
  // Starts with the thumbnail that the file's row has shown. The version stays fixed, so that a file that is written all the time isn't
  // drawn again and again.
  const [version] = useState(() => listedVersion(client, hostPath))
  const url = getComputerThumbnailUrl({ hostPath, size: 512, theme: resolvedTheme, version })
  const [loaded, setLoaded] = useState<string>()
  const [failed, setFailed] = useState<string>()
  return (
    // In a low window the picture shrinks, to leave room for the information below it.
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

/** A picture's size in pixels after applying its rotation. Undefined until it is known. */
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
