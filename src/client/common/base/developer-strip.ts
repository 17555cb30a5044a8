import { atom, getDefaultStore, useAtomValue, type createStore } from 'jotai'
import { useDeveloperMode } from './use-developer-mode.ts'

/** Whether this window's developer strip is hidden. Not stored, so a reload brings the strip back. */
const developerStripHiddenAtom = atom(false)

/** Whether the developer notes are shown next to this window's transcripts. */
export const chatNotesAtom = atom(true)

/** Makes the window crash while it renders, to see what it shows then. */
export const crashWindowAtom = atom(false)

export const toggleDeveloperStrip = (store: ReturnType<typeof createStore> = getDefaultStore()): void =>
  store.set(developerStripHiddenAtom, (isHidden) => !isHidden)

export function useDeveloperStripShown(): boolean {
  const isHidden = useAtomValue(developerStripHiddenAtom)
  return useDeveloperMode() && !isHidden
}
