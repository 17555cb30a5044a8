/*
 * Shows an iWork document by the preview picture stored inside its archive. A query reads the
 * first preview that exists, and the viewer then shows the loading state, the picture, or a note
 * that there is none. A picture that the browser can't draw is reported back and leads to the same
 * note.
 */
import { useQuery } from '@tanstack/react-query'
import { Info } from 'lucide-react'
import { useCallback, useState } from 'react'
import { readArchiveMember } from '../../../../common/files/archive-member.ts'
import { ReadOnlyNote } from '../states/editor-notes.tsx'
import { FileLoading } from '../../../../common/pictures/file-loading.tsx'

/** An iWork document has one of these, and newer ones have the first. */
const PREVIEW_MEMBERS = ['preview.jpg', 'QuickLook/Thumbnail.jpg']
/**
 * 32 MiB, or 33,554,432 bytes, the limit handed to the archive reader for one picture.
 */
const MAX_PREVIEW_BYTES = 32 * 1024 * 1024
const APP_NAMES: ReadonlyMap<string, string> = new Map([
  ['key', 'Keynote'],
  ['numbers', 'Numbers'],
  ['pages', 'Pages'],
])

/** Shows the picture of the first page that an iWork document contains. Only Apple's own apps can read the document itself. */
export function IWorkViewer({ filename, url }: { filename: string; url: string }) {
  const { data: preview, error } = useQuery({ queryKey: ['iwork-preview', url], queryFn: () => readPreview(url), retry: false })
  // Holds the blob that failed instead of a flag, so a different preview is tried again.
  const [broken, setBroken] = useState<Blob>()
  if (error) throw error
  // Undefined means that the query is still running, while null means that it found no preview.
  if (preview === undefined) return <FileLoading />
  if (preview && preview !== broken) return <PreviewImage blob={preview} filename={filename} onBroken={() => setBroken(preview)} />
  return (
    <div className="grid size-full place-items-center p-6 text-sm text-muted-foreground">
      <p className="flex max-w-96 gap-2">
        <Info absoluteStrokeWidth className="mt-px flex-none" size={16} strokeWidth={1.5} />
        This {appName(filename)} document has no preview in it. Saved again in {appName(filename)}, it may get one.
      </p>
    </div>
  )
}

function PreviewImage({ blob, filename, onBroken }: { blob: Blob; filename: string; onBroken: () => void }) {
  // Kept the same for one blob, because React would detach and attach a new callback on each
  // render, and so make a new address each time.
  const show = useCallback(
    (image: HTMLImageElement | null) => {
      if (!image) return undefined
      const address = URL.createObjectURL(blob)
      image.src = address
      // React runs this when the image goes away or the blob changes, which lets the browser free
      // the memory behind the address.
      return () => URL.revokeObjectURL(address)
    },
    [blob],
  )
  return (
    <div className="flex min-h-full flex-col bg-shell" data-ground="shell">
      <ReadOnlyNote>This is a picture of the first page. {appName(filename)} can open the whole document.</ReadOnlyNote>
      <div className="grid flex-1 place-items-center p-4">
        <img
          alt={`Preview of ${filename}`}
          className="max-w-full bg-white shadow-sm dark:brightness-[0.88]"
          onError={onBroken}
          ref={show}
        />
      </div>
    </div>
  )
}

function appName(filename: string): string {
  // "Plan.KEY" gives "key" and so "Keynote". Without a dot, `lastIndexOf` gives -1 and the whole
  // name is looked up.
  return APP_NAMES.get(filename.slice(filename.lastIndexOf('.') + 1).toLowerCase()) ?? 'iWork'
}

async function readPreview(url: string): Promise<Blob | null> {
  // The order matters: the second member is only read if the first gives nothing.
  for (const name of PREVIEW_MEMBERS) {
    const preview = await readArchiveMember({ url, name, maxBytes: MAX_PREVIEW_BYTES })
    if (preview) return preview
  }
  // A query function may not return undefined, so a missing preview is null.
  return null
}
