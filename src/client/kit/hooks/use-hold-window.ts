import { atom, useStore } from 'jotai'
import { useEffectEvent, useLayoutEffect } from 'react'

/** Something that covers the whole window, so that neither shortcuts nor the history may change the tab behind it. */
export type WindowHold = {
  /** Dialogs have a key, and name the dialogs around them, outermost first. */
  key?: string
  ancestors?: readonly string[]
  /** Closes the surface, if it can be closed now. For a dialog, returns whether it closed. */
  close?: () => unknown
}

/** What holds the window, outermost first. The window is held while this isn't empty. */
export const windowHoldsAtom = atom<readonly WindowHold[]>([])

type ModalBackEntry = { run: () => void; forward: () => void }
/** What handles back and forward instead of the tab. The last entry counts. */
export const modalBackStackAtom = atom<readonly ModalBackEntry[]>([])

/** While `active` and the latest of these, back calls `onBack` and forward `onForward`. */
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
  /** Closes the surface on Escape, the close-tab shortcut and back. Omit it while the surface can't be closed. */
  onClose?: () => unknown
  /** If false, back doesn't call `onClose`. */
  back?: boolean
}

/** Holds the window while `active`. A surface that stays mounted while closed passes whether it is open. */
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

/** Adds a hold in its place. React registers nested surfaces innermost first, so a dialog goes before the ones inside it. */
export function withHold(holds: readonly WindowHold[], hold: WindowHold): WindowHold[] {
  const { key } = hold
  const inner = key === undefined ? -1 : holds.findIndex(({ ancestors }) => ancestors?.includes(key))
  return holds.toSpliced(inner === -1 ? holds.length : inner, 0, hold)
}
