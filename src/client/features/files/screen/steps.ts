import { present } from '@tesselwick/shared/present.ts'
import { listingPathIn } from '../../../common/files/listing/listing-path.ts'
import type { ListingView } from '../listing/contracts.ts'
import { pathParent } from '../../../common/files/listing/listing-index.ts'

// A Files tab keeps everything that it shows in its address, so that the person can go back through folders, selections, layouts and open
// files. This file defines these steps as values, and how each action of the person changes them. `useFilesStep` connects them to the
// screen. `path` and `select` are listing paths: relative to `root`, with "/" between names and at the end of a folder.

export type FilesStep = {
  /** "~", the path of a folder, "recents:" or "computer:". */
  root: string
  /** The visible folder. "" is the root itself. */
  path: string
  select?: string
  query?: string
  /** Set in every step that the tab writes. */
  view?: ListingView
  /** The path of the open file on this computer. */
  file?: string
  /** The folder that is shown next to the file. */
  tree?: string
  /** Whether to show the source text of an open file that can also be rendered. */
  source?: boolean
  /** An earlier version of the open file, which is shown in its place. */
  version?: string
}

export type FilesIntent =
  | { type: 'arrive'; root: string; path?: string; select?: string; view: ListingView }
  | { type: 'walk'; path: string; root?: string; select?: string }
  /** The visible folder no longer exists. */
  | { type: 'leaveGone'; root: string }
  /** A folder opens because a drag rests on it. With `root`, that is a place outside the listing. */
  | { type: 'spring'; path: string; root?: string }
  /** `dropped`: the files were dropped into the folder that the drag had opened. */
  | { type: 'endSpring'; dropped: boolean }
  /** `several`: other rows are selected as well. */
  | { type: 'select'; path: string | null | undefined; several?: boolean }
  /** `from` and `to` are listing paths. `followMoved` has changed those on this computer. */
  | { type: 'rename'; from: string; to: string }
  | { type: 'search'; query: string }
  | { type: 'setLayout'; view: ListingView }
  | { type: 'openFile'; file: string; select?: string; tree?: string }
  /** Another file is shown in place of the open one. */
  | { type: 'followFile'; file: string; select?: string }
  /**
   * Switches between an open file's content and its source text. The request may arrive late, so it names the file that was open at the
   * time.
   */
  | { type: 'showSource'; file: string; isShown: boolean }
  | { type: 'closeFile' }

/** Whether a step adds an entry to the tab's history or replaces the current one. */
type Write = 'push' | 'replace'
type Written = { step: FilesStep; write: Write }

const VIEWS: Record<ListingView, true> = { columns: true, gallery: true, icons: true, list: true, table: true }
const textIn = (value: unknown) => (typeof value === 'string' ? value : undefined)

/** Reads the step from an address's search parameters. They may come from anywhere, so invalid values are ignored. */
export function filesStepIn(search: Readonly<Record<string, unknown>>): FilesStep {
  const { root, path, select, query, view, file, tree, source, version } = search
  return present({
    root: textIn(root) || '~',
    path: textIn(path) ?? '',
    // The router parses names such as "2024", "true" or "null" as values of other types.
    select: select === null || ['string', 'number', 'boolean'].includes(typeof select) ? String(select) : undefined,
    query: textIn(query) || undefined,
    view: typeof view === 'string' && Object.hasOwn(VIEWS, view) ? (view as ListingView) : undefined,
    file: textIn(file),
    tree: textIn(tree),
    source: source === true || undefined,
    version: textIn(version),
  })
}

/** The type makes sure that no field is forgotten here. */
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

/**
 * Completes a step from an address that was created outside the tab, which has no layout. `viewOf` returns the layout in which a folder
 * opens.
 */
export function settleArrival(step: FilesStep, viewOf: (root: string, path: string) => ListingView): FilesStep {
  if (step.view) return step
  const { file, tree } = step
  const placed =
    file !== undefined && tree !== undefined ? { ...step, root: tree, path: '', select: listingPathIn(tree, file) || undefined } : step
  return present({ ...placed, view: viewOf(placed.root, placed.path) })
}

/** Returns the folder that columns show for a selection: the selected folder, or the one that contains the file. */
const columnsFolderOf = (path: string): string => (path.endsWith('/') ? path : pathParent(path))

/** In columns, selecting a single folder opens it. */
function selecting(step: FilesStep, path: string | null | undefined, several = false): FilesStep {
  const select = path || undefined
  if (step.view !== 'columns' || select === undefined) return { ...step, select }
  return { ...step, select, path: several ? pathParent(select) : columnsFolderOf(select) }
}

/** Returns the step after an intent, even if it is the same as before. */
export function applied(step: FilesStep, intent: Exclude<FilesIntent, { type: 'endSpring' }>): Written {
  const { step: next, write } = appliedFields(step, intent)
  return { step: present(next), write }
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
      // Keep the file open: it may contain text that exists nowhere else.
      return {
        step: { root: intent.root, path: '', view: step.view, file: step.file, source: step.source, version: step.version },
        write: 'replace',
      }
    case 'spring': {
      const { path, root = step.root } = intent
      const isSelected = inColumns && intent.root === undefined
      return {
        step: isSelected ? selecting(step, path) : { ...step, root, path, query: undefined, select: undefined },
        write: 'replace',
      }
    }
    case 'select': {
      const next = selecting(step, intent.path, intent.several)
      return { step: next, write: next.path !== step.path && intent.path !== null ? 'push' : 'replace' }
    }
    case 'rename': {
      const { from, to } = intent
      // Everything in a renamed folder moves with it, even the visible folder.
      const renamed = (path: string) =>
        path === from ? to : from.endsWith('/') && path.startsWith(from) ? to + path.slice(from.length) : path
      return { step: { ...step, path: renamed(step.path), select: step.select && renamed(step.select) }, write: 'replace' }
    }
    case 'search':
      return { step: { ...step, query: intent.query || undefined }, write: 'replace' }
    case 'setLayout':
      return { step: inLayout(step, intent.view), write: 'replace' }
    case 'openFile': {
      const { file, select, tree = step.tree } = intent
      // The first click of a double click already shows the file.
      const isShown = file === step.file && !step.source && step.version === undefined
      return {
        step: { ...selecting(step, select), file, tree, source: undefined, version: undefined },
        write: isShown ? 'replace' : 'push',
      }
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
  // In columns, the visible folder is also the selected one. Other layouts show its content, with nothing selected yet.
  if (step.view === 'columns') return step.select === step.path ? { ...next, query: undefined, select: undefined } : next
  return view === 'columns' && step.select ? { ...next, path: columnsFolderOf(step.select) } : next
}

/** Like `applied`, but with the write "none" if the address would stay the same. */
export function nextStep(step: FilesStep, intent: Exclude<FilesIntent, { type: 'endSpring' }>): { step: FilesStep; write: Write | 'none' } {
  const next = applied(step, intent)
  return isSameStep(step, next.step) ? { step, write: 'none' } : next
}

/** What a tab shows: its own latest step, even before the router has rendered it. */
type ShownStep = {
  step: FilesStep
  /** The step that the router rendered last. Undefined if the address was changed from outside while the tab was writing to it. */
  routed?: FilesStep
  /** The steps that the tab has written and the router hasn't rendered yet, oldest first. */
  sent: readonly FilesStep[]
  /** How often the address was changed from outside the tab. */
  arrivals: number
  /** The step from before a drag opened its first folder. */
  sprungFrom?: FilesStep
}

export const shownStepOf = (routed: FilesStep): ShownStep => ({ step: routed, routed, sent: [], arrivals: 0 })

export const sentStep = (shown: ShownStep, step: FilesStep): ShownStep => ({ ...shown, step, sent: [...shown.sent, step] })

/** Remembers the step from before a drag opened its first folder. Folders that the same drag opens later don't change it. */
export const sprungStep = (shown: ShownStep): ShownStep => (shown.sprungFrom ? shown : { ...shown, sprungFrom: shown.step })

/**
 * Corrects the tab's history when a drag ends. The current entry returns to the step from before the drag. If the person dropped the files
 * into another folder, that folder gets an entry of its own.
 */
export function springEnded(shown: ShownStep, dropped: boolean): { shown: ShownStep; writes: Written[] } {
  const { sprungFrom, ...rest } = shown
  if (!sprungFrom || isSameStep(sprungFrom, shown.step)) return { shown: rest, writes: [] }
  const back: Written = { step: sprungFrom, write: 'replace' }
  return { shown: rest, writes: dropped ? [back, { step: shown.step, write: 'push' }] : [back] }
}

/** Handles a step that the router has rendered. If the tab wrote it itself, nothing on screen changes. */
export function routedStep(shown: ShownStep, routed: FilesStep): ShownStep {
  // This also applies while the tab's own writes lead to another step and back.
  if (shown.routed && isSameStep(shown.routed, routed)) return shown
  const at = shown.sent.findLastIndex((sent) => isSameStep(sent, routed))
  if (at >= 0) return { ...shown, routed, sent: shown.sent.slice(at + 1) }
  return { step: leftFileIn(shown.step, routed), routed, sent: [], arrivals: shown.arrivals + 1 }
}

/** Whoever goes back from a file to its folder finds the file selected that they saw last, not the one with which they began. */
function leftFileIn({ file, path, root, select }: FilesStep, next: FilesStep): FilesStep {
  const isLeft = file !== undefined && next.file === undefined && root === next.root && path === next.path
  return isLeft && select !== undefined ? { ...next, select } : next
}

/** Handles a new address for what the tab shows, after it has moved. Whatever the tab hasn't written to its address yet stays. */
export function readdressedStep(shown: ShownStep, routed: FilesStep): ShownStep {
  const { file, root, tree, version } = routed
  return { ...shown, step: present({ ...shown.step, file, root, tree, version }), sent: [...shown.sent, routed] }
}

/**
 * Handles a change of the address from outside. The router skips some writes if two follow each other directly, and never renders them. So
 * forget the pending ones: a later step that looks like one of them isn't the tab's own.
 */
export const leftStep = (shown: ShownStep): ShownStep => (shown.sent.length ? { ...shown, routed: undefined, sent: [] } : shown)
