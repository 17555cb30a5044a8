/*
 * Puts the file listing into small hosts that keep a made-up folder in memory, so that it can be
 * driven and observed from outside. Hosted is the shared frame: it passes the items down, records
 * callbacks in arrays on `window`, and puts functions there that change the folder or settle a
 * rename. The other scenes are Hosted with different props, and WithHistory adds a stack of
 * visited folders around it.
 */
import { useEffect, useRef, useState } from 'react'
import { openFindForKeyboard } from '../../../kit/find/find-target.ts'
import { FileSystemIconSpriteSheet } from '../../../common/file-visuals/sprite-sheet.tsx'
import { leaveOutSecondClicks } from '../../../kit/tools/leave-out-second-clicks.ts'
import { TooltipProvider } from '../../../kit/ui/tooltip.tsx'
import type { FileSystemHandle, FileSystemProps, ListingItem, ListingView } from './contracts.ts'

leaveOutSecondClicks()

/** Like in a window of the app, rows can be dragged to other programs. */
const api = {
  startFileDrag(files: string[], carrier: Pick<DataTransfer, 'setData'>) {
    // `ownDraggedFolders` comes from the `await import` below, which works because this body runs
    // when a drag starts, not while the module loads. A dragged `/tour/Scores/` that is among
    // those folders is recorded as `folder /tour/Scores/`, any other path as it is.
    window.dragged.push(files.map((path) => (ownDraggedFolders().includes(path) ? `folder ${path}` : path)))
    carrier.setData('text/uri-list', files.map((path) => `file://${path}`).join('\r\n'))
  },
}
// Static imports are evaluated before any statement here, so turning the two imports below into
// static ones would load their modules before `api` exists.
Object.assign(globalThis, { api })
const { isSelfFileDrag, ownDraggedFolders, releaseSelfFileDrag } = await import('../../../common/files/drag/own-drag.ts')
const { FileSystem } = await import('./file-system.tsx')

const file = (path: string, more: Partial<ListingItem> = {}): ListingItem => ({ kind: 'file', path, size: 1200, ...more })
const folder = (path: string): ListingItem => ({ kind: 'folder', path, hasChildren: true })

const TOUR: ListingItem[] = [
  folder('Photos/'),
  folder('Scores/'),
  file('Scores/Alto.pdf'),
  file('Scores/Bass.pdf'),
  file('apple.txt'),
  file('banana.txt'),
  file('cherry.tar.gz'),
  file('damson.md'),
  file('.secret', { hidden: true }),
]
/**
 * Zero-padding makes the order by name equal the order by number up to 100,000 items: index 7
 * becomes `note 00007.txt` with key `7`.
 */
export const manyItems = (count: number) =>
  Array.from({ length: count }, (_, index) => file(`note ${String(index).padStart(5, '0')}.txt`, { key: String(index) }))

const VIEWS: readonly ListingView[] = ['icons', 'list', 'table', 'columns', 'gallery']

/**
 * What a test can read and do besides clicking: everything that the listing told its host, and changes to the folder like those of an
 * agent.
 */
declare global {
  interface Window {
    told: unknown[][]
    change: (change: (items: readonly ListingItem[]) => readonly ListingItem[]) => void
    listing: FileSystemHandle
    finishRename: (isSaved: boolean) => void
    /** Does what the window's find command does. */
    openFind: () => boolean
    dragged: string[][]
    dropped: unknown[][]
  }
}

function Hosted({ items: first, ...props }: { items: readonly ListingItem[] } & Partial<FileSystemProps>) {
  const [items, setItems] = useState(first)
  const handle = useRef<FileSystemHandle>(null)
  useEffect(() => {
    Object.assign(window, { told: [], dragged: [], dropped: [] })
    window.change = setItems
    window.openFind = openFindForKeyboard
    window.listing = handle.current!
  }, [])
  const tell =
    (name: string) =>
    (...values: unknown[]) => {
      const nameOf = (value: unknown): unknown =>
        Array.isArray(value) ? value.map(nameOf) : value && typeof value === 'object' && 'path' in value ? value.path : value
      // Entries shrink to their paths and functions drop out, so a record holds plain values:
      // renaming apple.txt to pear.txt pushes `['rename', 'apple.txt', 'pear.txt']`.
      window.told.push([name, ...values.filter((value) => typeof value !== 'function').map(nameOf)])
    }
  return (
    <TooltipProvider>
      <FileSystemIconSpriteSheet />
      <div
        className="flex h-120 w-150 flex-col"
        onDragOver={(event) => event.preventDefault()}
        onDrop={() => window.dropped.push([isSelfFileDrag(), ...releaseSelfFileDrag()])}
      >
        <input aria-label="Address" className="border" />
        <FileSystem
          ref={handle}
          items={items}
          renderHeader={({ search, setView }) => (
            <div className="flex h-10 items-center gap-2 px-2">
              {search}
              {VIEWS.map((view) => (
                <button key={view} type="button" onClick={() => setView(view)}>
                  {view}
                </button>
              ))}
            </div>
          )}
          rootTitle="Tour"
          onCopy={tell('copy')}
          onFileOpen={tell('open')}
          onLeaveRoot={tell('leave')}
          onNewFolder={tell('new folder')}
          onOpenSeveral={tell('open several')}
          onQuickLook={tell('look')}
          onQuickLookFollow={tell('follow')}
          onRenameCommit={(entry, name) => {
            tell('rename')(entry, name)
            // Stays pending until `window.finishRename` is called, which leaves time to look at a
            // rename that is still being saved. Each commit replaces that function, so it settles
            // the latest rename.
            return new Promise((resolve, reject) => {
              const to = entry.kind === 'folder' ? `${name}/` : name
              window.finishRename = (isSaved) => {
                if (!isSaved) return reject(new Error('The name is taken'))
                // The new path is queued before the promise resolves, so the folder change is
                // under way when the listing learns the path.
                setItems((now) => now.map((item) => (item.path === entry.path ? { ...item, path: to } : item)))
                resolve(to)
              }
            })
          }}
          onTrash={tell('trash')}
          onWalk={tell('walk')}
          {...props}
        />
      </div>
    </TooltipProvider>
  )
}

export const Draggable = () => <Hosted hostPathOfItem={({ path }) => `/tour/${path}`} items={TOUR} />

export const Tour = () => <Hosted items={TOUR} />
export const BesideFile = () => <Hosted items={TOUR} openBesidePath="apple.txt" />
export const Looking = () => <Hosted items={TOUR} quickLookOpen />
export const Many = () => <Hosted items={manyItems(20_000)} />
export const Hundred = () => <Hosted items={manyItems(100)} onSelectionChange={(_, { length }) => window.told.push(['selected', length])} />

/** A host that stores the current folder, like a tab does with its address. */
export function WithHistory() {
  // The last step is the current folder. Walking first writes the picked row into the step being
  // left, then adds the new one: from the root with `Box 105/` picked, the steps become the root
  // with select `Box 105/`, then `Box 105/` itself. Back drops the last step, and the earlier one
  // brings its selection along.
  const [steps, setSteps] = useState([{ path: '', select: null as string | null }])
  const [arrivals, setArrivals] = useState(0)
  // Kept in state so that one Map lasts as long as the scene; a new one per render would lose the
  // offsets.
  const [offsets] = useState(() => new Map<string, number>())
  const [picked, setPicked] = useState<string | null>(null)
  const items = Array.from({ length: 100 }, (_, index) => [folder(`Box ${index + 100}/`), file(`Box ${index + 100}/list.txt`)]).flat()
  return (
    <>
      <button
        onClick={() => {
          setSteps((now) => now.slice(0, -1))
          setArrivals((now) => now + 1)
        }}
        type="button"
      >
        Back
      </button>
      <Hosted
        arrivals={arrivals}
        items={items}
        onSelectionChange={(lead) => setPicked(lead?.path ?? null)}
        onWalk={(path, select) => setSteps((now) => [...now.slice(0, -1), { ...now.at(-1)!, select: picked }, { path, select }])}
        path={steps.at(-1)!.path}
        scrollOffsets={offsets}
        select={steps.at(-1)!.select}
      />
    </>
  )
}
