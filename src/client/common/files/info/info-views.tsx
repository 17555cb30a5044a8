/*
 * Renders the card's content for a file, a folder, or a selection of none or several items, built
 * from the shared frame and rows. Names, dates and file sizes are shown as the item carries them.
 * Two rows find out more by themselves: a folder's size is requested, and a picture's dimensions
 * come from loading it.
 */
import { useQuery } from '@tanstack/react-query'
import { Files } from 'lucide-react'
import { useIsActiveTab } from '../../../kit/hooks/active-tab.ts'
import { useWatchedFileUrl } from '../use-watched-file-url.ts'
import { macosAsksFirst } from '../folders/macos-asks-first.ts'
import { rpcClient } from '../../base/rpc/client.ts'
import { formatByteSize } from '../listing/sorting.ts'
import { FileTypeIcon } from '../../file-visuals/file-type-icon.tsx'
import { FileSystemFolderGlyph } from '../../file-visuals/folder-glyph.tsx'
import { DateRows, InfoFrame, InfoRow, WalkedSize, WhereRow } from './info-frame.tsx'
import type { InfoItem } from './info-item.ts'
import { LargePicture, useImageShape } from './large-picture.tsx'

/**
 * A package is a folder underneath, so its size is counted like a folder's even if the item
 * carries one. For other files a missing size leaves the row out, while 0 bytes still shows it.
 */
export function FileInfo({ item }: { item: InfoItem }) {
  const { contentType, hostPath, isPackage, kindLabel, name, size } = item
  return (
    <>
      <LargePicture hostPath={hostPath} name={name} />
      <InfoFrame name={name} picture={<FileTypeIcon className="size-8" contentType={contentType} fileName={name} />} sub={kindLabel}>
        <WhereRow hostPath={hostPath} />
        <DateRows item={item} />
        {isPackage ? <FolderSizeRow hostPath={hostPath} /> : size !== undefined && <InfoRow label="Size">{formatByteSize(size)}</InfoRow>}
        {contentType?.startsWith('image/') && <DimensionsRow hostPath={hostPath} />}
      </InfoFrame>
    </>
  )
}

function DimensionsRow({ hostPath }: { hostPath: string }) {
  // A new version of the file has a new address, so the picture is measured again. The row is
  // absent until it has loaded, and stays absent if loading fails.
  const shape = useImageShape(useWatchedFileUrl(hostPath))
  return shape && <InfoRow label="Dimensions">{`${shape.width} × ${shape.height}`}</InfoRow>
}

/**
 * Information about one folder. `isAskedFor` means that the person asked about this folder, so the system may ask them for permission to
 * read it.
 */
export function FolderInfo({ isAskedFor = false, item }: { isAskedFor?: boolean; item: InfoItem }) {
  const { glyphSrc, hostPath, kindLabel, name } = item
  // If the size row is left out, it isn't mounted at all, so no request touches the folder.
  return (
    <InfoFrame name={name} picture={<FileSystemFolderGlyph className="w-11" src={glyphSrc} />} sub={kindLabel}>
      <WhereRow hostPath={hostPath} />
      <DateRows item={item} />
      {(isAskedFor || !macosAsksFirst(hostPath)) && <FolderSizeRow hostPath={hostPath} />}
    </InfoFrame>
  )
}

function FolderSizeRow({ hostPath }: { hostPath: string }) {
  const isUp = useIsActiveTab()
  // The count waits until the tab is active. Returning to the window doesn't start it again, and a
  // failure is shown at once instead of being retried.
  const walk = useQuery({
    ...rpcClient.files.folderSize.queryOptions({ input: { path: hostPath } }),
    enabled: isUp,
    refetchOnWindowFocus: false,
    retry: false,
  })
  return (
    <InfoRow label="Size">
      <WalkedSize walk={walk} />
    </InfoRow>
  )
}

/** Further kinds are only counted. */
const KINDS_SHOWN = 4

export function SeveralInfo({ items }: { items: readonly InfoItem[] }) {
  if (!items.length) return <p className="px-3 py-6 text-center text-sm text-muted-foreground">Nothing selected</p>
  const counts = new Map<string, number>()
  for (const { kindLabel } of items) counts.set(kindLabel, (counts.get(kindLabel) ?? 0) + 1)
  // The sort is stable, so kinds with equal counts stay in the order in which the selection first
  // has them.
  const kinds = Array.from(counts).toSorted(([, one], [, other]) => other - one)
  // With kinds of 5, 3, 2, 1, 1 and 1 items, the first four get their own line and `Others (2)`
  // covers the remaining two.
  const rest = kinds.slice(KINDS_SHOWN).reduce((sum, [, count]) => sum + count, 0)
  // The empty array drops items without a size, while a size of 0 stays in. If any were dropped,
  // `sizes` is shorter than `items`, which brings up the note about folders.
  const sizes = items.flatMap(({ size }) => size ?? [])
  return (
    <InfoFrame
      name={`${items.length} items`}
      picture={<Files absoluteStrokeWidth className="text-muted-foreground" size={28} strokeWidth={1.5} />}
    >
      <InfoRow label="Kinds">
        {kinds.slice(0, KINDS_SHOWN).map(([label, count]) => (
          <span className="block" key={label}>{`${label} (${count})`}</span>
        ))}
        {rest > 0 && <span className="block">{`Others (${rest})`}</span>}
      </InfoRow>
      {sizes.length > 0 && (
        <InfoRow label="Size">
          {formatByteSize(sizes.reduce((sum, size) => sum + size, 0))}
          {sizes.length < items.length && <span className="block text-muted-foreground">Not counting what’s in folders</span>}
        </InfoRow>
      )}
    </InfoFrame>
  )
}
