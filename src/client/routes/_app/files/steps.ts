import { isWindowsPath } from '@tesselwick/shared/expand-home-path.ts'
import { joinHostPath, relativeHostPath } from '../../../../shared/host-path.ts'
import type { ListingView } from '../../../components/file-system/contracts.ts'
import { pathParent } from '../../../components/file-system/model/listing-index.ts'

// A Files tab keeps all that it shows in its address, so that going back walks folders, selections, layouts and open files. Here are
// the steps of that way as values, and what each thing that a person does makes of them; `useFilesStep` brings them to the screen.
// `path` and `select` are paths of the listing: below `root`, with "/" between names, a folder's with one at its end.

export type FilesStep = {
  /** "~", the path of any folder, "recents:" or "computer:". */
  root: string
  /** The folder on screen, "" for the root's own. */
  path: string
  select?: string
  query?: string
  /** Every step that the tab writes has one. */
  view?: ListingView
  /** The open file, by its path on this computer. */
  file?: string
  /** The folder drawn beside it. */
  tree?: string
  /** An open file that has more than its text is shown as that text. */
  source?: boolean
  /** A kept copy of the open file that is drawn over it. */
  version?: string
}

export type FilesIntent =
  | { type: 'arrive'; root: string; path?: string; select?: string; view: ListingView }
  | { type: 'walk'; path: string; root?: string; select?: string }
  /** The folder on screen is gone. */
  | { type: 'leaveGone'; root: string }
  /** A drag rests on a folder, which opens for it. */
  | { type: 'spring'; path: string }
  /** `dropped`: into the folder that the drag opened. */
  | { type: 'endSpring'; dropped: boolean }
  /** `several`: more rows are selected than this one. */
  | { type: 'select'; path: string | null | undefined; several?: boolean }
  /** `from` and `to` are listing paths, those of `host` paths on this computer. */
  | { type: 'rename'; from: string; to: string; host?: { from: string; to: string } }
  | { type: 'search'; query: string }
  | { type: 'setLayout'; view: ListingView }
  | { type: 'openFile'; file: string; select?: string; tree?: string }
  /** The open file follows the selection beside it. */
  | { type: 'followFile'; file: string; select?: string }
  /** Between an open file and its text. Whoever asks may do so late: it means no file but the one that was open then. */
  | { type: 'showSource'; file: string; isShown: boolean }
  | { type: 'closeFile' }

/** Whether a step becomes a new entry of the tab's way or takes the place of the current one. */
type Write = 'push' | 'replace'
type Written = { step: FilesStep; write: Write }

const VIEWS: Record<ListingView, true> = { columns: true, gallery: true, icons: true, list: true, table: true }
const textIn = (value: unknown) => (typeof value === 'string' ? value : undefined)

/** The step in an address' search, whoever wrote it: what does not fit counts as absent. */
export function filesStepIn(search: Readonly<Record<string, unknown>>): FilesStep {
  const { root, path, select, query, view, file, tree, source, version } = search
  return withoutAbsent({
    root: textIn(root) || '~',
    path: textIn(path) ?? '',
    // A name of digits, and "true" or "null", arrive as what they spell.
    select: select === null || ['string', 'number', 'boolean'].includes(typeof select) ? String(select) : undefined,
    query: textIn(query) || undefined,
    view: typeof view === 'string' && Object.hasOwn(VIEWS, view) ? (view as ListingView) : undefined,
    file: textIn(file),
    tree: textIn(tree),
    source: source === true || undefined,
    version: textIn(version),
  })
}

/** A step without the fields that say nothing, which an address would lose. */
const withoutAbsent = (step: FilesStep): FilesStep =>
  Object.fromEntries(Object.entries(step).filter(([, value]) => value !== undefined)) as FilesStep

/** Every field, so that a new one is not forgotten. */
const FIELDS = Object.keys({
  root: true,
  path: true,
  select: true,
  query: true,
  view: true,
  file: true,
  tree: true,
  source: true,
  version: true,
} satisfies Record<keyof FilesStep, true>) as (keyof FilesStep)[]

export const isSameStep = (one: FilesStep, other: FilesStep): boolean => FIELDS.every((field) => one[field] === other[field])

/** An address made outside the tab says nothing of a layout: `viewOf` answers the one in which a folder arrives. */
export function settleArrival(step: FilesStep, viewOf: (root: string, path: string) => ListingView): FilesStep {
  if (step.view) return step
  const { file, tree } = step
  const placed =
    file !== undefined && tree !== undefined ? { ...step, root: tree, path: '', select: listingPathIn(tree, file) || undefined } : step
  return withoutAbsent({ ...placed, view: viewOf(placed.root, placed.path) })
}

/** A path of this computer as a listing from `root` writes it; nothing for one outside. */
export function listingPathIn(root: string, hostPath: string): string | undefined {
  const below = relativeHostPath(root, hostPath)
  return isWindowsPath(root) ? below?.replaceAll('\\', '/') : below
}

/** The folder that columns show for a selection: itself, or the one that holds a file. */
const columnsFolderOf = (path: string): string => (path.endsWith('/') ? path : pathParent(path))

/** Columns open the selected folder, but none of several. */
function selecting(step: FilesStep, path: string | null | undefined, several = false): FilesStep {
  const select = path || undefined
  if (step.view !== 'columns' || select === undefined) return { ...step, select }
  return { ...step, select, path: several ? pathParent(select) : columnsFolderOf(select) }
}

/** What an intent makes of a step, whether or not that is anything new. */
export function applied(step: FilesStep, intent: Exclude<FilesIntent, { type: 'endSpring' }>): Written {
  const { step: next, write } = appliedFields(step, intent)
  return { step: withoutAbsent(next), write }
}

function appliedFields(step: FilesStep, intent: Exclude<FilesIntent, { type: 'endSpring' }>): Written {
  const inColumns = step.view === 'columns'
  switch (intent.type) {
    case 'arrive': {
      const { root, path = '', select, view } = intent
      return { step: { root, path, select, view }, write: 'push' }
    }
    case 'walk': {
      const { root = step.root, select } = intent
      const path = inColumns && select ? columnsFolderOf(select) : intent.path
      return { step: { ...step, root, path, select, query: undefined }, write: 'push' }
    }
    case 'leaveGone':
      // An open file may hold words that are nowhere else.
      return {
        step: { root: intent.root, path: '', view: step.view, file: step.file, source: step.source, version: step.version },
        write: 'replace',
      }
    case 'spring':
      return {
        step: inColumns ? selecting(step, intent.path) : { ...step, path: intent.path, query: undefined, select: undefined },
        write: 'replace',
      }
    case 'select': {
      const next = selecting(step, intent.path, intent.several)
      return { step: next, write: next.path !== step.path && intent.path !== null ? 'push' : 'replace' }
    }
    case 'rename': {
      const { from, host, to } = intent
      // What lies in a folder moves with it, also the folder on screen.
      const renamed = (path: string) =>
        path === from ? to : from.endsWith('/') && path.startsWith(from) ? to + path.slice(from.length) : path
      const next = { ...step, path: renamed(step.path), select: step.select && renamed(step.select) }
      if (!host) return { step: next, write: 'replace' }
      const root = movedPath(step.root, host) ?? step.root
      return { step: { ...next, root, file: movedPath(step.file, host), tree: movedPath(step.tree, host) }, write: 'replace' }
    }
    case 'search':
      return { step: { ...step, query: intent.query || undefined }, write: 'replace' }
    case 'setLayout':
      return { step: inLayout(step, intent.view), write: 'replace' }
    case 'openFile': {
      const { file, select, tree = step.tree } = intent
      return { step: { ...selecting(step, select), file, tree, source: undefined, version: undefined }, write: 'push' }
    }
    case 'followFile':
      return { step: { ...selecting(step, intent.select), file: intent.file, source: undefined, version: undefined }, write: 'replace' }
    case 'showSource': {
      const { file, isShown } = intent
      return { step: file === step.file ? { ...step, source: isShown || undefined } : step, write: 'push' }
    }
    case 'closeFile':
      return { step: { ...step, file: undefined, source: undefined, tree: undefined, version: undefined }, write: 'push' }
  }
}

function inLayout(step: FilesStep, view: ListingView): FilesStep {
  const next = { ...step, view }
  if (step.view === view) return next
  // In columns a selected folder is the one on screen; another layout shows what is in it, with nothing selected yet.
  if (step.view === 'columns') return step.select === step.path ? { ...next, query: undefined, select: undefined } : next
  return view === 'columns' && step.select ? { ...next, path: columnsFolderOf(step.select) } : next
}

function movedPath(path: string | undefined, { from, to }: { from: string; to: string }): string | undefined {
  const below = path === undefined ? undefined : relativeHostPath(from, path)
  if (below === undefined) return path
  return joinHostPath(to, below)
}

/** The same, with the write "none" for what would leave the address as it is. */
export function nextStep(step: FilesStep, intent: Exclude<FilesIntent, { type: 'endSpring' }>): { step: FilesStep; write: Write | 'none' } {
  const next = applied(step, intent)
  return isSameStep(step, next.step) ? { step, write: 'none' } : next
}

/** What a tab shows of its address: its own newest step, also while the router has yet to come there. */
type ShownStep = {
  step: FilesStep
  /** What the router rendered last; nothing once the address was changed from outside in the midst of the tab's own writes. */
  routed?: FilesStep
  /** What the tab has written and not yet seen come back, oldest first. */
  sent: readonly FilesStep[]
  /** How often the address was changed from outside the tab. */
  arrivals: number
  /** Where a drag's first spring began. */
  sprungFrom?: FilesStep
}

export const shownStepOf = (routed: FilesStep): ShownStep => ({ step: routed, routed, sent: [], arrivals: 0 })

export const sentStep = (shown: ShownStep, step: FilesStep): ShownStep => ({ ...shown, step, sent: [...shown.sent, step] })

/** The first spring of a drag is remembered; later ones go on from it. */
export const sprungStep = (shown: ShownStep): ShownStep => (shown.sprungFrom ? shown : { ...shown, sprungFrom: shown.step })

/**
 * What puts the tab's way right when a drag ends: the entry shows again where the drag began, and a folder that was dropped into gets
 * an entry of its own.
 */
export function springEnded(shown: ShownStep, dropped: boolean): { shown: ShownStep; writes: Written[] } {
  const { sprungFrom, ...rest } = shown
  if (!sprungFrom || isSameStep(sprungFrom, shown.step)) return { shown: rest, writes: [] }
  const back: Written = { step: sprungFrom, write: 'replace' }
  return { shown: rest, writes: dropped ? [back, { step: shown.step, write: 'push' }] : [back] }
}

/** After the router rendered a step: the tab's own writes change nothing on screen when they come back, all else does. */
export function routedStep(shown: ShownStep, routed: FilesStep): ShownStep {
  // Also while writes are under way that lead elsewhere and back.
  if (shown.routed && isSameStep(shown.routed, routed)) return shown
  const at = shown.sent.findLastIndex((sent) => isSameStep(sent, routed))
  if (at >= 0) return { ...shown, routed, sent: shown.sent.slice(at + 1) }
  return { step: routed, routed, sent: [], arrivals: shown.arrivals + 1 }
}

/**
 * The address was changed from outside. Writes that the router has passed over, as it does with two in one go, will never come back:
 * a later step that looks like one of them is no write of the tab's.
 */
export const leftStep = (shown: ShownStep): ShownStep => (shown.sent.length ? { ...shown, routed: undefined, sent: [] } : shown)
