import { useContext } from 'react'
import { useSetAtom } from 'jotai'
import { settingsModalAtom } from '../../atoms/settings-modal.ts'
import { WindowContext } from '../window/context.ts'

/** Leaves Settings for a new message that already holds the words; nothing in a window that has no messages. */
export function useAsk(): ((words: string) => void) | undefined {
  const askAbout = useContext(WindowContext)?.askAbout
  const setSettings = useSetAtom(settingsModalAtom)
  if (!askAbout) return undefined
  return (words) => {
    setSettings(null)
    askAbout([], words)
  }
}
