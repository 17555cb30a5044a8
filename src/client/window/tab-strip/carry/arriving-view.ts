import { useAtomValue, useStore } from 'jotai'
import { useEffect } from 'react'
import { z } from 'zod'
import type { AppTab } from '../../../../shared/kept-tabs.ts'
import { api } from '../../../common/base/bridge-api.ts'
import { appTabsAtom } from '../../../common/tabs/app-tabs/app-tabs-atom.ts'
import {
  captureTabView,
  elementAt,
  pathTo,
  RESTORE_EVERY_MS,
  RESTORE_LIMIT_MS,
  restoreTabView,
} from '../../../common/tabs/places/tab-view.ts'

/** Identifies this page, because the views that it saves are meant for other pages. */
const PAGE = crypto.randomUUID()

const PathSchema = z.array(z.int())
const RowSchema = z.object({ id: z.string(), top: z.number() })
const PartSchema = z.object({ index: z.int(), top: z.number() })
const ViewSchema = z.object({
  focus: PathSchema.nullable(),
  scrolls: z.array(
    z.object({ left: z.number(), path: PathSchema, top: z.number(), row: RowSchema.optional(), part: PartSchema.optional() }),
  ),
  /** Text that was typed but not submitted. */
  typed: z.array(z.object({ path: PathSchema, value: z.string() })),
  /** The page that saved the view. */
  from: z.string().optional(),
})
type ArrivingView = z.infer<typeof ViewSchema>

type Field = HTMLInputElement | HTMLTextAreaElement
/** Never include passwords, because the view is on disk until the tab has arrived. */
const FIELDS = 'textarea,input:is(:not([type]),[type=text],[type=search],[type=email],[type=url],[type=tel],[type=number])'
const isSecret = ({ autocomplete }: Field) => /password|one-time-code|^cc-/.test(autocomplete)

const tabUpRoot = () => document.querySelector('[data-app-tab-active]')

/** Saves the state of the selected tab: scroll positions, focus and unsubmitted text. */
export function captureArrivingView(root = tabUpRoot()): ArrivingView | undefined {
  if (!root) return undefined
  const typed = Array.from(root.querySelectorAll<Field>(FIELDS)).flatMap((field) => {
    const path = field.value && !isSecret(field) ? pathTo(root, field) : undefined
    return path ? [{ path: Array.from(path), value: field.value }] : []
  })
  const view = captureTabView(root)
  return view || typed.length ? ViewSchema.parse({ focus: null, scrolls: [], ...view, typed }) : undefined
}

/** When the window closes, saves the state of each tab, for when the window is reopened or its tabs move to another one. */
export function useViewsKept(): void {
  const store = useStore()
  useEffect(() => api?.onLeaving(() => store.set(appTabsAtom, (model) => ({ ...model, tabs: model.tabs.map(withView) }))), [store])
}

function withView(tab: AppTab): AppTab {
  const root = document.querySelector(`[data-tab-screen="${CSS.escape(tab.id)}"]`)
  // A tab that hasn't been selected since the launch keeps its saved view.
  if (!root) return tab
  const { arrivingView: _before, ...rest } = tab
  const { scrolls = [] } = captureTabView(root) ?? {}
  return scrolls.length ? { ...rest, arrivingView: ViewSchema.parse({ focus: null, from: PAGE, scrolls, typed: [] }) } : rest
}

/** Restores the view of a tab that came from another window or from the last launch, once it is drawn here. */
export function useArrivingView(): void {
  const store = useStore()
  const { selectedId, tabs } = useAtomValue(appTabsAtom)
  const up = tabs.find(({ id }) => id === selectedId)
  const arriving = up?.arrivingView
  const id = up?.id
  useEffect(() => {
    if (arriving === undefined || id === undefined) return undefined
    const forget = () =>
      store.set(appTabsAtom, (model) => ({
        ...model,
        tabs: model.tabs.map((tab) => {
          if (tab.id !== id) return tab
          const { arrivingView: _arrived, ...rest } = tab
          return rest
        }),
      }))
    const { data: view } = ViewSchema.safeParse(arriving)
    if (view?.from === PAGE) return undefined
    const root = tabUpRoot()
    if (!view || !root) {
      forget()
      return undefined
    }
    const stop = restoreArrivingView(root, view, forget)
    // Stop restoring as soon as the person scrolls or clicks.
    const given = new AbortController()
    for (const move of ['pointerdown', 'touchmove', 'wheel'])
      root.addEventListener(
        move,
        () => {
          stop()
          forget()
        },
        { capture: true, once: true, passive: true, signal: given.signal },
      )
    return () => {
      given.abort()
      stop()
    }
  }, [arriving, id, store])
}

function restoreArrivingView(root: Element, { typed, ...view }: ArrivingView, onDone: () => void): () => void {
  const start = performance.now()
  let left = typed
  let stopView = () => {}
  function step() {
    left = left.filter(({ path, value }) => {
      const field = elementAt(root, path)
      if (!field?.matches(FIELDS)) return true
      // If the field already has text, that is newer.
      if (!(field as Field).value) typeInto(field as Field, value)
      return false
    })
    if (left.length && performance.now() - start < RESTORE_LIMIT_MS) return
    clearInterval(timer)
    // Restore the scroll positions last, because restored text may have made a field taller.
    stopView = restoreTabView(root, view, onDone)
  }
  const timer = setInterval(step, RESTORE_EVERY_MS)
  step()
  return () => {
    clearInterval(timer)
    stopView()
  }
}

/** Sets a field's value like typed input, so that the component that controls it notices. */
function typeInto(field: Field, value: string): void {
  const kind = field instanceof HTMLTextAreaElement ? HTMLTextAreaElement : HTMLInputElement
  Object.getOwnPropertyDescriptor(kind.prototype, 'value')?.set?.call(field, value)
  field.dispatchEvent(new Event('input', { bubbles: true }))
}
