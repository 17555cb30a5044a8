import { useContext, useState, type ReactNode } from 'react'
import { getComputerThumbnailUrl, type ThumbnailSize } from '../../../shared/app-files.ts'
import { cn } from '../../lib/cn.ts'
import { useSeenSrc } from '../file-visuals/seen-src.ts'
import { ThemeProviderContext } from '../theme-provider.tsx'

type PicturedFile = {
  hostPath: string
  /** Names the version of the file that is shown. */
  url: string
}
type ThumbnailPictureProps = {
  className?: string
  /** Stands where the app keeps no picture of the file. */
  fallback: ReactNode
  file: PicturedFile
  size?: ThumbnailSize
}

/** The picture that the app keeps of a file, asked for once it has been on screen for a moment. It fills the frame around it. */
export function ThumbnailPicture({ className, fallback, file: { hostPath, url }, size = 512 }: ThumbnailPictureProps) {
  const theme = useContext(ThemeProviderContext)?.resolvedTheme ?? 'light'
  const version = URL.parse(url, location.href)?.searchParams.get('version') ?? undefined
  const address = getComputerThumbnailUrl({ hostPath, size, theme, version })
  const { ref, src } = useSeenSrc(address || undefined)
  const [loaded, setLoaded] = useState<string>()
  const [failed, setFailed] = useState<string>()
  const isShown = src !== undefined && src !== failed
  return (
    <span className="absolute inset-0 grid place-items-center" ref={ref}>
      {isShown && (
        <img
          alt=""
          // It may stand in written text, whose pictures have a form of their own.
          className={cn('absolute inset-0 size-full! max-w-none! rounded-none!', className)}
          draggable={false}
          onError={({ currentTarget }) => {
            // It is drawn once more before the component is: as broken.
            currentTarget.hidden = true
            setFailed(src)
          }}
          onLoad={() => setLoaded(src)}
          src={src}
        />
      )}
      {/* A picture that is there at once never flashes what stands in for it. */}
      {!(isShown && loaded === src) && <span className="transition-opacity delay-300 duration-300 starting:opacity-0">{fallback}</span>}
    </span>
  )
}
