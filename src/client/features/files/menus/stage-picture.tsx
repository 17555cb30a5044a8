import { kindOfFile } from '@tesselwick/shared/kinds-of-file.ts'
import { useState, type ReactNode } from 'react'
import { fileVersionIn, PAGE_ASPECT } from '../../../../shared/app-files.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { getFileType } from '../../../common/file-visuals/file-kinds.ts'
import type { ListingEntry } from '../listing/contracts.ts'
import { FileThumbnail } from '../../documents/thumbnail/file-thumbnail.tsx'
import { FileVisual } from '../../../common/file-visuals/file-visual.tsx'
import { fileTabOf } from './row-facts.ts'

const PHOTO_ASPECT = 4 / 3
const READ_AS_TEXT: ReadonlySet<string | undefined> = new Set(['code', 'markdown', 'text'])
const LARGE_PX = '1024'

/** The large preview of a file in the last column. Renders nothing if the file has none. */
export function stageOf(entry: ListingEntry, hostPath: string | undefined): ReactNode {
  const tab = fileTabOf(entry, hostPath)
  if (!tab) return null
  const { contentType, previewImageUrl, previewIsIcon, url } = entry
  // Shown if the picture can't be loaded, for example because the file can't be read.
  const otherwise = <FileVisual className="w-56 max-w-full" file={{ contentType, name: entry.name }} />
  if (url && getFileType(tab) === 'image')
    return <StagePicture fallbackAspect={PHOTO_ASPECT} key={tab.hostPath} otherwise={otherwise} src={url} />
  if (!previewImageUrl) {
    const { filename, hostPath: path, url: address } = tab
    if (!READ_AS_TEXT.has(kindOfFile(getFileType(tab)).viewer)) return null
    return (
      <span className="block" key={path} style={{ width: widthOf(PAGE_ASPECT) }}>
        <FileThumbnail hostPath={path} name={filename} url={address} version={fileVersionIn(address)} />
      </span>
    )
  }
  if (previewIsIcon) return <StagePicture bare fallbackAspect={1} key={tab.hostPath} otherwise={otherwise} src={previewImageUrl} />
  const aspect = contentType?.startsWith('image/') ? PHOTO_ASPECT : PAGE_ASPECT
  return <StagePicture fallbackAspect={aspect} key={tab.hostPath} otherwise={otherwise} src={largeThumbnail(previewImageUrl)} />
}

/** As wide as the container allows without cutting off the picture's bottom. */
const widthOf = (aspect: number) => `min(100%, 100cqh * ${aspect})`

/** The larger version of a row's thumbnail. */
function largeThumbnail(address: string): string {
  const large = new URL(address, location.href)
  large.searchParams.set('thumbnail', LARGE_PX)
  return large.href
}

type StagePictureProps = {
  /** Without a frame, for icons. */
  bare?: boolean
  /** The ratio of width to height until the picture has loaded. */
  fallbackAspect: number
  /** Shown instead of a picture that can't be loaded. */
  otherwise?: ReactNode
  src: string
}

/** A picture that fits completely into its container. It takes up its space before it has loaded, so that nothing below it moves. */
function StagePicture({ bare = false, fallbackAspect, otherwise = null, src }: StagePictureProps) {
  const [loaded, setLoaded] = useState<{ src: string; aspect: number }>()
  const [failed, setFailed] = useState<string>()
  if (failed === src) return otherwise
  const isThere = loaded?.src === src
  const aspect = isThere ? loaded.aspect : fallbackAspect
  return (
    <span
      className={cn('block overflow-clip', !bare && 'rounded-md shadow-sm dark:brightness-[0.88]', !bare && !isThere && 'bg-muted')}
      style={{ aspectRatio: aspect, width: widthOf(aspect) }}
    >
      <img
        alt=""
        className={cn('size-full', !isThere && 'opacity-0')}
        draggable={false}
        onError={() => setFailed(src)}
        onLoad={({ currentTarget: { naturalHeight, naturalWidth } }) =>
          setLoaded({ src, aspect: naturalWidth / naturalHeight || fallbackAspect })
        }
        src={src}
      />
    </span>
  )
}
