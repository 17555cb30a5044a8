import { useAtomValue, useStore } from 'jotai'
import { useEffect } from 'react'
import { z } from 'zod'
import { appTabsAtom } from '../../app-tabs/app-tabs-atom.ts'
import { captureTabView, elementAt, pathTo, RESTORE_EVERY_MS, RESTORE_LIMIT_MS, restoreTabView } from '../../tab-routers/tab-view.ts'

const PathSchema = z.array(z.int())
const ViewSchema = z.object({
  focus: PathSchema.nullable(),
  scrolls: z.array(z.object({ left: z.number(), path: PathSchema, top: z.number() })),
  /** Words that were typed and not sent. */
  typed: z.array(z.object({ path: PathSchema, value: z.string() })),
})
type ArrivingView = z.infer<typeof ViewSchema>

type Field = HTMLInputElement | HTMLTextAreaElement
/** Never a password: what a view holds lies on disk until the tab has arrived. */
const FIELDS = 'textarea,input:is(:not([type]),[type=text],[type=search],[type=email],[type=url],[type=tel],[type=number])'
const isSecret = ({ autocomplete }: Field) => /password|one-time-code|^cc-/.test(autocomplete)

const tabUpRoot = () => document.querySelector('[data-app-tab-active]')

/** How the tab that is up was left: its scroll places, what has the keyboard, and half-typed words. */
export function captureArrivingView(root = tabUpRoot()): ArrivingView | undefined {
  if (!root) return undefined
  const typed = Array.from(root.querySelectorAll<Field>(FIELDS)).flatMap((field) => {
    const path = field.value && !isSecret(field) ? pathTo(root, field) : undefined
    return path ? [{ path: Array.from(path), value: field.value }] : []
  })
  const view = captureTabView(root)
  return view || typed.length ? ViewSchema.parse({ focus: null, scrolls: [], ...view, typed }) : undefined
}

/** Gives a tab that came from another window its view back, once it is drawn here. */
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
    const root = tabUpRoot()
    if (view && root) return restoreArrivingView(root, view, forget)
    forget()
    return undefined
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
      // What the tab brought by itself is newer.
      if (!(field as Field).value) typeInto(field as Field, value)
      return false
    })
    if (left.length && performance.now() - start < RESTORE_LIMIT_MS) return
    clearInterval(timer)
    // A field may have grown with its words.
    stopView = restoreTabView(root, view, onDone)
  }
  const timer = setInterval(step, RESTORE_EVERY_MS)
  step()
  return () => {
    clearInterval(timer)
    stopView()
  }
}

/** As if it was typed: whoever holds the field's value hears of it. */
function typeInto(field: Field, value: string): void {
  const kind = field instanceof HTMLTextAreaElement ? HTMLTextAreaElement : HTMLInputElement
  Object.getOwnPropertyDescriptor(kind.prototype, 'value')?.set?.call(field, value)
  field.dispatchEvent(new Event('input', { bubbles: true }))
}
