import { useAtom, useAtomValue } from 'jotai'
import { chatNotesAtom } from '../../atoms/developer-strip.ts'
import { appTabsAtom } from '../window/app-tabs/app-tabs-atom.ts'

/** The addresses whose screens draw a transcript. */
export const SHOWS_A_TRANSCRIPT = /^\/(?:(?:chats|tasks)\/[^/?]|debug\/transcript)/

/** Whether the notes stand beside the transcript in front. Where there is none, neither is this. */
export function ChatNotesToggle({ className }: { className: string }) {
  const { selectedId, tabs } = useAtomValue(appTabsAtom)
  const [isOn, setOn] = useAtom(chatNotesAtom)
  const tab = tabs.find(({ id }) => id === selectedId)
  if (!tab || !SHOWS_A_TRANSCRIPT.test(tab.pathname)) return null
  return (
    <button aria-pressed={isOn} className={className} data-chat-notes="" onClick={() => setOn(!isOn)} type="button">
      <span className="opacity-65">chat notes</span> {isOn ? 'on' : 'off'}
    </button>
  )
}
