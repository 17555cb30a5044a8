/*
 * Sets up a page in which scripted handlers answer the information card's requests, and offers two
 * scenes that render the card. `Card` shows fixed items that a test picks, while `OpenFile`
 * follows one file through a folder listing and a stream of facts. Both share `window.info`, where
 * a test changes answers, wakes the stream, reads the request log and reaches the state setter of
 * the mounted scene.
 */
import { os } from '@orpc/server'
import { useState } from 'react'
import type { FolderPatch } from '../../../../shared/computer-folder-patch.ts'
import { serveInPage } from '../../base/rpc/scripted-rpc.fixture.ts'

/** The main process's requests, by the last part of their paths. */
const asked: string[] = []
const HOME = '/home/ann'
const changes = {
  facts: { modifiedAt: 5.5, version: '5.5-41300-6' } as { modifiedAt: number; version: string } | null,
  // The stream puts a new resolver here each time it starts to wait. A call before that wakes
  // nothing.
  tell: () => {},
  size: Promise.withResolvers<void>(),
}

/**
 * The first version in the facts, `5.5-41300-6`, matches `modifiedAt`, `size` and `changedAt`
 * here, so the listing and the stream describe the same state of the file.
 */
const entry = { createdAt: Date.UTC(2026, 11, 2, 18), modifiedAt: 5.5, changedAt: 6, path: `${HOME}/Choir/Poster draft.jpg`, size: 41_300 }
const folder: FolderPatch = {
  kind: 'snapshot',
  folder: {
    kind: 'listing',
    path: `${HOME}/Choir`,
    display: '~/Choir',
    entries: [{ ...entry, kind: 'file', mimeType: 'image/jpeg', name: 'Poster draft.jpg' }],
    total: 1,
    truncated: false,
  },
}
/**
 * Changes only the type, without checking the value. The comma keeps `<Input,>` from being read as
 * a JSX tag.
 */
const input = <Input,>(given: unknown) => given as Input
serveInPage({
  files: {
    live: {
      info: os.handler(async function* () {
        // Yields the current facts at once, then one more value for each wait that `tell` ends.
        for (;;) {
          yield changes.facts
          await new Promise<void>((resolve) => (changes.tell = resolve))
        }
      }),
    },
    folderSize: os.handler(async ({ input: given }) => {
      // Logged before the wait, so a test can see the request while its answer is held back.
      asked.push(`size of ${input<{ path: string }>(given).path}`)
      // The promise is read when a request arrives, so replacing `changes.size` affects later
      // requests and not one that is already waiting.
      await changes.size.promise
      return { bytes: 7_100_000, complete: false }
    }),
  },
  workspace: {
    computer: {
      live: {
        list: os.handler(async function* ({ signal }) {
          asked.push('list')
          yield folder
          // The listing never changes, so the stream just stays open until its subscriber aborts.
          // `left` in the log then shows that the subscription has ended.
          await new Promise((resolve) => signal?.addEventListener('abort', resolve))
          asked.push('left')
        }),
      },
      places: os.handler(() => ({ pinned: [], volumes: [] })),
    },
  },
})
/**
 * These imports are dynamic because static ones are evaluated before any statement of this module,
 * so the client would load before `serveInPage` has run.
 */
const { QueryClientProvider } = await import('@tanstack/react-query')
const { sharedQueryClient } = await import('../../base/rpc/query-client.ts')
const { ActiveTabProvider } = await import('../../../kit/hooks/active-tab.ts')
const { useWatchedFileGone, useWatchedFileUrl } = await import('../use-watched-file-url.ts')
const { FileSystemIconSpriteSheet } = await import('../../file-visuals/sprite-sheet.tsx')
const { ThemeProvider } = await import('../../base/theme-provider.tsx')
const { FileInfoCard } = await import('./file-info-card.tsx')
const { useFileItem } = await import('./info-item.ts')

const dates = { createdAt: '2026-12-02T18:22:00Z', modifiedAt: '2026-12-18T10:05:00Z' }
/**
 * `as const` keeps the literal kinds that the card's items need. The folder and the disk have no
 * `size`, as a folder's is requested separately.
 */
const ITEMS = {
  letter: {
    ...dates,
    hostPath: `${HOME}/Documents/Choir/Tour 2027/Letter to the parents of everyone who sings.docx`,
    kind: 'file',
    kindLabel: 'Word document',
    name: 'Letter to the parents of everyone who sings.docx',
    size: 41_300,
  },
  old: {
    createdAt: '1970-01-01T00:00:00Z',
    hostPath: '/media/disk/notes.txt',
    kind: 'file',
    kindLabel: 'Plain text',
    name: 'notes.txt',
    size: 12,
  },
  folder: { ...dates, hostPath: `${HOME}/Documents/Choir`, kind: 'folder', kindLabel: 'Folder', name: 'Choir' },
  disk: { hostPath: '/Volumes/Backup', kind: 'folder', kindLabel: 'Folder', name: 'Backup' },
} as const
type Selected = { items: readonly (keyof typeof ITEMS)[]; askedFor?: string }

declare global {
  interface Window {
    info: { asked: string[]; changes: typeof changes; select: (selected: Selected) => void; show: (isUp: boolean) => void }
  }
}
// Has to exist before a scene renders, since the scenes assign their setters into this object.
// `asked` and `changes` are the same objects that the handlers use, so changes made by a test
// reach them.
window.info = { asked, changes, select() {}, show() {} }

/** The tests choose what is selected. */
export function Card() {
  const [shown, setShown] = useState<Selected>({ items: ['letter'] })
  Object.assign(window.info, { select: setShown })
  return (
    <QueryClientProvider client={sharedQueryClient}>
      <ThemeProvider>
        <FileSystemIconSpriteSheet />
        <div className="relative h-150 w-200 bg-background text-sm">
          <FileInfoCard askedFor={shown.askedFor} items={shown.items.map((name) => ITEMS[name])} onClose={() => setShown({ items: [] })} />
        </div>
      </ThemeProvider>
    </QueryClientProvider>
  )
}

/**
 * Puts the end of the address, the kind, the size and the file's presence in one line, so that a
 * test can compare them together.
 */
function Viewer() {
  const item = useFileItem(entry.path)
  const url = useWatchedFileUrl(entry.path)
  const isGone = useWatchedFileGone(entry.path)
  return (
    <>
      <output>{`${url?.replace(/.*\//, '')} ${item?.kindLabel} ${item?.size} ${isGone ? 'gone' : 'there'}`}</output>
      {item && <FileInfoCard items={[item]} onClose={() => {}} />}
    </>
  )
}

/** A file that is open in a tab. */
export function OpenFile() {
  // Hiding only changes the value of the provider. The viewer stays mounted, so it keeps its state
  // while the tab is in the background.
  const [isUp, setUp] = useState(true)
  Object.assign(window.info, { show: setUp })
  return (
    <QueryClientProvider client={sharedQueryClient}>
      <ThemeProvider>
        <FileSystemIconSpriteSheet />
        <ActiveTabProvider value={{ id: 'a', isActive: isUp }}>
          <div className="relative h-150 w-200">
            <Viewer />
          </div>
        </ActiveTabProvider>
      </ThemeProvider>
    </QueryClientProvider>
  )
}
