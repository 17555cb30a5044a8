/*
 * Draws thumbnails of files on this computer: one large, and optionally a row of small ones. Both
 * sizes go through the same component, which loads a thumbnail out of sight and puts it on the
 * page once it is complete. The row's keys keep repeated files apart, so that React can match each
 * entry to its loaded state.
 */
import { useContext, useEffect, useState } from 'react'
import type { CardPicture } from '@tesselwick/workspace/lib/transcript/work-cards/faces.ts'
import { getComputerThumbnailUrl } from '../../../../../shared/app-files.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { ThemeProviderContext } from '../../../../common/base/theme-provider.tsx'

/** The newest picture at full size, with the earlier ones small below it. */
export function PictureRow({ newest, strip }: { newest: CardPicture; strip: readonly CardPicture[] }) {
  return (
    <div className="absolute inset-0 flex flex-col gap-2 p-2" data-slot="picture-row">
      <FilePicture className="min-h-0 flex-1" picture={newest} />
      {strip.length > 0 && (
        <div className="flex h-9 shrink-0 justify-center gap-1.5">
          {keyed(strip).map(({ key, picture }, index) => (
            <FilePicture
              className={cn('h-full w-12', index === strip.length - 1 ? '[&_img]:ring-2 [&_img]:ring-primary' : 'opacity-80')}
              key={key}
              picture={picture}
            />
          ))}
        </div>
      )}
    </div>
  )
}

/** The same file can be shown twice. */
function keyed(strip: readonly CardPicture[]) {
  // Numbers the repeats of a place: a, b, a become "0 a", "0 b" and "1 a". Adding a picture at the
  // end leaves the earlier keys as they were, so those pictures stay mounted.
  const seen = new Map<string, number>()
  return strip.map((picture) => {
    const before = seen.get(picture.place) ?? 0
    seen.set(picture.place, before + 1)
    return { key: `${before} ${picture.place}`, picture }
  })
}

/** The app's thumbnail of a file. The previous version stays until the new one has loaded completely. */
function FilePicture({ className, picture: { place, version } }: { className?: string; picture: CardPicture }) {
  const theme = useContext(ThemeProviderContext)?.resolvedTheme ?? 'light'
  const address = getComputerThumbnailUrl({ hostPath: place, size: 1024, theme, ...(version !== undefined && { version }) })
  // Holds the address that finished loading, which can lag behind the current one, and the place
  // it belongs to.
  const [loaded, setLoaded] = useState<{ address: string; place: string }>()
  useEffect(() => {
    if (!address) return undefined
    const image = new Image()
    image.onload = () => setLoaded({ address, place })
    image.src = address
    // Drops the handler when the address changes, so that an older picture that arrives late can't
    // replace a newer one.
    return () => {
      image.onload = null
    }
  }, [address, place])
  // Comparing places rather than addresses keeps the old version visible during an update, but
  // clears the picture at once when another file takes its place.
  return (
    <span className={cn('grid place-items-center overflow-hidden', className)} data-slot="file-picture">
      {loaded?.place === place && (
        <img
          alt=""
          className="max-h-full max-w-full rounded-sm object-contain ring-1 ring-border transition-opacity duration-300 motion-reduce:transition-none starting:opacity-0"
          draggable={false}
          src={loaded.address}
        />
      )}
    </span>
  )
}
