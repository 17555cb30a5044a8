import { useContext, useState, type ReactNode } from 'react'
import { fileVersionIn, getComputerThumbnailUrl, type ThumbnailSize } from '../../../../shared/app-files.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { useSeenSrc } from '../../../common/file-visuals/seen-src.ts'
import { ThemeProviderContext } from '../../../common/base/theme-provider.tsx'

type PicturedFile = {
  hostPath: string
  /** The URL includes the version of the file to show. */
  url: string
}
type ThumbnailPictureProps = {
  className?: string
  /** Shown if the app has no thumbnail of the file. */
  fallback: ReactNode
  file: PicturedFile
  size?: ThumbnailSize
}

/** A file's thumbnail, which fills the frame around it. It is requested only after it has been on screen for a moment. */
export function ThumbnailPicture({ className, fallback, file: { hostPath, url }, size = 512 }: ThumbnailPictureProps) {
  const theme = useContext(ThemeProviderContext)?.resolvedTheme ?? 'light'
  const version = fileVersionIn(url)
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
          // The important flags override the style of pictures in written text.
          className={cn('absolute inset-0 size-full! max-w-none! rounded-none!', className)}
          draggable={false}
          onError={({ currentTarget }) => {
            // Otherwise it shows as a broken picture until the component has rendered again.
            currentTarget.hidden = true
            setFailed(src)
          }}
          onLoad={() => setLoaded(src)}
          src={src}
        />
      )}
      {/* The fallback fades in late, so that it doesn't flash before a picture that loads quickly. */}
      {!(isShown && loaded === src) && <span className="transition-opacity delay-300 duration-300 starting:opacity-0">{fallback}</span>}
    </span>
  )
}
