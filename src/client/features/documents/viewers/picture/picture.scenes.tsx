import { atom, getDefaultStore, useAtomValue } from 'jotai'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { zoomAtom } from '../../../../common/base/window-layout.ts'
import { ZoomRoot } from '../../../../common/base/zoom-root.tsx'
import { ImageViewer } from '../../../../common/pictures/image-viewer.tsx'

const store = getDefaultStore()
type Shown = { filename: string; previewUrl?: string; version?: number }
const shownAtom = atom<Shown>()
const picture = {
  failed: [] as string[],
  open: (filename: string, previewUrl?: string) =>
    flushSync(() => store.set(shownAtom, { filename, ...(previewUrl !== undefined && { previewUrl }) })),
  rewrite: (version: number) => flushSync(() => store.set(shownAtom, (shown) => shown && { ...shown, version })),
  zoom: (zoom: number) => store.set(zoomAtom, zoom),
}
declare global {
  interface Window {
    picture: typeof picture
  }
}
Object.assign(window, { picture })

/** Pictures from addresses that the test serves, one replacing the other. */
export function Pictures() {
  const shown = useAtomValue(shownAtom)
  const [controls, setControls] = useState<HTMLElement | null>(null)
  return (
    <ZoomRoot>
      <div className="absolute inset-0 flex flex-col bg-background text-sm">
        <div className="flex h-10 flex-none items-center justify-end px-2" ref={setControls} />
        <div className="relative min-h-0 flex-1">
          {shown && (
            <ImageViewer
              controlsInto={controls}
              file={{
                filename: shown.filename,
                url: `https://pictures.test/${shown.filename}${shown.version ? `?version=${shown.version}` : ''}`,
              }}
              key={shown.filename}
              onError={() => picture.failed.push(shown.filename)}
              previewUrl={shown.previewUrl}
            />
          )}
        </div>
      </div>
    </ZoomRoot>
  )
}
