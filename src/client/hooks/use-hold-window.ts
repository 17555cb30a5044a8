import { atom, useStore } from 'jotai'
import { useEffectEvent, useLayoutEffect } from 'react'

/** Something that is drawn over the whole window, so that neither chords nor the history may move the tab behind it. */
export type WindowHold = {
  /** Dialogs have one, and name those they are drawn inside, outermost first. */
  key?: string
  ancestors?: readonly string[]
  /** The holder's own way out, while there is one. A dialog's says whether it closed. */
  close?: () => unknown
}

/** What holds the window, outermost first. It is held exactly while there is anything. */
export const windowHoldsAtom = atom<readonly WindowHold[]>([])

type ModalBackEntry = { run: () => void; forward: () => void }
/** Who answers a press of back or forward in place of the tab: the last one. */
export const modalBackStackAtom = atom<readonly ModalBackEntry[]>([])

/** While `active` and the latest to ask for it, a press of back runs `onBack` and one of forward `onForward`. */
export function useModalBack(onBack: () => void, active = true, onForward?: () => void): void {
  const store = useStore()
  const back = useEffectEvent(onBack)
  const forward = useEffectEvent(() => onForward?.())
  useLayoutEffect(() => {
    if (!active) return undefined
    const entry: ModalBackEntry = { run: () => back(), forward: () => forward() }
    store.set(modalBackStackAtom, (stack) => [...stack, entry])
    return () => store.set(modalBackStackAtom, (stack) => stack.filter((other) => other !== entry))
  }, [active, store])
}

type HoldOptions = {
  key?: string
  ancestors?: readonly string[]
  /** The way out by Escape, the close-tab chord and a press of back. Left out while the surface cannot be left. */
  onClose?: () => unknown
  /** Without it a press of back does not run `onClose`. */
  back?: boolean
}

/** Holds the window while `active`. A surface that stays mounted while it is closed passes whether it is open. */
export function useHoldWindow(active = true, { ancestors, back = true, key, onClose }: HoldOptions = {}): void {
  const store = useStore()
  const canClose = onClose !== undefined
  const close = useEffectEvent(() => onClose?.())
  const currentAncestors = useEffectEvent(() => ancestors)
  useLayoutEffect(() => {
    if (!active) return undefined
    const hold: WindowHold = { key, ancestors: currentAncestors(), ...(canClose && { close: () => close() }) }
    store.set(windowHoldsAtom, (holds) => withHold(holds, hold))
    return () => store.set(windowHoldsAtom, (holds) => holds.filter((other) => other !== hold))
  }, [active, canClose, key, store])
  useModalBack(() => void onClose?.(), active && canClose && back)
}

/** Nested surfaces register innermost first: a dialog takes its place before the ones inside it. */
export function withHold(holds: readonly WindowHold[], hold: WindowHold): WindowHold[] {
  const { key } = hold
  const inner = key === undefined ? -1 : holds.findIndex(({ ancestors }) => ancestors?.includes(key))
  return holds.toSpliced(inner === -1 ? holds.length : inner, 0, hold)
}
