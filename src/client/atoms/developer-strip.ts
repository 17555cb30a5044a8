import { atom, getDefaultStore, useAtomValue, type createStore } from 'jotai'
import { useDeveloperMode } from '../hooks/use-developer-mode.ts'

/** Whether this window has put its developer strip away. Kept nowhere: a reload brings it back. */
const developerStripHiddenAtom = atom(false)

/** Whether the developer notes stand beside the transcripts of this window. */
export const chatNotesAtom = atom(true)

/** Has the window fail as it is drawn, to see what it shows then. */
export const crashWindowAtom = atom(false)

export const toggleDeveloperStrip = (store: ReturnType<typeof createStore> = getDefaultStore()): void =>
  store.set(developerStripHiddenAtom, (isHidden) => !isHidden)

export function useDeveloperStripShown(): boolean {
  const isHidden = useAtomValue(developerStripHiddenAtom)
  return useDeveloperMode() && !isHidden
}
