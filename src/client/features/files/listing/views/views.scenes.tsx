/*
 * Renders the file listing over the whole window with fixed sample items, in scenes that differ in
 * their items and in one prop. Each scene goes through Staged, which keeps the items and the look
 * in React state and puts their setters, and the listing's handle, on window. Code outside React
 * can then change the items, view, grouping, zoom or width of a mounted scene. These globals exist
 * only once the mount effect has run, and a scene mounted later replaces them.
 */
import { useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { FileSystemIconSpriteSheet } from '../../../../common/file-visuals/sprite-sheet.tsx'
import { TooltipProvider } from '../../../../kit/ui/tooltip.tsx'
import type { FileSystemHandle, FileSystemProps, ListingItem, ListingView } from '../contracts.ts'
import { FileSystem } from '../file-system.tsx'
import type { FileSystemGrouping } from '../../../../common/files/listing/sorting.ts'

const HOUR = 3_600_000
/**
 * Counts back from the moment of the call, so an item keeps its age but not its calendar day: 0.5
 * is half an hour ago, which just after midnight is yesterday.
 */
const ago = (hours: number) => new Date(Date.now() - hours * HOUR).toISOString()
const file = (path: string, size: number, hours: number, more: Partial<ListingItem> = {}): ListingItem => ({
  kind: 'file',
  path,
  size,
  createdAt: ago(hours + 30),
  updatedAt: ago(hours),
  ...more,
})
/**
 * Folder paths end in a slash. `more` is spread last, which lets Empty/ turn `hasChildren` off
 * again.
 */
const folder = (path: string, hours: number, more: Partial<ListingItem> = {}): ListingItem => ({
  kind: 'folder',
  path,
  createdAt: ago(hours + 30),
  updatedAt: ago(hours),
  hasChildren: true,
  ...more,
})
const PICTURE = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="600" height="400"><rect width="600" height="400" fill="#7aa"/><circle cx="300" cy="200" r="120" fill="#fc8"/></svg>')}`

const TOUR: ListingItem[] = [
  folder('Photos of the hall/', 15),
  folder('Photos of the hall/Upstairs/', 16),
  file('Photos of the hall/Stage.jpg', 2_100_000, 40, { url: PICTURE, previewImageUrl: PICTURE }),
  file('Photos of the hall/Upstairs/Balcony.jpg', 2_100_000, 41, { url: PICTURE, previewImageUrl: PICTURE }),
  folder('Sheet music/', 600),
  folder('Locked/', 700),
  folder('Empty/', 700, { hasChildren: false }),
  file('Coach offer 35 seats.pdf', 214_000, 240),
  file('Coach offer 49 seats.pdf', 231_000, 1),
  file('Hostel confirmation.pdf', 96_000, 24),
  file('Letter to parents.docx', 41_000, 0.5),
  file('Minutes 12 November, with everything that was said about the coach and the hostel in Ghent.md', 6000, 1000),
  file('Poster draft.jpg', 2_800_000, 700, { url: PICTURE, previewImageUrl: PICTURE }),
  file('Practice track, second alto.mp3', 7_100_000, 610),
  file('Room list.xlsx', 18_000, 26),
  file('Sign-up list.csv', 3000, 2),
  file('Tour budget.xlsx', 27_000, 3),
  file('Travel insurance.zip', 1_200_000, 9000),
  file('.hidden notes', 12, 9000, { hidden: true }),
]
/**
 * Everything derives from the index, so the list is the same each time except for its dates. Index
 * 7 gives "Note 00007 …" with the ending jpg (7 % 5 = 2), 700 bytes and an age of 1.75 hours. The
 * padding makes the order by name equal the order by index.
 */
const many = (count: number) =>
  Array.from({ length: count }, (_, index) => {
    const kind = ['txt', 'pdf', 'jpg', 'xlsx', 'mp3'][index % 5]
    return file(`Note ${String(index).padStart(5, '0')} of the long tour through Flanders.${kind}`, index * 100, index / 4, {
      key: String(index),
    })
  })

type Look = { view: ListingView; group: FileSystemGrouping | null; zoom: number; width?: number }
declare global {
  interface Window {
    setItems: (change: (items: readonly ListingItem[]) => readonly ListingItem[]) => void
    look: (changed: Partial<Look>) => void
    handle: FileSystemHandle
  }
}

function Staged({ items: first, ...more }: { items: readonly ListingItem[] } & Partial<FileSystemProps>) {
  // `first` is only the initial state. Later changes to the items have to come through
  // `window.setItems`.
  const [items, setItems] = useState(first)
  const [{ group, view, width, zoom }, setLook] = useState<Look>({ group: null, view: 'table', zoom: 1 })
  const handle = useRef<FileSystemHandle>(null)
  useEffect(() => {
    window.setItems = setItems
    // flushSync finishes the render before `look` returns, so the caller can measure the new
    // layout at once. Fields that are left out keep their value.
    window.look = (changed) => flushSync(() => setLook((look) => ({ ...look, ...changed })))
    // React attaches refs before it runs effects, so the handle can be read here but not yet
    // during the first render.
    window.handle = handle.current!
  }, [])
  // The size is divided by the zoom to keep filling the window: at zoom 2 the box is 50vh high and
  // is drawn twice as large.
  return (
    <TooltipProvider>
      <FileSystemIconSpriteSheet />
      <div
        className="flex flex-col bg-background text-foreground"
        style={{ '--app-zoom': zoom, height: `${100 / zoom}vh`, width: width ?? `${100 / zoom}vw`, zoom } as object}
      >
        <FileSystem
          group={group}
          items={items}
          onRenameCommit={(_, name) => Promise.resolve(name)}
          ref={handle}
          renderUnreadable={(path) => path === 'Locked/' && 'You may not look into this folder.'}
          rootTitle="Tour 2027"
          view={view}
          {...more}
        />
      </div>
    </TooltipProvider>
  )
}

export const Tour = () => <Staged items={TOUR} />
export const BesideFile = () => <Staged items={TOUR} openBesidePath="Photos of the hall/Stage.jpg" />
export const Some = () => <Staged items={many(500)} />
export const Many = () => <Staged items={many(20_000)} />
