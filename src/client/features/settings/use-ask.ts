import { useContext } from 'react'
import { useSetAtom } from 'jotai'
import { settingsModalAtom } from '../../common/modals/settings-modal.ts'
import { WindowContext } from '../../common/tabs/context.ts'

/** Returns a function that closes Settings and opens a new message with the given text. Undefined in a window without messages. */
export function useAsk(): ((words: string) => void) | undefined {
  const askAbout = useContext(WindowContext)?.askAbout
  const setSettings = useSetAtom(settingsModalAtom)
  if (!askAbout) return undefined
  return (words) => {
    setSettings(null)
    askAbout([], words)
  }
}
