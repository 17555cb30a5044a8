import type { BookmarkBatch, BookmarksSnapshot } from '../src/shared/bookmarks.ts'
import type { WindowState } from '../src/shared/bridge-messages.ts'
import type { Api, CapturedException, OpChannel, OpenSession } from '../src/shared/bridge.ts'
import type { DraftBatch, DraftsSnapshot, StagedItem, StageRequest, TrashRequest } from '../src/shared/drafts.ts'
import { NO_BOOKMARKS, NO_DRAFTS } from '../src/shared/empty-stores.ts'
import { isKeptFile, type KeptFile, type KeptState, type KeptValues } from '../src/shared/kept-files.ts'
import { createMainLink, type LinkPort, type MainLink } from './main-link.ts'
import { takeWindowChords, type KeyTarget } from './window-chords.ts'

export type PageServices = {
  /** The values that the main process gave the window when it opened. */
  boot: Record<string, unknown>
  /** A reloaded page needs newer values than the window opened with. */
  isReload: boolean
  openPort: (name: string) => LinkPort
  /** Blocks until the main process answers, and throws what it throws. */
  askSync: (name: string, value: unknown) => unknown
  pathOfFile: (file: File) => Promise<string | undefined>
  /** The files that the main process has handed to the page under a key. */
  filesAtHand?: (key: number) => readonly File[]
  /** Lets the drag that is starting take these files into the web pages of the app's windows, too. */
  dragIntoGuests?: (key: number) => void
  /** Where to listen for the window's keys. */
  keys?: KeyTarget
  /** Keeps the person's next keys until the main process has answered a chord. */
  keepKeys?: () => void
  /** Whether any of the kept keys are letters. */
  hasLettersWaiting?: (event: KeyboardEvent) => boolean
}

/** Makes the page's `api`. The page starts even if the main process fails to answer something. */
export function createApi({
  boot,
  isReload,
  openPort,
  askSync,
  filesAtHand = () => [],
  dragIntoGuests,
  pathOfFile,
  keepKeys,
  hasLettersWaiting,
  keys,
}: PageServices): Api {
  const ask = (name: string, value?: unknown) => {
    try {
      return askSync('bridge', { name, value })
    } catch (error) {
      console.error(`The main process did not answer "${name}"`, error)
      return undefined
    }
  }
  const state = objectOf(isReload || !boot.windowState ? ask('state') : boot.windowState) as Partial<WindowState>
  const link = createMainLink({ openPort, told: state.told ?? -1 })
  const text = (name: string) => (typeof boot[name] === 'string' ? boot[name] : undefined)

  const bookmarks = mirrorChannel<BookmarksSnapshot, BookmarkBatch>(
    link,
    'bookmarks',
    isBookmarks(state.bookmarks) ? state.bookmarks : NO_BOOKMARKS,
  )
  const drafts = mirrorChannel<DraftsSnapshot, DraftBatch>(link, 'drafts', isDrafts(state.drafts) ? state.drafts : NO_DRAFTS)
  const keptState = keptStateOf(link, keptFilesOf(state.keptState), (key) => ask('other-windows', key))
  const workspace = openingOf(state.isWorkspaceOpen ?? false)
  link.onMessage('workspace-opened', workspace.open)
  link.onMessage('state', (value, heard) => {
    const next = objectOf(value) as Partial<WindowState>
    if (isBookmarks(next.bookmarks)) bookmarks.take(next.bookmarks)
    if (isDrafts(next.drafts)) drafts.take(next.drafts)
    keptState.takeAll(keptFilesOf(next.keptState), heard)
    if (next.isWorkspaceOpen) workspace.open()
    chords?.setSetupUp(next.isSetupUp ?? false)
  })

  /** The window reports that it has finished once all of these have settled. */
  const finishing = new Set<() => void | Promise<void>>()
  link.onMessage('finish', (token) => {
    const work = Array.from(finishing, async (finish) => finish())
    void Promise.allSettled(work).then(() => link.send('finished', token))
  })

  const movedListeners = new Set<(moved: { from: string; to: string }) => void>()
  link.onMessage('file-moved', (value) => {
    const { from, to } = objectOf(value)
    if (typeof from !== 'string' || typeof to !== 'string') return
    for (const listener of Array.from(movedListeners)) listener({ from, to })
  })

  const chords =
    keys &&
    takeWindowChords(keys, {
      platform: text('platform') ?? '',
      isSetupUp: state.isSetupUp ?? false,
      waits: (event) => hasLettersWaiting?.(event) ?? false,
      press(pressed) {
        keepKeys?.()
        link.send('chord', pressed)
      },
    })
  link.onMessage('setup-up', (isUp) => chords?.setSetupUp(isUp === true))

  /** Tells the current drag from earlier ones. */
  let dragKey = 0
  const systemRegion = text('systemRegion')
  const windowType = text('windowType')
  return {
    bookmarks: bookmarks.channel,
    drafts: Object.assign(drafts.channel, {
      stage: async (request: StageRequest) => (await link.ask('drafts.stage', request)) as StagedItem,
      trash: async (request: TrashRequest) => {
        await link.ask('drafts.trash', request)
      },
    }),
    keptState: keptState.api,
    captureException: async (payload) => {
      const captured = objectOf(await link.ask('capture-exception', payload)) as Partial<CapturedException>
      const { fingerprint, id } = captured
      return typeof fingerprint === 'string' && typeof id === 'string' ? { fingerprint, id } : null
    },
    codeEditorFocus: (focused) => chords?.setInCodeEditor(focused === true),
    getFilePath: async (file) => (await pathOfFile(file)) ?? '',
    homeDir: text('homeDir') ?? '',
    ...(state.preferences && { initialPreferences: state.preferences }),
    ...(state.setup && { initialSetupState: state.setup }),
    ...(state.isUpgrading && { isUpgrading: true }),
    isWorkspaceOpen: state.isWorkspaceOpen ?? false,
    onWorkspaceOpened: workspace.onOpened,
    onLeaving(finish) {
      const own = () => finish()
      finishing.add(own)
      return () => void finishing.delete(own)
    },
    onFileMoved(listener) {
      movedListeners.add(listener)
      return () => void movedListeners.delete(listener)
    },
    recordAction: (action) => void link.send('record-action', action),
    rendererLog: (entry) => void link.send('renderer-log', entry),
    prepareFileDrag: (files) => void link.send('prepare-drag', { key: ++dragKey, files }),
    startFileDrag(files, carrier) {
      const texts = Object.entries(objectOf(ask('drag-files', files)))
      if (!texts.length) return
      const held = filesAtHand(dragKey)
      for (const [type, data] of texts) {
        if (type !== 'DownloadURL') carrier.setData(type, String(data))
        else if (held.length) carrier.setData(type, `${String(data)}${URL.createObjectURL(held[0])}`)
      }
      for (const file of held) carrier.items.add(file)
      dragIntoGuests?.(dragKey)
    },
    platform: text('platform') ?? '',
    ...(windowType !== undefined && { windowType }),
    ...(systemRegion !== undefined && { systemRegion }),
    ...(boot.sessionUp !== undefined && { sessionUp: boot.sessionUp as OpenSession }),
  }
}

/** Tells listeners if the workspace opens after the page has its state, even before they listen. */
function openingOf(isOpenAtLoad: boolean) {
  const opened = Promise.withResolvers<void>()
  return {
    open: () => (isOpenAtLoad ? undefined : opened.resolve()),
    onOpened: (listener: () => void) => {
      let isWanted = true
      void opened.promise.then(() => isWanted && listener())
      return () => void (isWanted = false)
    },
  }
}

/** A store's channel. `initial` is always the newest snapshot, since some may arrive before the page's own scripts run. */
function mirrorChannel<Snapshot, Batch>(link: MainLink, name: string, initial: Snapshot) {
  const listeners = new Set<(snapshot: Snapshot) => void>()
  let newest = initial
  const take = (snapshot: Snapshot) => {
    newest = snapshot
    for (const listener of Array.from(listeners)) listener(snapshot)
  }
  link.onMessage(name, (snapshot) => take(snapshot as Snapshot))
  const channel: OpChannel<Snapshot, Batch> = {
    async apply(batch) {
      await link.ask(`${name}.apply`, batch)
    },
    get initial() {
      return newest
    },
    onChange(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
  return { channel, take }
}

/**
 * Two windows can write one value at the same moment. The main process keeps the one that reaches it last. So ignore a change that it sent
 * before it received this window's own: the window's value is about to replace that change everywhere.
 */
function keptStateOf(link: MainLink, initial: KeptState, askOthers: (key: string) => unknown) {
  const listeners = new Set<(file: KeptFile, key: string, value: unknown) => void>()
  const written = new Map<string, number>()
  const files = new Map(Object.entries(initial).map(([file, values]) => [file as KeptFile, new Map(Object.entries(values))]))

  function hold(file: KeptFile, key: string, value: unknown) {
    const values = files.get(file) ?? new Map<string, unknown>()
    if (value === undefined) values.delete(key)
    else values.set(key, value)
    files.set(file, values)
  }
  function take(file: KeptFile, key: string, value: unknown, heard: number) {
    const slot = `${file}/${key}`
    if ((written.get(slot) ?? 0) > heard) return
    written.delete(slot)
    hold(file, key, value)
    for (const listener of Array.from(listeners)) listener(file, key, value)
  }
  link.onMessage('kept-state', (change, heard) => {
    const { file, key, value } = objectOf(change)
    if (isKeptFile(file) && typeof key === 'string') take(file, key, value, heard)
  })

  const api: Api['keptState'] = {
    atStart: initial,
    get initial() {
      return Object.fromEntries(Array.from(files, ([file, values]) => [file, Object.fromEntries(values)]))
    },
    otherWindows(key) {
      const values = askOthers(key)
      return Array.isArray(values) ? values : []
    },
    onChange(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    set(file, key, value) {
      hold(file, key, value)
      written.set(`${file}/${key}`, link.send('kept-state', { file, key, value }))
    },
  }
  return {
    api,
    /** Takes in a whole new state, and notifies only about what changed. */
    takeAll(state: KeptState, heard: number) {
      for (const file of new Set([...files.keys(), ...(Object.keys(state) as KeptFile[])])) {
        const [before, now] = [files.get(file) ?? new Map<string, unknown>(), state[file] ?? {}]
        for (const key of new Set([...before.keys(), ...Object.keys(now)]))
          if (JSON.stringify(before.get(key)) !== JSON.stringify(now[key])) take(file, key, now[key], heard)
      }
    },
  }
}

function keptFilesOf(state: unknown): KeptState {
  const files = Object.entries(objectOf(state)).filter(
    ([file, values]) => isKeptFile(file) && typeof values === 'object' && values !== null,
  )
  return Object.fromEntries(files) as Record<KeptFile, KeptValues>
}

const isDrafts = (value: unknown): value is DraftsSnapshot => Array.isArray(objectOf(value).drafts) && isObject(objectOf(value).acks)
const isBookmarks = (value: unknown): value is BookmarksSnapshot =>
  Array.isArray(objectOf(value).bookmarks) && isObject(objectOf(value).acks)

const isObject = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null
const objectOf = (value: unknown): Record<string, unknown> => (isObject(value) ? value : {})
